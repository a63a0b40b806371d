/*
 * Drives the properties panel in a real browser to check how the file of a colour table is taken
 * and how a damaged one is reported. The first test goes through the Browse button with a wrong
 * extension, a broken table and a good one in turn. The second puts a damaged table straight into
 * the project and compares the card's alert with what the render side lists as failed. Both work
 * on the shared editor store, which is why each test begins with a new project.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi, type MockInstance } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { layersWithFailedColorEffects } from '../../../render/compositor/color/color-effect-failures.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { PropertiesPanel } from '../properties-panel/properties-panel.tsx'

const store = () => editorStore.getState()
/** Two values a side: it swaps black and white. */
const INVERT = `LUT_3D_SIZE 2\n${['1 1 1', '0 1 1', '1 0 1', '0 0 1', '1 1 0', '0 1 0', '1 0 0', '0 0 0'].join('\n')}\n`
/**
 * Besides keeping the dialog shut, the spy records which input was clicked, and choose needs that
 * element.
 */
let clicks: MockInstance<() => void>

beforeAll(installEffectCatalogue)
beforeEach(() => {
  // The system's file dialog stays closed.
  clicks = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(() => {})
  store().newProject()
})
afterEach(() => {
  vi.restoreAllMocks()
  unmount()
})

/**
 * Stands in for a user who picks a file: it presses Browse, takes the input that was clicked last,
 * gives it a file made in memory and announces the change.
 */
async function choose(name: string, contents: string) {
  await mouse.click([...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Browse')!)
  const data = new DataTransfer()
  data.items.add(new File([contents], name))
  // The mock's contexts hold the `this` of each call, here the input itself, so the test needs no
  // selector for it.
  const picker = clicks.mock.contexts.at(-1) as HTMLInputElement
  picker.files = data.files
  // Setting files from script fires no event, so the change has to be dispatched by hand.
  picker.dispatchEvent(new Event('change'))
}

it('takes the file of a colour table only when it can be read', async () => {
  const layer = store().addLayer('solid')!
  store().addEffect(layer, 'lut', defaultEffectParams(EffectRegistry.get('lut')!))
  store().selectLayers([layer])
  mount(
    <div style={{ position: 'absolute', inset: 0, width: 320, height: 800 }}>
      <PropertiesPanel />
    </div>,
  )
  await vi.waitFor(() => expect(document.body.textContent).toContain('No file'))
  const alert = () => document.querySelector('[role="alert"]')?.textContent
  await choose('picture.png', 'x')
  await vi.waitFor(() => expect(alert()).toBe('Unsupported file type.'))
  // The extension is accepted here, so the text gets as far as the trial build, which stops at the
  // second line because it has two numbers instead of three.
  await choose('broken.cube', 'LUT_3D_SIZE 2\n1 1\n')
  await vi.waitFor(() => expect(alert()).toBeTruthy())
  await vi.waitFor(() => expect(alert()).not.toBe('Unsupported file type.'))
  expect(alert()).toBe("The specified transform file 'broken.cube' could not be loaded. See line 2.")
  // The trial build comes before the table is stored, so neither rejected file has left a record.
  expect(store().project.lutFiles ?? []).toEqual([])
  await choose('invert.cube', INVERT)
  await vi.waitFor(() => expect(document.body.textContent).toContain('invert.cube'))
  // Success puts the pick status back to idle, which takes away the alert of the previous file.
  expect(alert()).toBeUndefined()
  const [effect] = findActiveLayer(store().project, layer)!.effects
  // The parameter holds the record's id, while the card shows the record's name.
  expect(effect!.params['file']!.value).toBe(store().project.lutFiles![0]!.id)
})

it('says on the card, and for a render, that a stored table cannot be built', async () => {
  const layer = store().addLayer('solid')!
  // Adding the record directly goes around the check made on picking, which is how an unusable
  // table can be in the project at all.
  store().addLutFile({ id: 'damaged', name: 'damaged.cube', data: btoa('LUT_3D_SIZE 2\n1 1\n') })
  store().addEffect(layer, 'lut', {
    ...defaultEffectParams(EffectRegistry.get('lut')!),
    file: staticProperty('damaged'),
  })
  store().selectLayers([layer])
  mount(
    <div style={{ position: 'absolute', inset: 0, width: 320, height: 800 }}>
      <PropertiesPanel />
    </div>,
  )
  const alert = () => document.querySelector('[role="alert"]')?.textContent
  // The s flag lets the dot match line breaks, so the file name may stand on a later line than the
  // opening sentence.
  await vi.waitFor(() => expect(alert()).toMatch(/^This effect is left out of the picture\..*damaged\.cube/s))
  expect(alert()).not.toContain('/luts/')
  const failed = () => layersWithFailedColorEffects(store().project, store().project.compositions[0]!)
  const { name, effects } = findActiveLayer(store().project, layer)!
  // Failures are reported by the name of the layer, not by effect.
  expect(await failed()).toEqual([name])
  // Once the parameter no longer names the damaged table, the card and the render check must both
  // stop reporting it.
  store().setPropertyValue(layer, `effects.${effects[0]!.id}.file`, '', 0)
  await vi.waitFor(() => expect(alert()).toBeUndefined())
  expect(await failed()).toEqual([])
})
