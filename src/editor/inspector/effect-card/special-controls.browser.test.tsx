/*
 * Drives the special controls of effect cards in a real browser, with mouse and keyboard, and
 * checks mostly what ends up in the editor's store. Most tests go through `show`, which opens a
 * composition whose layer `a` carries one effect `fx`, and mounts that effect's parameters; the
 * others mount a single control or the card's header. Values are read from the store again after
 * each gesture, so a test sees what was committed and not what the control draws meanwhile. Undo
 * and redo serve to count the steps that a gesture left behind.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { layerSlotValues } from '../../../document/effects/layer-slots.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { curvePath, identityCurvePath, toneCurvePoints } from '../../../render/effects/catalogue/curve-values.ts'
import { type ParticleStatus, setParticleStatuses } from '../../../render/content/particles/particle-statuses.ts'
import { wavUrl } from '../../../sound/testing/wav-url.ts'
import { mount, mouse, redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { frequencyAt } from '../../properties/frequency-band/band-scale.ts'
import { FrequencyBandControl } from '../../properties/frequency-band/frequency-band-control.tsx'
import { PropertySearchContext } from '../../properties/rows/property-search.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { StrokePositionRow } from '../layer-kinds/stroke-position-row.tsx'
import { EffectCard } from './effect-card.tsx'
import { ParameterArea } from './parameter-area.tsx'

beforeAll(installEffectCatalogue)
afterEach(unmount)

/**
 * `params` go over the defaults, so a test names only what matters to it. The layers `b` and `c`
 * give parameters that refer to a layer something to point at. `search` narrows the area to the
 * rows under test, as the panel's search field would.
 */
function show(effectId: string, params: EffectInstance['params'] = {}, search = '') {
  const all = { ...defaultEffectParams(EffectRegistry.get(effectId)!), ...params }
  const owner = testLayer('solid', 'a', { effects: [{ id: 'fx', effectId, enabled: true, params: all }] })
  openTestComp([owner, testLayer('shape', 'b'), testLayer('shape', 'c')])
  mount(
    <PropertySearchContext value={search}>
      <div style={{ width: 300 }}>
        <ParameterArea layerId="a" fxId="fx" locked={false} />
      </div>
    </PropertySearchContext>,
  )
}

const named = (name: string) => document.querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)!
/**
 * A function and not a constant, because an edit can replace the effect's record in the store.
 */
const effect = () => layerNamed('a').effects[0]!
const valueOf = (paramId: string) => effect().params[paramId]!.value

/**
 * The first click is complete before the second press, so a control acts on it as on any single
 * click. Several tests depend on that intermediate change being taken back or kept.
 */
async function doubleClick(target: Parameters<typeof mouse.click>[0]) {
  await mouse.click(target)
  await mouse.press('left', 2)
  await mouse.release(2)
}

/**
 * The distance counts from where the element was grabbed, in screen pixels, so a negative `y`
 * drags upwards.
 */
async function dragBy(element: Element, x: number, y: number) {
  await mouse.moveTo(element)
  await mouse.press()
  await mouse.moveBy(x, y)
  await mouse.release()
}

it('keeps the points of a curve in order, and at least two of them', async () => {
  show('curves')
  const points = () => toneCurvePoints(valueOf('rgbCurve'))
  const point = (index: number) => document.querySelectorAll('circle[role="slider"]')[index]!
  // Pressing on the empty plot adds a point, and the drag would carry it past the right end. It
  // stops at 0.996, just before the end point at 1.
  await dragBy(document.querySelector('svg[role="group"]')!, 300, 0)
  expect(points()[1]!.x).toBeCloseTo(0.996, 5)
  // The dragged point keeps the focus, and an arrow key with Shift moves it by 0.05: 0.996 - 0.05
  // = 0.946.
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  expect(points()[1]!.x).toBeCloseTo(0.946, 5)
  await doubleClick(point(1))
  expect(points()).toHaveLength(2)
  // With two points left, Delete has no effect. The focus is on the first point by now, which the
  // arrow key raises from 0 to 0.01.
  await userEvent.keyboard('{Delete}{ArrowUp}')
  expect(valueOf('rgbCurve')).toEqual(curvePath({ x: 0, y: 0.01 }, { x: 1, y: 1 }))
})

