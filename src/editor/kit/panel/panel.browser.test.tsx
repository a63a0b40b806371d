import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposition, createLayer } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { LabelColorOverrides, LABEL_COLOR_BY_NAME } from '../../state/label-colors.ts'
import { SettingsRow, SettingsSlider } from '../settings/settings-form.tsx'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { CheckboxLabel } from './check-marks.tsx'
import { LayerTypeIcon, layerKind } from './layer-type-icon.tsx'
import { ResizeSeparator } from './resize-separator.tsx'
import { CollapsibleSection } from './sections.tsx'
import { ToggleIconButton } from './toggle-icon-button.tsx'

const log = vi.fn<(entry: string) => void>()
const logged = () => log.mock.calls.flat()

beforeEach(() => void log.mockClear())
afterEach(unmount)

it('keeps the clicks of a toggle from its row', async () => {
  const note = (entry: string) => () => log(entry)
  mount(
    <div onPointerDown={note('press')} onClick={note('row')} onDoubleClick={note('open')}>
      <ToggleIconButton on label="Lock" onClick={note('lock')}>
        L
      </ToggleIconButton>
    </div>,
  )
  await mouse.click(document.querySelector('button')!)
  await mouse.press('left', 2)
  await mouse.release(2)
  expect(logged()).toEqual(['lock', 'lock'])
})

it('selects a section by its header and opens it by its arrow or a double click', async () => {
  const section = (open: boolean) => (
    <CollapsibleSection
      title="Glow"
      fxId="fx1"
      open={open}
      onToggle={() => log('toggle')}
      onSelect={() => log('select')}
    >
      <p>Radius</p>
    </CollapsibleSection>
  )
  mount(section(false))
  expect(document.querySelector('p')).toBeNull()
  await mouse.click(document.querySelector('[aria-label="Expand Glow"]')!)
  const header = document.querySelector('[data-fx-pinned="fx1"] > [data-fx-header="fx1"]')!
  await mouse.click(header)
  await mouse.press('left', 2)
  await mouse.release(2)
  expect(logged()).toEqual(['toggle', 'select', 'select', 'toggle'])
  mount(section(true))
  expect(document.querySelector('p')).not.toBeNull()
})

it('resizes from the value at the press and holds the cursor meanwhile', async () => {
  mount(
    <div style={{ display: 'flex', height: 50, marginLeft: 100 }}>
      <ResizeSeparator
        orientation="vertical"
        value={100}
        aria-label="Resize"
        onResize={(delta, start) => log(`${start}${delta}`)}
      />
    </div>,
  )
  await mouse.moveTo({ x: 103, y: 20 })
  await mouse.press()
  expect(document.body.className).toBe('is-resizing cursor-col-resize')
  await mouse.moveBy(-30, 200)
  await mouse.release()
  expect([logged(), document.body.className]).toEqual([['100-30'], ''])
})

it('names layers by what they are, in the colour that the user gave the kind', () => {
  const comp = createComposition({})
  const name = (type: Layer['type'], members: Partial<Layer> = {}) =>
    layerKind({ ...createLayer(type, comp), ...members })[0]
  expect([
    name('solid', { adjustment: true, bornAdjustment: false }),
    name('solid', { adjustment: true, bornAdjustment: undefined }),
    name('precomp', { adjustment: true }),
    name('solid', { isNull: true }),
    name('convexHull'),
  ]).toEqual(['Solid (Adjustment)', 'Adjustment Layer', 'Composition (Adjustment)', 'Null Layer', 'Convex Hull'])
  mount(<LayerTypeIcon layer={createLayer('text', comp)} />)
  LabelColorOverrides.setColor('text', LABEL_COLOR_BY_NAME.Lime)
  const icon = document.querySelector<HTMLElement>('[aria-label="Text"]')!
  return vi.waitFor(() => expect(icon.style.color).toBe(LABEL_COLOR_BY_NAME.Lime)).finally(LabelColorOverrides.reset)
})

it('lets settings be clicked on their whole row, unless it is disabled', async () => {
  const rows = (disabled: boolean) => (
    <SettingsRow label="Cache" stacked disabled={disabled}>
      <CheckboxLabel checked={false} onChange={(checked) => log(`checked ${checked}`)} label="On disk" />
      <SettingsSlider
        label="Cache size"
        ariaLabel="GPU memory"
        value={40}
        min={0}
        max={100}
        resetValue={25}
        onChange={(value) => log(`size ${value}`)}
      />
    </SettingsRow>
  )
  const press = async () => {
    await mouse.click([...document.querySelectorAll('span')].find((span) => span.textContent === 'On disk')!)
    await mouse.click(document.querySelector('[aria-label="Reset cache size"]')!)
    await mouse.click(document.querySelector('[type="range"]')!)
  }
  mount(rows(false))
  await press()
  expect(logged()).toEqual(['checked true', 'size 25', 'size 50'])
  expect(document.querySelector('[aria-label^="GPU memory (numeric): 40"]')).not.toBeNull()
  mount(rows(true))
  await press()
  expect(logged()).toHaveLength(3)
})
