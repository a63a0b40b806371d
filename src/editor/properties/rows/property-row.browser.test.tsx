/*
 * Drives property rows in a real browser, with pointer and keyboard input, and checks the outcome
 * in the store. Most cases draw a row for layer 'a' while 'b' is selected too, so one edit has to
 * reach both layers. Some call `commitRowValue` or `resetRow` directly, where the gesture itself
 * doesn't matter. The store outlives a single test, so each starts by opening a fresh composition,
 * and the mounted rows are removed afterwards.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { PropertyRow } from './property-row.tsx'
import { commitRowValue, resetRow } from './row-edits.ts'
import { PropertySearchContext } from './property-search.ts'
import type { PropertyRowProps } from './row-types.ts'

// Layer 'c' is locked and left out of the selection, so it can show that an edit stays within the
// selected layers.
beforeEach(() => {
  openTestComp([testLayer('shape', 'a'), testLayer('shape', 'b'), testLayer('shape', 'c', { locked: true })])
  actions.selectLayers(['b', 'a'])
})
afterEach(unmount)

/**
 * The fixed width keeps the layout, and with it the pointer's targets, independent of the window.
 * The context menu is mounted beside the row because the row only asks for it to open.
 */
function show(path: string, props: Partial<PropertyRowProps> = {}) {
  mount(
    <div style={{ width: 300 }}>
      <PropertyRow layerId="a" path={path} label="Value" {...props} />
      <ContextMenu />
    </div>,
  )
}

/**
 * Matches the start of the accessible name up to the colon, so 'Value X' finds the field whatever
 * text follows.
 */
const field = (name: string) => document.querySelector<HTMLElement>(`[aria-label^="${name}:"]`)!
/**
 * Gives null at run time when there is no such button, despite the assertion; the tests for a
 * missing stopwatch rely on that.
 */
const button = (name: string) => document.querySelector<HTMLElement>(`button[aria-label="${name}"]`)!
const label = () => document.querySelector<HTMLElement>('button[data-property-label]')!
/**
 * Reads the layer anew on each call, so it gives the current value after an edit and not a kept
 * one.
 */
const valueOf = (id: string, path: string) => getPropertyAtPath(layerNamed(id), path)!.value
const keysOf = (id: string, path: string) => getPropertyAtPath(layerNamed(id), path)!.keyframes
const place = (id: string, x: number, y: number) => actions.setPropertyValue(id, 'transform.position', { x, y })

describe('edits of several selected layers', () => {
  it('move each from its own value while dragged, as one undo step', async () => {
    place('a', 100, 100)
    place('b', 500, 700)
    show('transform.position')
    await mouse.moveTo(field('Value X'))
    await mouse.press()
    // Two moves of 10 add up to 20, so x goes from 100 to 120 on 'a' and from 500 to 520 on 'b'.
    // Moving in two steps also shows that the shift isn't applied twice and that a single undo
    // takes back both.
    await mouse.moveBy(10, 0)
    await mouse.moveBy(10, 0)
    await mouse.release()
    expect([valueOf('a', 'transform.position'), valueOf('b', 'transform.position')]).toEqual([
      { x: 120, y: 100 },
      { x: 520, y: 700 },
    ])
    editorStore.getState().undo()
    expect(valueOf('b', 'transform.position')).toEqual({ x: 500, y: 700 })
    expect(valueOf('a', 'transform.position')).toEqual({ x: 100, y: 100 })
  })

  // Opacity starts at 100 on 'a' and 50 on 'b', a distance of 50. The moves push past both ends of
  // the range, where clamping each layer step by step would lose that distance.
  it('keep their distance while a drag takes one of them to the end of its range and back', async () => {
    actions.setPropertyValue('b', 'transform.opacity', 50)
    const distance = () => Number(valueOf('a', 'transform.opacity')) - Number(valueOf('b', 'transform.opacity'))
    const before = distance()
    show('transform.opacity')
    await mouse.moveTo(field('Value'))
    await mouse.press()
    for (const way of [20, -400, 400]) await mouse.moveBy(way, 0)
    await mouse.release()
    expect(distance()).toBe(before)
  })

  // The two layers keep their volume under different paths, so the edit also has to find the
  // matching property of the other kind of clip.
  it('keep the balance of clips while their volume is dragged, and level them when it is typed', () => {
    openTestComp([testLayer('video', 'a'), testLayer('audio', 'b')])
    actions.selectLayers(['b', 'a'])
    const [path, other] = ['props.video.volume', 'props.audio.volume']
    actions.setPropertyValue('b', other, 20)
    // The drag lowers 'a' from 0 to -6, and the same shift takes 'b' from 20 to 14. The next
    // commit has no mode and counts as typed, so both become -3.
    commitRowValue({ layerId: 'a', path, label: 'Volume' }, -6, 'drag')
    expect([valueOf('a', path), valueOf('b', other)]).toEqual([-6, 14])
    commitRowValue({ layerId: 'a', path, label: 'Volume' }, -3)
    expect([valueOf('a', path), valueOf('b', other)]).toEqual([-3, -3])
  })

  it('set the typed axis alone while axes are not linked', async () => {
    actions.setPropertyValue('b', 'transform.scale', { x: 20, y: 30 })
    // Unlinking lets the typed 50 replace x alone: 'a' keeps its y of 100 and 'b' its y of 30.
    actions.toggleScaleLink('a')
    show('transform.scale', { ratioLock: true })
    await mouse.click(field('Value X'))
    await userEvent.keyboard('50{Enter}')
    expect([valueOf('a', 'transform.scale'), valueOf('b', 'transform.scale')]).toEqual([
      { x: 50, y: 100 },
      { x: 50, y: 30 },
    ])
    expect(valueOf('c', 'transform.scale')).toEqual({ x: 100, y: 100 })
  })

  it('keep the ratio of linked axes, also after zero', async () => {
    actions.setPropertyValue('a', 'transform.scale', { x: 100, y: 50 })
    show('transform.scale', { ratioLock: true })
    // After the 0 both axes no longer tell their ratio, so it has to be remembered: 200 must then
    // give y 100, from the 2 to 1 of the start.
    for (const typed of ['0', '200']) {
      await mouse.click(field('Value X'))
      await userEvent.keyboard(`${typed}{Enter}`)
    }
    expect(valueOf('a', 'transform.scale')).toEqual({ x: 200, y: 100 })
    await mouse.click(button('Unlink Value X/Y ratio'))
    expect(button('Link Value X/Y ratio').getAttribute('aria-pressed')).toBe('false')
  })

  // Turning the animation off must not give 'b', which had no keyframes, a first one. Turning it
  // on again does give each selected layer one.
  it('only take keyframes from layers that had them', async () => {
    actions.toggleStopwatch('a', 'transform.opacity', 0)
    show('transform.opacity')
    await mouse.click(button('Disable animation for Value'))
    expect([keysOf('a', 'transform.opacity'), keysOf('b', 'transform.opacity')]).toEqual([[], []])
    await mouse.click(button('Enable animation for Value'))
    expect([keysOf('a', 'transform.opacity').length, keysOf('b', 'transform.opacity').length]).toEqual([1, 1])
  })
})