it('gives the other keys of a curve the points that it gets or loses, so that it still fades', async () => {
  const keyframes = [0, 1].map((time) => ({
    id: `key${time}`,
    time,
    value: identityCurvePath(),
    easing: 'linear' as const,
  }))
  show('curves', { rgbCurve: { ...staticProperty(identityCurvePath()), keyframes } })
  const curves = () => effect().params['rgbCurve']!.keyframes.map(({ value }) => toneCurvePoints(value))
  // Puts the playhead on the second key, so the drag shapes that key and the first one must only
  // follow in its number of points.
  actions.setTime(1)
  await redrawn()
  const plot = document.querySelector('svg[role="group"]')!
  await dragBy(plot, 0, -40)
  const [first, second] = curves()
  // The first key gets its new point on its own line, at (0.5, 0.5), so its shape stays the same.
  // Only the second key's point follows the drag upwards.
  expect(first![1]).toEqual({ x: expect.closeTo(0.5), y: expect.closeTo(0.5) })
  expect(second![1]!.y).toBeGreaterThan(0.6)
  await doubleClick(document.querySelectorAll('circle[role="slider"]')[1]!)
  expect(curves().map(({ length }) => length)).toEqual([2, 2])

  // A point that comes and goes with one double click was never there, for undo and redo neither.
  actions.undo()
  // The undo has brought the removed point back, so both keys have three again. The plot is
  // measured once that is drawn.
  await redrawn()
  const { left, top } = plot.getBoundingClientRect()
  await doubleClick({ x: left + 40, y: top + 40 })
  expect(curves().map(({ length }) => length)).toEqual([3, 3])
  // The redo still has the earlier removal to repeat, which shows that the double click in between
  // recorded no step of its own.
  actions.redo()
  expect(curves().map(({ length }) => length)).toEqual([2, 2])
})

it('resets a slider at a double click, in one step from the old value', async () => {
  show('color-correction', { exposure: staticProperty(1) }, 'exposure')
  const { right, top } = named('Exposure').getBoundingClientRect()
  // Close to the right end, the first click sets a value other than 1 before the second one resets
  // it. Undo must skip that value and return to 1.
  await doubleClick({ x: right - 3, y: top + 5 })
  expect(valueOf('exposure')).toBe(0)
  actions.undo()
  expect(valueOf('exposure')).toBe(1)
})

it('takes two quick clicks on the slider of another effect for what they are', async () => {
  show('levels', {}, 'input black')
  const { left, width, top } = named('Input Black slider').getBoundingClientRect()
  // A quarter along the track is well off the left end, so a reset to the start would show as 0.
  await doubleClick({ x: left + width / 4, y: top + 5 })
  expect(valueOf('inBlack')).toBeGreaterThan(0)
})

it('holds a wheel within its disc, and centres it at a double click', async () => {
  // A driven mouse reports wrong movements while the pointer is locked.
  vi.spyOn(Element.prototype, 'requestPointerLock').mockRejectedValue(new Error('refused'))
  show('color-correction', { midWheel: staticProperty({ x: 0.9, y: 0 }) }, 'luminance')
  await dragBy(named('Midtones color wheel'), 90, -30)
  const { x, y } = valueOf('midWheel') as Vec2
  // The wheel starts at (0.9, 0) and is pulled right and up, beyond its rim. The length is held at
  // 1 while the direction still follows the drag; y is positive because up on the screen counts as
  // positive on the wheel.
  expect([Math.hypot(x, y), y]).toEqual([expect.closeTo(1), expect.closeTo(0.08, 1)])
  await doubleClick(named('Midtones color wheel'))
  expect(valueOf('midWheel')).toEqual({ x: 0, y: 0 })
})

it.each([
  ['sat', ['Saturation']],
  ['reds', ['Reds', 'Reds', 'Reds']],
  ['midtones', ['Midtones luminance', 'Midtones color wheel']],
])('searches Color Correction for %s', (search, expected) => {
  show('color-correction', {}, search)
  const sliders = [...document.querySelectorAll('div[role="slider"]')]
  // Labels are compared in document order with repeats, so a row that is missing or found once too
  // often fails the test.
  expect(sliders.map(({ ariaLabel }) => ariaLabel)).toEqual(expected)
})

