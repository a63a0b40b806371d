/*
 * Mounts the paint editor in a browser page and checks that clicks, drags and keys in it change
 * the document in the editor store. Each test starts with a new project, builds its layers through
 * the store, and reads them back from there after the edit. Two tests leave the panel aside and
 * call setLayerPaintColor directly. The helpers look up layers and elements anew at each call,
 * because edits replace the records and rendering may replace the elements.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { colorToHex } from '../../../../document/color/color-conversions.ts'
import { defaultEffectParams } from '../../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../../document/effects/effect-registry.ts'
import type { EffectInstance } from '../../../../document/records/layer-types.ts'
import { shapePropsOf } from '../../../../document/records/value-predicates.ts'
import type { Color, Gradient, Paint } from '../../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../../../render/effects/catalogue/builtin-effects.ts'
import { sampleCompositionColor } from '../../../../preview/composition-pixels.ts'
import { passBench } from '../../../../render/testing/pass-bench.ts'
import { sharedEngine } from '../../../../render/testing/scene-bench.ts'
import { centerOf, mount, mouse, unmount } from '../../../kit/testing/browser-input.ts'
import { setEyedropperHook } from '../../../kit/theme/eyedropper.ts'
import { findActiveLayer } from '../../../state/document-lookups.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { setLayerPaintColor } from '../layer-paint.ts'
import { PaintEditor } from './paint-editor.tsx'

const red = { r: 1, g: 0, b: 0, a: 1 }
const gradient: Paint = { type: 'linear', stops: [] }
const store = () => editorStore.getState()
const layerOf = (id: string) => findActiveLayer(store().project, id)!
const fillOf = (id: string) => shapePropsOf(layerOf(id))!
const tab = (text: string) => [...document.querySelectorAll('[role="tab"]')].find((each) => each.textContent === text)!
/**
 * Matches the start of a label, since the rest may change, as the digits after "Hex color:" do.
 */
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label^="${name}"]`)!
const stops = () => [...document.querySelectorAll<HTMLElement>('[aria-label^="Gradient stop"]')]

/**
 * The click swaps the button for the input, which selects its text on focus, so the digits replace
 * the old ones. Enter commits them.
 */
async function typeHex(digits: string) {
  await mouse.click(named('Hex color:'))
  await userEvent.keyboard(`${digits}{Enter}`)
}

beforeAll(installEffectCatalogue)
beforeEach(async () => {
  // The size is fixed because a test below clicks at a set point, 20 by 700, that has to lie in
  // the page.
  await page.viewport(900, 800)
  store().newProject()
  mount(<PaintEditor />)
})
afterEach(() => {
  // The store outlives a test, so an open editor would carry over to the next.
  store().closeColorEditor()
  unmount()
})

it('turns a fill into a gradient and back, and remembers it', async () => {
  const [a, b] = [store().addLayer('shape')!, store().addLayer('shape')!]
  store().selectLayers([a, b])
  store().openColorEditor(a, 'fill')
  await vi.waitFor(() => expect(tab('Linear')).toBeTruthy())
  await mouse.click(tab('Linear'))
  // The editor was opened for a, but b is selected too and has to follow.
  expect(fillOf(b).fillPaint).toMatchObject({ type: 'linear' })
  // Click the ramp for a third stop, and drag it away again.
  await mouse.click(named('Gradient ramp'))
  // A second press there means the same stop.
  await mouse.click(named('Gradient ramp'))
  // The first click added a stop between the two that were there; the second fell within two
  // pixels of it and selected it.
  expect(fillOf(a).fillPaint!.stops).toHaveLength(3)
  await typeHex('00ff00')
  // A new stop is appended, so it has index 2 although it lies in the middle.
  expect(colorToHex(fillOf(a).fillPaint!.stops![2]!.color)).toBe('00FF00')
  await mouse.click(tab('Solid'))
  // A plain colour is the absence of a paint, so the layer itself no longer holds the stops that
  // come back below.
  expect(fillOf(a).fillPaint).toBeUndefined()
  await mouse.click(tab('Linear'))
  expect(fillOf(a).fillPaint!.stops).toHaveLength(3)

  const { x, y } = centerOf(stops()[2]!)
  await mouse.moveTo({ x, y })
  await mouse.press()
  // Farther below the ramp than the 14 pixels within which a stop is kept.
  await mouse.moveTo({ x, y: y + 40 })
  await mouse.release()
  expect(fillOf(a).fillPaint!.stops).toHaveLength(2)
  store().undo()
  expect(fillOf(a).fillPaint!.stops).toHaveLength(3)
  // Keys are for the stop that the ramp was clicked for.
  await mouse.click(named('Gradient ramp'))
  await userEvent.keyboard('{Delete}')
  expect(fillOf(a).fillPaint!.stops).toHaveLength(2)
  // Focus has to land on a remaining handle, or the next key would miss the gradient.
  expect(stops()).toContain(document.activeElement)
})

it('colours the selected characters of an edited text, and nothing else', () => {
  const text = store().addLayer('text')!
  store().setPropertyValue(text, 'props.text.content', 'Quorvel', 0)
  store().setLayerPaint(text, 'textFill', gradient)
  store().enterTextEdit(text, { start: 0, end: 2 })
  // The text keeps its gradient, so the two characters need a solid paint of their own besides the
  // red, or they would still show the gradient.
  setLayerPaintColor({ layerId: text, prop: 'textFill', color: red, time: 0, forceSolid: true })
  expect(layerOf(text).props).toMatchObject({
    text: { fillPaint: gradient, styleRuns: [{ start: 0, end: 2, fill: red, fillPaint: { type: 'solid' } }] },
  })
})

it('colours all that is selected, whichever layer was selected last', () => {
  const ids = (['text', 'shape', 'shape', 'shape'] as const).map((kind) => store().addLayer(kind)!)
  const [title, faded, ring, bar] = ids as [string, string, string, string]
  store().setPropertyValue(title, 'props.text.content', 'Quorvel', 0)
  // One run has a colour of its own and another a paint of its own; colouring the whole text has
  // to clear both, which leaves no runs.
  store().setTextRangeStyle(title, { fill: { r: 0, g: 0, b: 1, a: 1 } }, { start: 0, end: 2 })
  store().setTextRangeStyle(title, { fillPaint: gradient }, { start: 3, end: 5 })
  store().setLayerPaint(faded, 'fill', gradient)
  store().setLayerPaint(ring, 'fill', { type: 'none' })
  store().selectLayers(ids)
  setLayerPaintColor({ layerId: bar, prop: 'fill', color: red, time: 0, forceSolid: true })
  expect(layerOf(title).props).toMatchObject({ text: { fill: { value: red }, styleRuns: [] } })
  // The gradient of the second layer gives way to the colour. The third takes the colour as well
  // but keeps its paint of none, so it stays unpainted.
  expect([faded, ring, bar].map((id) => [fillOf(id).fill.value, fillOf(id).fillPaint?.type])).toEqual([
    [red, undefined],
    [red, 'none'],
    [red, undefined],
  ])
})

it('leaves layers their own colours when an opacity is dragged past its end', async () => {
  const [a, b] = [store().addLayer('shape')!, store().addLayer('shape')!]
  const blue = { r: 0, g: 0, b: 1, a: 0.5 }
  store().setPropertyValue(a, 'props.shape.fill', { ...red, a: 0.5 })
  store().setPropertyValue(b, 'props.shape.fill', blue)
  store().selectLayers([a, b])
  store().openColorEditor(a, 'fill')
  await vi.waitFor(() => expect(named('Opacity')).toBeTruthy())
  await mouse.moveTo(centerOf(named('Opacity')))
  await mouse.press()
  // The moves add up to 400 pixels and go on beyond the end of the slider, so the last of them ask
  // for an opacity that is already set.
  for (const way of [200, 100, 100]) await mouse.moveBy(way, 0)
  await mouse.release()
  // Both layers end at full opacity, and the second is still blue.
  expect([fillOf(a).fill.value, fillOf(b).fill.value]).toEqual([red, { ...blue, a: 1 }])
})

it('makes a gradient of the colour of an effect', async () => {
  const layer = store().addLayer('shape')!
  store().addEffect(layer, 'fill', defaultEffectParams(EffectRegistry.get('fill')!))
  const effect = () => layerOf(layer).effects.find(({ effectId }) => effectId === 'fill')!
  store().openEffectColorEditor(layer, `effects.${effect().id}.color`, 'Color')
  await vi.waitFor(() => expect(tab('Radial')).toBeTruthy())
  await typeHex('0000ff')
  await mouse.click(tab('Radial'))
  // 2 is the index that the Fill effect has for Radial.
  expect(effect().params['fillType']!.value).toBe(2)
  await mouse.click(stops()[1]!)
  await typeHex('ff0000')
  expect((effect().params['stops']!.value as Gradient)[1]!.color).toMatchObject({ r: 1, g: 0, b: 0 })
})

it('picks the colour that a key is to remove from the picture as it was before the key', async () => {
  // 0.2 and 0.6 are 51 and 153 of 255, whole numbers, so the colour survives a picture of 8 bits
  // per channel.
  const screen = { r: 0.2, g: 0.6, b: 0.2, a: 1 }
  const film = store().addLayer('solid', { defaultFill: screen })!
  // The other shot, which isn't in the picture at that time, is keyed together with it.
  const later = store().addLayer('solid')!
  store().moveLayersInTime([{ id: later, targetIn: 5 }])
  for (const id of [film, later]) {
    store().addEffect(id, 'chroma-key', defaultEffectParams(EffectRegistry.get('chroma-key')!))
  }
  // Inverts what lies below it, so the picked colour would be wrong if layers above the keyed ones
  // stayed in the sampled picture.
  store().addEffect(store().addLayer('shape', { adjustment: true })!, 'invert', {})
  const { gl } = passBench()
  // Ignores where the pointer is and samples one fixed place, so the result depends on the project
  // that the editor passes in.
  setEyedropperHook(async (_x, _y, project = store().project) => {
    const color = await sampleCompositionColor({ engine: sharedEngine(gl), gl, project }, 0, 0.1, 0.5, 0.5)
    return color && { ...color, a: 1 }
  })
  store().selectLayers([film, later])
  // The editor is opened for the layer that isn't showing, so the key on the other one has to be
  // found by its kind, as its id differs.
  const [{ id }] = layerOf(later).effects as [EffectInstance]
  store().openEffectColorEditor(later, `effects.${id}.keyColor`, 'Key Color')
  await vi.waitFor(() => expect(named('Pick color from screen')).toBeTruthy())
  await mouse.click(named('Pick color from screen'))
  await vi.waitFor(() => expect(document.querySelector('[data-color-eyedropper-overlay]')).toBeTruthy())
  await mouse.click({ x: 20, y: 700 })
  // Read from the other layer, which shows that the picked colour reached both the picture's layer
  // and not just the one opened.
  const picked = () => layerOf(film).effects[0]!.params['keyColor']!.value as Color
  await vi.waitFor(() => expect(colorToHex(picked())).toBe(colorToHex(screen)))
  // The hook would otherwise stay in place after this test.
  setEyedropperHook(null)
})
