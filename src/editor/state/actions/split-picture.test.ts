import { expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { linkedOutline } from '../../../document/layers/layer-outlines.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { trackPointPath } from '../../../document/records/property-paths.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { emitterRequest } from '../../../render/compositor/particles/emitter-request.ts'
import { visitParticles } from '../../../render/content/particles/particle-states.ts'
import { simulateParticles } from '../../../render/content/particles/simulation.ts'
import type { LayerJob } from '../../../render/content/raster/layer-job.ts'
import { findComp } from '../document-lookups.ts'
import { editorStore } from '../editor-store.ts'
import { drawnLayers, firstDifference } from '../testing/drawn-layers.ts'
import {
  addNamed,
  addSound,
  changeOfPicture,
  installEvaluation,
  modify,
  pinToTrackers,
  trackFilm,
} from '../testing/picture-trial.ts'
import { activeComp, actions, layerNamed, openTestComp } from '../testing/test-store.ts'

installEvaluation()

const nearly = (values: readonly number[]) => values.map((value): unknown => expect.closeTo(value, 6))

it('keeps what follows a sound on both sides of a cut, whether it, the sound or both are cut', () => {
  openTestComp([])
  const music = addSound('audio')
  const dancer = addNamed('Dancer')
  actions.addOrUpdateKeyframe(dancer, 'transform.rotation', 10, 1)
  actions.addOrUpdateKeyframe(dancer, 'transform.rotation', 90, 3)
  modify(dancer, 'transform.rotation', 'audio', { layerId: music, additive: true })
  modify(dancer, 'props.shape.strokeWidth', 'audio', { layerId: music })
  for (const cut of [[dancer], [music], [dancer, music]]) {
    expect(changeOfPicture([1, 1.9, 2, 2.72, 3.96], () => actions.splitLayers(cut, 2), 1e-4)).toBeNull()
    actions.undo()
  }
})

it('keeps the lines, hulls and stencils of layers that are cut alone, also when their earlier halves go', () => {
  openTestComp([])
  const [cell, core, label] = [addNamed('Cell'), addNamed('Core'), addNamed('Label', 'text')]
  for (const type of ['connector', 'convexHull'] as const) actions.addLayer(type, { targetIds: [cell, core] })
  actions.setPropertyValue(cell, 'transform.position', { x: 90, y: 50 }, 0)
  const window = addNamed('Window')
  actions.setLayersMatte([label], window)
  const outlines = () =>
    activeComp()
      .layers.filter(isConnectorOrHull)
      .map((layer) => linkedOutline(activeComp(), layer, 3))
  const before = outlines()
  expect(before).toEqual([expect.anything(), expect.anything()])
  const cut = [cell, core, window]
  for (const id of cut) expect(changeOfPicture([1.5, 2, 3], () => actions.splitLayers([id], 2))).toBeNull()
  expect(outlines()).toEqual(before)
  expect(changeOfPicture([2, 3], () => actions.removeLayers(cut))).toBeNull()
  expect(outlines()).toEqual(before)
  // The stencil is given up, and all that is left of it seen again.
  actions.setLayersMatte([label], null)
  expect(activeComp().layers.filter(({ visible }) => !visible)).toEqual([])
})

it('lets what a film cuts out go on with its later half, also when that became a composition and the earlier one goes', () => {
  openTestComp([])
  const film = addSound('video')
  const label = addNamed('Label', 'text')
  actions.setLayersMatte([label], film)
  actions.splitLayers([film], 2)
  const [later] = editorStore.getState().selectedLayerIds
  actions.precompose([later!], { mode: 'leave' })
  actions.removeLayers([film])
  expect(layerNamed(label).matteLayerId).toBe(later)
})

it('lets children and links go on with the later half of what is cut alone, unless it moves in another way', () => {
  openTestComp([])
  const arm = addNamed('Arm')
  const blur = EffectRegistry.get('gaussian-blur')!
  actions.addEffect(arm, blur.id, defaultEffectParams(blur))
  const radius = `effects.${layerNamed(arm).effects[0]!.id}.radius`
  for (const path of ['transform.rotation', radius]) {
    actions.addOrUpdateKeyframe(arm, path, 1, 10)
    actions.addOrUpdateKeyframe(arm, path, 4, 70)
  }
  const hand = addNamed('Hand')
  actions.setLayerParent(hand, arm)
  const gauge = addNamed('Gauge')
  modify(gauge, 'transform.rotation', 'parent', { source: { layerId: arm, path: 'transform.rotation' } })
  modify(gauge, 'transform.opacity', 'parent', { source: { layerId: arm, path: radius } })
  const lose = () => actions.removeLayers([arm])
  actions.splitLayers([arm], 2)
  expect(changeOfPicture([2, 3, 3.96], lose)).toBeNull()

  // What the arm itself follows may have been cut with it.
  actions.undo()
  actions.undo()
  const music = addSound('audio')
  modify(arm, 'transform.rotation', 'audio', { layerId: music })
  actions.splitLayers([arm, music], 2)
  expect(changeOfPicture([2, 3, 3.96], () => actions.removeLayers([arm, music]), 1e-4)).toBeNull()

  actions.undo()
  actions.setPropertyValue(
    activeComp().layers.find(({ cutGroup, id }) => cutGroup && id !== arm)!.id,
    'transform.position',
    { x: 0, y: 0 },
    3,
  )
  actions.setTime(3)
  const seen = () => evaluateLayerRenderState(activeComp(), layerNamed(hand), 3).matrix
  const before = seen()
  lose()
  expect(seen()).toEqual(nearly(before))
})

it('lets children and links go on with whichever piece still moves as theirs did', () => {
  openTestComp([])
  const arm = addNamed('Arm')
  const hand = addNamed('Hand')
  actions.setLayerParent(hand, arm)
  modify(hand, 'transform.opacity', 'parent', { source: { layerId: arm, path: 'transform.opacity' } })
  actions.splitLayers([arm], 3)
  actions.splitLayers([arm], 2)
  const others = activeComp().layers.flatMap(({ cutGroup, id }) => (cutGroup && id !== arm ? id : []))
  for (const [moved, still] of [others, others.toReversed()]) {
    actions.setPropertyValue(moved!, 'transform.position', { x: 0, y: 0 }, 2)
    actions.removeLayers([arm])
    const { parentId, transform } = layerNamed(hand)
    expect(parentId).toBe(still)
    expect(transform.opacity.modifiers).toMatchObject([{ source: { layerId: still } }])
    actions.undo()
    actions.undo()
  }
})

it('keeps later halves together when the earlier ones go', () => {
  openTestComp([])
  const film = addSound('video')
  const [tracker] = trackFilm(film)
  const carrier = addNamed('Carrier')
  actions.addOrUpdateKeyframe(carrier, 'transform.position', 1, { x: 0, y: 0 })
  actions.addOrUpdateKeyframe(carrier, 'transform.position', 4, { x: 500, y: 90 })
  actions.setLayerParent(addNamed('Carried'), carrier)
  actions.setLayerParentTracker(addNamed('Label'), film, { trackerId: tracker! })
  const earlier = activeComp().layers.map(({ id }) => id)
  const tighten = () => {
    actions.splitLayers(earlier, 2)
    actions.removeLayers(earlier)
  }
  expect(changeOfPicture([2, 2.72, 3.96], tighten)).toBeNull()
})

it('lets what a formula shakes go on through cuts', () => {
  openTestComp([])
  const leader = addNamed('Leader')
  const id = addNamed('Shaking')
  modify(id, 'transform.position', 'formula', { expression: 'thisComp.layer("Leader").position.wiggle(2, 30)' })
  modify(leader, 'transform.rotation', 'formula', { expression: 'transform.rotation.wiggle(2, 30)' })
  const times = [1.5, 2.5, 3.5]
  for (const time of [3, 2]) expect(changeOfPicture(times, () => actions.splitLayers([leader, id], time))).toBeNull()
})

it('takes a part out of a film, without a change before and after it', () => {
  openTestComp([])
  const carrier = addNamed('Carrier')
  actions.addOrUpdateKeyframe(carrier, 'transform.position', 1, { x: 0, y: 0 })
  actions.addOrUpdateKeyframe(carrier, 'transform.position', 9, { x: 500, y: 90 })
  const follower = addNamed('Follower')
  modify(follower, 'transform.position', 'formula', { expression: 'thisComp.layer("Carrier").transform.position' })
  const title = addNamed('Title')
  actions.setLayerParent(title, carrier)
  actions.trimLayersToTime([title], 'in', 7)
  const drawn = (times: number[]) => drawnLayers(editorStore.getState().project, 'comp', times)
  const before = drawn([1, 2.5, 6, 8.2])
  const cutAll = (time: number) => {
    actions.splitLayers(
      activeComp().layers.map(({ id }) => id),
      time,
    )
    return activeComp().layers.filter(({ inPoint }) => inPoint >= time)
  }
  const middle = cutAll(3)
  const later = cutAll(6)
  const isTaken = ({ id }: Layer) => middle.some((layer) => layer.id === id) && !later.some((layer) => layer.id === id)
  actions.removeLayers(middle.filter(isTaken).map(({ id }) => id))
  actions.moveLayersInTime(later.map(({ id, inPoint }) => ({ id, targetIn: inPoint - 3 })))
  expect(firstDifference(before, drawn([1, 2.5, 3, 5.2]), 1e-6)).toBeNull()
})

it('lets a label stay with its player when the film alone is cut, frozen or loses its earlier half', () => {
  openTestComp([])
  const film = addSound('video')
  const trackers = trackFilm(film)
  const label = addNamed('Label')
  actions.setLayerParentTracker(label, film, { trackerId: trackers[0]! })
  pinToTrackers(addNamed('Board'), film, trackers)
  const spot = addNamed('Spot')
  modify(spot, 'transform.position', 'parent', { source: { layerId: film, path: trackPointPath(trackers[1]!) } })
  const lose = () => {
    actions.splitLayers([film], 2)
    actions.removeLayers([film])
  }
  expect(changeOfPicture([2, 2.72, 3.96], lose)).toBeNull()
  actions.undo()

  const seen = (time: number) =>
    ['Label', 'Board', 'Spot'].map((name) => {
      const { matrix, effects } = evaluateLayerRenderState(activeComp(), layerNamed(name), time)
      return { matrix, params: effects.map(({ params }) => params) }
    })
  const [before, atCut] = [seen(1.5), seen(2)]
  actions.setTime(2)
  actions.freezeFrame([activeComp().layers.find(({ type, id }) => type === 'video' && id !== film)!.id])
  expect([seen(1.5), seen(2), seen(3)]).toEqual([before, atCut, atCut])
})

/** The places of all particles at a time of the composition. */
function particlesOf(comp: Composition, layer: Layer, time: number): number[] {
  const state = evaluateLayerRenderState(comp, layer, time)
  const { request, time: simulated } = emitterRequest({ state, drawn: comp, time } as LayerJob, state.effects[0]!)
  const found: number[] = []
  const result = runStepsSync(simulateParticles(request))
  visitParticles(result, simulated * comp.fps, false, (index, { x, y }) => found.push(index, x, y))
  return found
}

it('keeps the particles that are there at a cut, also when the later half is moved into a composition', () => {
  openTestComp([])
  const id = addNamed('Fountain')
  actions.addEffect(id, 'particle-emitter', { rate: staticProperty(20) })
  const whole = particlesOf(activeComp(), layerNamed(id), 2.5)
  expect(whole.length).toBeGreaterThan(60)
  actions.splitLayers([id], 2)
  const later = activeComp().layers[0]!
  expect(particlesOf(activeComp(), later, 2.5)).toEqual(whole)
  const inner = actions.precompose([later.id], { duration: 'trim' })
  const moved = findComp(editorStore.getState().project, inner)!
  expect(moved.layers[0]!.inPoint).toBe(0)
  expect(particlesOf(moved, moved.layers[0]!, 0.5)).toEqual(nearly(whole))
})

it('lets particles go on bouncing off a wall that was cut, wherever its later half is moved', () => {
  openTestComp([])
  const wall = addNamed('Wall')
  const id = addNamed('Rain')
  actions.addEffect(id, 'particle-emitter', {
    rate: staticProperty(20),
    speed: staticProperty(300),
    collisionLayer: staticProperty(wall),
  })
  actions.setPropertyValue(id, 'transform.scale', { x: 10, y: 10 }, 0)
  const bounced = particlesOf(activeComp(), layerNamed(id), 3)
  actions.splitLayers([wall], 2)
  expect(particlesOf(activeComp(), layerNamed(id), 3)).toEqual(bounced)
  const later = activeComp().layers.find(({ inPoint }) => inPoint === 2)!
  actions.setPropertyValue(later.id, 'transform.position', { x: 9000, y: 0 }, 2)
  expect(particlesOf(activeComp(), layerNamed(id), 3)).not.toEqual(bounced)
})

it.each([false, true])('keeps the particles that are there where a composition is cut off; locked: %s', (locked) => {
  openTestComp([])
  const id = addNamed('Snow')
  actions.addEffect(id, 'particle-emitter', { rate: staticProperty(20) })
  actions.updateLayer(id, (layer) => void (layer.locked = locked))
  const whole = particlesOf(activeComp(), layerNamed(id), 3)
  for (const start of [2, 0.4]) {
    actions.setWorkArea('comp', { start, end: 7 })
    actions.trimCompToWorkArea('comp')
  }
  expect(layerNamed(id).inPoint).toBeCloseTo(locked ? -1.4 : 0)
  expect(particlesOf(activeComp(), layerNamed(id), 0.6)).toEqual(nearly(whole))
})

it('throws no particles off when their emitter jumps from one held place to the next', () => {
  openTestComp([])
  const id = addNamed('Sparks')
  const still = { x: 0, y: 0 }
  actions.addEffect(id, 'particle-emitter', { rate: staticProperty(100), gravity: staticProperty(still) })
  actions.addOrUpdateKeyframe(id, 'transform.position', 1, { x: 100, y: 500 })
  actions.addOrUpdateKeyframe(id, 'transform.position', 2, { x: 400, y: 500 })
  const reached = () =>
    Math.max(...particlesOf(activeComp(), layerNamed(id), 2.4).filter((_, index) => index % 3 === 1))
  expect(reached()).toBeGreaterThan(690)
  actions.updateLayer(id, ({ transform }) => void (transform.position.keyframes[0]!.easing = 'hold'))
  expect(reached()).toBeLessThan(690)
})