it('reorders, removes and adds the layers that particles collide with', async () => {
  show(
    'particle-emitter',
    { collisionLayer: staticProperty('gone'), collisionLayer_1: staticProperty('b') },
    'collision la',
  )
  const slots = () => layerSlotValues(effect(), 'collisionLayer')
  // No layer has the id `gone`, but its slot stays in the list and says so instead of
  // disappearing.
  expect(named('Collision layer 1').textContent).toBe('(missing)')
  // Dragging the second handle up by 36 pixels carries it past the first row, which swaps the two
  // slots.
  await dragBy(named('Reorder collision layer 2'), 0, -36)
  expect(slots()).toEqual(['b', 'gone'])
  await mouse.click(named('Remove collision layer 2'))
  await mouse.click([...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Add layer')!)
  expect(slots()).toEqual(['b', ''])
})

it('commits a band at the release, with its low end below the high one', async () => {
  // The stored pair has its ends the wrong way round, 5000 before 500. The commit has to put the
  // lower one first whichever end was dragged.
  show('audio-spectrum', { frequency: staticProperty({ x: 5000, y: 500 }) }, 'freq')
  await mouse.moveTo(named('Sampled frequency range'))
  await mouse.press()
  await mouse.moveBy(200, 0)
  // The document still has the old pair while the button is down, so a drag doesn't write at every
  // movement.
  expect(valueOf('frequency')).toEqual({ x: 5000, y: 500 })
  await mouse.release()
  expect(valueOf('frequency')).toEqual({ x: 4717, y: 5000 })
})

it('draws a tone at its frequency while the playhead is on its layer', async () => {
  openTestComp([testLayer('audio', 'tone', { outPoint: 1 }, { assetId: 'wav', assetDuration: 1 })])
  // One cycle takes 8 samples, and the 8000 samples last one second, so the tone is at 8000 / 8 =
  // 1000 hertz.
  const tone = Array.from({ length: 8000 }, (_, index) => 0.5 * Math.sin((2 * Math.PI * index) / 8))
  actions.addAsset({ id: 'wav', name: 'tone', type: 'audio', duration: 1, objectUrl: wavUrl(tone, tone) })
  actions.setTime(0.5)
  mount(<FrequencyBandControl low={50} high={100} sourceLayerId="tone" onCommit={() => {}} />)
  const canvas = document.querySelector('canvas')!
  // Looks along one row of pixels at half the canvas height and takes each column that isn't fully
  // transparent as drawn. The selected band covers 50 to 100 hertz, so everything up to 110 is
  // left out to keep it from passing for sound.
  function loudFrequencies() {
    const { data, width } = canvas.getContext('2d')!.getImageData(0, canvas.height / 2, canvas.width, 1)
    const columns = [...Array(width).keys()].filter((x) => data[4 * x + 3]! > 0)
    return columns.map((x) => frequencyAt(x / width)).filter((hertz) => hertz > 110)
  }
  // The sound has to be loaded and analysed first. Without this wait, an empty list would let the
  // loop below pass without checking anything.
  await vi.waitUntil(() => loudFrequencies().length > 0)
  for (const hertz of loudFrequencies()) expect(Math.abs(hertz - 1000)).toBeLessThan(150)
  // The layer ends at 1, so at 2 the playhead is off it and the spectrum has to be cleared.
  actions.setTime(2)
  await vi.waitFor(() => expect(loudFrequencies()).toEqual([]))
})

it('opens and closes the paint editor with the same swatch', async () => {
  show('fill')
  for (const isOpen of ['true', 'false']) {
    await mouse.click(named('Edit fill color'))
    expect(named('Edit fill color').ariaPressed).toBe(isOpen)
  }
})

it('shows a colour space that the configuration lacks, and stores nothing for the automatic one', async () => {
  show('ocio-colorspace', { inputSpace: staticProperty('Moon') })
  const menu = () => document.querySelector('[role="combobox"]')!
  // The menu's text is awaited, since the check for the name can only finish once the colour
  // configuration is there.
  await vi.waitFor(() => expect(menu().textContent).toBe('Moon (missing)'))
  await mouse.click(menu())
  await mouse.click(document.querySelector('[role="option"]')!)
  expect(valueOf('inputSpace')).toBe('')
})

it('offers the position of a stroke only while its path is closed', async () => {
  openTestComp([testLayer('shape', 'a', {}, { shapeKind: 'path' })])
  mount(<StrokePositionRow layerId="a" path="props.shape.strokePosition" label="Stroke Position" />)
  // The path changes under a mounted row, open first and then closed, so the control has to react
  // to the store without being mounted again.
  for (const closed of [false, true]) {
    actions.setPropertyValue('a', 'props.shape.path', {
      ...curvePath({ x: 0, y: 0 }, { x: 9, y: 0 }, { x: 0, y: 9 }),
      closed,
    })
    await redrawn()
    expect(named('Stroke Position').disabled).toBe(!closed)
  }
})

it('tells in its header how an emitter gets on, and why particles are missing', async () => {
  const emitter = { id: 'fx', effectId: 'particle-emitter', enabled: true, params: {} }
  openTestComp([testLayer('shape', 'a', { effects: [emitter] })])
  mount(<EffectCard layerId="a" fxId="fx" open={false} onToggleOpen={() => {}} onPress={() => {}} />)
  const header = () => document.querySelector('[data-fx-header]')!
  // Gives what the header tells for a status: the label of its icon if there is one, otherwise its
  // whole text. Text of neighbouring elements is joined without a space, hence "Particle
  // Emitter42%" for a progress of 0.42.
  async function shownFor(status: Partial<ParticleStatus>) {
    const plain = { state: 'ready', progress: 0.42, count: 0, limited: false } as const
    // The key joins the ids of composition, layer and effect instance; with a different one the
    // card would not find its status.
    setParticleStatuses([['comp:a:fx', { ...plain, ...status }]])
    await redrawn()
    return header().querySelector('[role="img"]')?.getAttribute('aria-label') ?? header().textContent
  }
  expect(await shownFor({})).toBe('Particle Emitter')
  expect(await shownFor({ state: 'calculating' })).toBe('Particle Emitter42%')
  expect(await shownFor({ state: 'waiting' })).toBe('Particle EmitterWaiting')
  expect(await shownFor({ limited: true })).toContain('Raise the Total Particle Budget')
  expect(await shownFor({ state: 'error', error: 'No memory.' })).toBe('No memory.')
  // The statuses are kept outside the card, so unmounting it doesn't clear them.
  setParticleStatuses([])
})