describe('the label', () => {
  it('selects the keyframes, and takes them out again with Ctrl', async () => {
    actions.toggleStopwatch('a', 'transform.opacity', 0)
    actions.toggleStopwatch('a', 'transform.rotation', 0)
    actions.selectKeyframes([
      { layerId: 'a', path: 'transform.rotation', kfId: keysOf('a', 'transform.rotation')[0]!.id },
    ])
    show('transform.opacity')
    const selected = () => editorStore.getState().selectedKeyframes.map(({ path }) => path)
    await mouse.moveTo(label())
    // The rotation key is selected beforehand, so the first Ctrl+click adds the opacity key to
    // make 2 and the second takes it out to leave 1. The plain click after that replaces the
    // selection.
    for (const expected of [2, 1]) {
      await mouse.press('left', 1, 'Control')
      await mouse.release(1, 'Control')
      expect(selected()).toHaveLength(expected)
    }
    await mouse.click(label())
    expect(selected()).toEqual(['transform.opacity'])
  })

  it('resets the value with a double click, and offers the same in its menu', async () => {
    actions.setPropertyValue('a', 'transform.opacity', 40)
    show('transform.opacity')
    await mouse.click(label())
    // The click before this is the first of the pair, and a press with a count of 2 completes the
    // double click.
    await mouse.press('left', 2)
    await mouse.release(2)
    expect(valueOf('a', 'transform.opacity')).toBe(100)
    await mouse.click(label(), 'right')
    const items = [...document.querySelectorAll('[role="menuitem"]')].map((item) => item.textContent)
    expect(items).toEqual(['Add Modifier', 'Reset'])
    await userEvent.keyboard('{Escape}')
  })
})

// The default of this point depends on the layer, so a reset must work it out for each one and not
// copy the value of 'a'.
it('resets a point of an effect to the middle of each selected path', () => {
  installEffectCatalogue()
  const names = ['a', 'b']
  openTestComp(names.map((id) => testLayer('shape', id, {}, { shapeKind: 'path' })))
  const points = () => names.map((id) => layerNamed(id).effects[0]!.params['anchor']!.value)
  for (const [index, id] of names.entries()) {
    // The second path lies 100 further right: its corners (100, 0) and (140, 60) have their middle
    // at (120, 30), against (20, 30) for the first.
    const vertices = [cornerVertex(100 * index, 0), cornerVertex(100 * index + 40, 60)]
    actions.setPropertyValue(id, 'props.shape.path', { closed: false, vertices })
    actions.setPropertyValue(id, 'transform.anchor', { x: 100 * index + 20, y: 30 })
    actions.addEffect(id, 'transform-fx', defaultEffectParams(EffectRegistry.get('transform-fx')!))
  }
  const middles = points()
  expect(middles).toEqual([
    { x: 20, y: 30 },
    { x: 120, y: 30 },
  ])
  actions.selectLayers(names)
  const row = { layerId: 'a', path: `effects.${layerNamed('a').effects[0]!.id}.anchor`, label: 'Anchor' }
  commitRowValue(row, { x: 7, y: 7 })
  expect(points()).toEqual([
    { x: 7, y: 7 },
    { x: 7, y: 7 },
  ])
  resetRow(row)
  expect(points()).toEqual(middles)
})

