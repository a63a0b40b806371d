import { afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { compMouse, showOverlay } from '../testing/overlay-input.tsx'
import { AverageColorAreaControls } from './average-color-area-controls.tsx'
import { EffectPointControls } from './effect-point-controls.tsx'
import { FocusDistancePicker } from './focus-distance-picker.tsx'
import { LensBlurFocusControls } from './lens-blur-focus-controls.tsx'

beforeAll(installEffectCatalogue)
beforeEach(() => mouse.moveTo({ x: 5, y: 5 }))
afterEach(unmount)

function effect(effectId: string, values: Record<string, PropertyValue> = {}, members: Partial<EffectInstance> = {}) {
  const changed = Object.entries(values).map(([id, value]) => [id, staticProperty(value)])
  const params = { ...defaultEffectParams(EffectRegistry.get(effectId)!), ...Object.fromEntries(changed) }
  return { id: effectId, effectId, enabled: true, ...members, params }
}

/** 400 pixels wide and high, in the middle of the composition. */
function solid(id: string, effects: EffectInstance[], members: Partial<Layer> = {}): Layer {
  const layer = testLayer('solid', id, { effects, ...members })
  if (layer.props.type === 'solid') layer.props.solid.size = { x: 400, y: 400 }
  return layer
}

function open(...layers: Layer[]) {
  openTestComp(layers)
  const selectedEffectIds = layers.flatMap(({ effects }) => effects.map(({ id }) => id))
  editorStore.setState({ selectedLayerIds: [layers[0]!.id], selectedEffectIds })
}

const valueOf = (paramId: string) => layerNamed('a').effects[0]!.params[paramId]!.value
const near = (x: number, y: number) => ({ x: expect.closeTo(x, 2), y: expect.closeTo(y, 2) })
const count = (selector: string) => document.querySelectorAll(selector).length
/** A place counted from the middle of the composition, as effects have it. */
const at = (x: number, y: number): Vec2 => ({ x: 500 + x, y: 500 + y })

describe('the focus of a lens blur', () => {
  const radial = { mode: 1, size: { x: 200, y: 100 } }

  it('grows by its outer line, and its inner one stays within', async () => {
    open(solid('a', [effect('lens-blur', radial)]))
    showOverlay(LensBlurFocusControls)
    await compMouse.drag(at(-200, 0), at(-400, 0))
    expect(valueOf('size')).toEqual(near(400, 200))
    await compMouse.drag(at(0, 200), at(30, 50))
    expect(valueOf('size')).toEqual(near(400, 50))
    await compMouse.drag(at(160, 0), at(480, 0))
    expect(valueOf('innerScale')).toBe(0.98)
    // Grabbed a little beside its handle, which keeps that distance.
    await compMouse.drag(at(7, 8), at(67, 28), 'Shift')
    expect(valueOf('center')).toEqual(near(60, 0))
    for (let step = 0; step < 4; step++) actions.undo()
    expect([valueOf('size'), valueOf('center')]).toEqual([radial.size, { x: 0, y: 0 }])
  })

  it('is moved by its axis when it runs between two lines', async () => {
    open(solid('a', [effect('lens-blur', { mode: 2 })]))
    showOverlay(LensBlurFocusControls)
    await compMouse.drag(at(0, 40), at(100, 60))
    expect([valueOf('linearStart'), valueOf('linearEnd')]).toEqual([near(100, -130), near(100, 170)])
    await compMouse.drag(at(200, 170), at(200, 300))
    expect([valueOf('linearStart'), valueOf('linearEnd')]).toEqual([near(100, -130), near(200, 300)])
  })

  it('shows for the upper layer alone, and not for an even blur', () => {
    const shown = (...layers: Layer[]) => {
      unmount()
      open(...layers)
      showOverlay(LensBlurFocusControls)
      return count('[data-focus-handle]')
    }
    const lower = solid('b', [effect('lens-blur', radial, { id: 'lower' })])
    expect(shown(solid('a', [effect('lens-blur', radial)]), lower)).toBe(4)
    expect(shown(solid('a', [effect('lens-blur', radial)], { visible: false }), lower)).toBe(0)
    expect(shown(solid('a', [effect('lens-blur')]))).toBe(0)
  })
})

describe('points of effects', () => {
  const driven = () => document.querySelectorAll('[data-effect-point][data-driven="true"]').length

  it('are moved in the picture, along one axis with Shift', async () => {
    open(solid('a', [effect('bulge', { center: { x: 50, y: 0 } })]))
    showOverlay(EffectPointControls)
    await compMouse.drag(at(50, 0), at(120, 80))
    expect(valueOf('center')).toEqual(near(120, 80))
    await compMouse.drag(at(120, 80), at(200, 100), 'Shift')
    expect(valueOf('center')).toEqual(near(200, 80))
    actions.undo()
    actions.undo()
    expect(valueOf('center')).toEqual({ x: 50, y: 0 })
  })

  it('keep their motion when all their keyframes are selected', async () => {
    const bulge = effect('bulge')
    const keyframes = [0, 90].map((x, time) => ({ id: `k${x}`, time, value: { x, y: 0 }, easing: 'linear' as const }))
    bulge.params['center'] = { value: { x: 0, y: 0 }, keyframes }
    open(solid('a', [bulge]))
    actions.selectKeyframes(keyframes.map(({ id }) => ({ layerId: 'a', path: 'effects.bulge.center', kfId: id })))
    editorStore.setState({ selectedEffectIds: ['bulge'] })
    showOverlay(EffectPointControls)
    await compMouse.drag(at(0, 0), at(0, 50))
    expect(layerNamed('a').effects[0]!.params['center']!.keyframes.map(({ value }) => value)).toEqual([
      near(0, 50),
      near(90, 50),
    ])
  })

  it('count from the corners of the layer for a corner pin', async () => {
    open(solid('a', [effect('corner-pin')]))
    showOverlay(EffectPointControls)
    await compMouse.drag(at(200, -200), at(230, -240))
    expect([valueOf('upperRight'), valueOf('upperLeft')]).toEqual([near(30, -40), { x: 0, y: 0 }])
  })

  it('stay where a tracker or a modifier has them', async () => {
    const pin = effect('corner-pin')
    const wiggle = { id: 'm', type: 'wiggle', enabled: false } as never
    pin.params['upperLeft'] = { ...staticProperty({ x: 0, y: 0 }), modifiers: [wiggle] }
    open(solid('a', [pin]))
    showOverlay(EffectPointControls)
    expect([count('[data-effect-point]'), driven()]).toEqual([4, 1])
    await compMouse.drag(at(-200, -200), at(-100, -100))
    expect(valueOf('upperLeft')).toEqual({ x: 0, y: 0 })
    unmount()
    open(solid('a', [effect('corner-pin', { lowerLeft: { x: 90, y: 0 } }, { cornerPinMode: 'tracker' })]))
    showOverlay(EffectPointControls)
    expect(driven()).toBe(4)
    expect(document.querySelector('[data-effect-point$="lowerLeft"] circle')?.getAttribute('cx')).toBe('300')
  })

  it('are hidden for locked effects and while the view is panned', () => {
    open(solid('a', [effect('bulge', {}, { locked: true })]))
    showOverlay(EffectPointControls)
    expect(count('[data-effect-point]')).toBe(0)
    unmount()
    open(solid('a', [effect('bulge')]))
    showOverlay(EffectPointControls, { suspended: true })
    expect(count('[data-effect-point]')).toBe(0)
  })
})

it('sizes the area of an average colour about its middle', async () => {
  open(solid('a', [effect('average-color', { width: 300, height: 150 })]))
  showOverlay(AverageColorAreaControls)
  await compMouse.drag(at(150, 0), at(75, 0), 'Shift')
  expect([valueOf('width'), valueOf('height')]).toEqual([150, 150])
  await compMouse.drag(at(75, 75), at(150, 90), 'Shift')
  expect([valueOf('width'), valueOf('height')]).toEqual([300, 300])
})

describe('the pick of a focus distance', () => {
  const distance = () => {
    const { props } = layerNamed('camera')
    return props.type === 'camera' ? props.camera.focusDistance.value : null
  }
  const pickedId = () => editorStore.getState().focusDepthPickLayerId

  beforeEach(() => {
    open(testLayer('camera', 'camera'))
    actions.startFocusDepthPick('camera')
    showOverlay(FocusDistancePicker)
  })

  it('takes how far away the clicked place is', async () => {
    actions.setPropertyValue('camera', 'props.camera.focusDistance', 77)
    await compMouse.click(at(100, 50))
    expect([distance(), pickedId()]).toEqual([expect.closeTo((50 * 1000) / 36, 0), null])
  })

  it('ends with Escape, with the right button and with its camera', async () => {
    await userEvent.keyboard('{Escape}')
    expect(pickedId()).toBeNull()
    actions.startFocusDepthPick('camera')
    await expect.poll(() => count('[role="button"]')).toBe(1)
    await compMouse.moveTo(at(0, 0))
    await mouse.press('right')
    await mouse.release()
    await expect.poll(pickedId).toBeNull()
    actions.startFocusDepthPick('camera')
    actions.removeLayers(['camera'])
    await expect.poll(pickedId).toBeNull()
  })
})