describe('a running pick', () => {
  it('takes the click of a row that fits, and no field notices', async () => {
    actions.addModifier('b', 'transform.opacity', 'parent')
    const link = () => getPropertyAtPath(layerNamed('b'), 'transform.opacity')!.modifiers![0]!
    actions.selectLayers(['a'])
    actions.startPropPick('b', 'transform.opacity', link().id)
    // The row is disabled on purpose: a pick only reads the property, so it may still be taken as
    // a source.
    show('transform.rotation', { disabled: true })
    await mouse.click(field('Value degrees'))
    // An open number field would mean that the click got through to the control.
    expect(document.querySelector('[data-numeric-edit]')).toBeNull()
    expect(link()).toMatchObject({ source: { layerId: 'a', path: 'transform.rotation' } })
    expect(editorStore.getState().propPickTarget).toBeNull()
  })
})

// The query is given in lower case, as the context expects; 'opa' is found in 'Opacity' but not in
// 'Rotation'.
it('shows nothing when the search is for something else, and no change while disabled', async () => {
  mount(
    <PropertySearchContext value="opa">
      <PropertyRow layerId="a" path="transform.rotation" label="Rotation" />
      <PropertyRow layerId="a" path="transform.opacity" label="Opacity" disabled />
    </PropertySearchContext>,
  )
  expect([...document.querySelectorAll('button[data-property-label]')].map((item) => item.textContent)).toEqual([
    'Opacity',
  ])
  field('Opacity').focus()
  await userEvent.keyboard('{ArrowDown}')
  expect(valueOf('a', 'transform.opacity')).toBe(100)
})

it('has no stopwatch for a colour in whose place a gradient shows, unless it is animated', async () => {
  installEffectCatalogue()
  const ends = { start: { x: 0, y: 0 }, end: { x: 1, y: 0 } }
  actions.setLayerPaint('a', 'fill', { type: 'linear', stops: [], ...ends })
  show('props.shape.fill')
  expect(button('Enable animation for Value')).toBeNull()
  // A keyframe makes the colour animated, so the stopwatch comes back although the gradient is
  // still set. The checks poll because the row is redrawn some time after the store changes.
  actions.addOrUpdateKeyframe('a', 'props.shape.fill', 0)
  await expect.poll(() => button('Disable animation for Value')).not.toBeNull()
  actions.toggleStopwatch('a', 'props.shape.fill', 0)
  actions.setLayerPaint('a', 'fill', null)
  await expect.poll(() => button('Enable animation for Value')).not.toBeNull()

  actions.addEffect('a', 'fill', defaultEffectParams(EffectRegistry.get('fill')!))
  const fill = `effects.${layerNamed('a').effects[0]!.id}`
  show(`${fill}.color`)
  expect(button('Enable animation for Value')).not.toBeNull()
  // An effect's gradient is chosen by a parameter and not by the layer's paint, so this covers the
  // other way in which a colour can be hidden.
  actions.setPropertyValue('a', `${fill}.fillType`, 1)
  await expect.poll(() => button('Enable animation for Value')).toBeNull()
})

it('keeps the blend mode that was tried out only when it is chosen', async () => {
  show('blendMode')
  const menu = () => document.querySelector<HTMLElement>('[role="combobox"]')!
  await mouse.click(menu())
  const multiply = [...document.querySelectorAll('[role="option"]')].find((item) => item.textContent === 'Multiply')!
  await mouse.moveTo(multiply)
  // Hovering already writes the tried mode to both selected layers, and Escape has to put both
  // back.
  expect([layerNamed('a').blendMode, layerNamed('b').blendMode]).not.toContain('normal')
  await userEvent.keyboard('{Escape}')
  expect([layerNamed('a').blendMode, layerNamed('b').blendMode]).toEqual(['normal', 'normal'])
})

// The last number is the precision for `toBeCloseTo`. With 3 decimals the difference must stay
// below 0.0005, so 10/255, about 0.0392, would fail if it were rounded to 0.04. The typed
// fractions also show that a field works out simple sums.
it.each([
  ['a rate on the beat of the music', 'twitch', 'frequency', '128/60', 128 / 60, 4],
  ['the black point of a grade', 'levels-rgba', 'redInputBlack', '10/255', 10 / 255, 3],
  ['an offset in linear light', 'exposure', 'offset', '0.0012', 0.0012, 4],
])('keeps the decimals of %s', async (_, effectId, param, typed, value, decimals) => {
  installEffectCatalogue()
  actions.addEffect('a', effectId, defaultEffectParams(EffectRegistry.get(effectId)!))
  const path = `effects.${layerNamed('a').effects[0]!.id}.${param}`
  show(path)
  await mouse.click(field('Value'))
  await userEvent.keyboard(`${typed}{Enter}`)
  expect(valueOf('a', path)).toBeCloseTo(value, decimals)
})
