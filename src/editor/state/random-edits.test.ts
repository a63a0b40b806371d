import { beforeAll, describe, expect, it } from 'vitest'
import type { Composition } from '../../document/records/document-types.ts'
import type { BlendMode, Layer, LayerType } from '../../document/records/layer-types.ts'
import type { ModifierKind } from '../../document/records/property-types.ts'
import { defaultEffectParams, getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { cornerVertex } from '../../document/paths/path-model.ts'
import { compContainsComp, findComp } from './document-lookups.ts'
import { editorStore } from './editor-store.ts'
import type { KeyframeRef } from './editor-store-types.ts'
import { effectCategory } from './layers/effect-order.ts'
import { animatedPropertiesOf } from './properties/animated-properties.ts'
import { EASING_PRESETS } from './properties/easing-presets.ts'
import { getPropertyAtPath, listLayerKeyframeRefs } from './properties/property-access.ts'
import { createRandom, type Random } from './testing/random.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from './testing/test-store.ts'
import { runInUndoBatch } from './undo-history.ts'

const TYPES: readonly LayerType[] = ['shape', 'solid', 'text', 'camera', 'connector', 'convexHull']
const KINDS: readonly ModifierKind[] = ['wiggle', 'loop', 'bounce', 'time', 'parent', 'framedrop', 'formula']
const MODES: readonly BlendMode[] = ['normal', 'screen', 'multiply']
const EFFECTS = ['gaussian-blur', 'mask', 'glow', 'twist', 'round-corners', 'puppet', 'text-random-letter']

function layerOf(random: Random): Layer {
  return random.pick(activeComp().layers)
}

function someIds(random: Random): string[] {
  return random.some(activeComp().layers).map(({ id }) => id)
}

function pathOf(random: Random, layer: Layer): string {
  return random.pick([...animatedPropertiesOf(layer)]).path
}

function valueLike(random: Random, value: unknown): never {
  if (typeof value === 'number') return random.number() as never
  const isVector = typeof value === 'object' && value !== null && 'x' in value
  if (!isVector) return value as never
  return Object.fromEntries(Object.keys(value).map((axis) => [axis, random.number()])) as never
}

function keyframesOf(random: Random): KeyframeRef[] {
  return random.some(activeComp().layers.flatMap(listLayerKeyframeRefs))
}

const EDITS: Readonly<Record<string, (random: Random) => void>> = {
  setPropertyValue(random) {
    const layer = layerOf(random)
    const { path, property } = random.pick([...animatedPropertiesOf(layer)])
    actions.setPropertyValue(layer.id, path, valueLike(random, property.value), random.time())
  },
  addKeyframe(random) {
    const layer = layerOf(random)
    actions.addOrUpdateKeyframe(layer.id, pathOf(random, layer), random.time())
  },
  toggleStopwatch(random) {
    const layer = layerOf(random)
    actions.toggleStopwatch(layer.id, pathOf(random, layer), random.time())
  },
  addModifier(random) {
    const layer = layerOf(random)
    actions.addModifier(layer.id, pathOf(random, layer), random.pick(KINDS))
  },
  addEffect(random) {
    const effectId = random.pick(EFFECTS)
    const definition = getEffectDefinition({ effectId })
    actions.addEffect(layerOf(random).id, effectId, definition ? defaultEffectParams(definition) : {})
  },
  addLayer(random) {
    if (activeComp().layers.length < 30) actions.addLayer(random.pick(TYPES))
  },
  removeLayers: (random) => actions.removeLayers(someIds(random).slice(0, 2)),
  duplicateLayers: (random) => actions.duplicateLayers(someIds(random).slice(0, 2)),
  splitLayers: (random) => actions.splitLayers(someIds(random).slice(0, 2), random.time()),
  cutAndPaste(random) {
    actions.copyLayers(someIds(random).slice(0, 2))
    actions.pasteLayers()
  },
  copyKeyframes(random) {
    actions.copyKeyframes(keyframesOf(random).slice(0, 9))
    actions.setTime(random.time())
    actions.pasteKeyframesAtPlayhead()
  },
  setLayerParent: (random) =>
    actions.setLayerParent(layerOf(random).id, random.chance(0.2) ? null : layerOf(random).id),
  setLayersMatte: (random) => actions.setLayersMatte(someIds(random), random.chance(0.2) ? null : layerOf(random).id),
  setLayersThreeD: (random) => actions.setLayersThreeD(someIds(random), random.chance(0.5)),
  reorderLayers: (random) => actions.reorderLayers(someIds(random), random.upTo(9)),
  moveInTime: (random) => actions.moveLayerBoundsToTime(someIds(random), 'in', random.time()),
  trim: (random) => actions.trimLayersToTime(someIds(random), random.pick(['in', 'out']), random.time()),
  nudge: (random) => actions.nudgeLayers(someIds(random), random.number(), 1, random.time()),
  blend: (random) => actions.setLayerBlendMode(layerOf(random).id, random.pick(MODES)),
  dragKeyframes: (random) =>
    runInUndoBatch(() => {
      const refs = keyframesOf(random)
      for (let move = 0; move < 3; move++) {
        actions.setKeyframeTimes(refs.map((ref) => ({ ...ref, time: random.time() })))
      }
      actions.resolveKeyframeOverlaps(refs)
    }),
  removeKeyframes: (random) => actions.removeKeyframes(keyframesOf(random).slice(0, 5)),
  reverseKeyframes: (random) => actions.reverseKeyframeTimes(keyframesOf(random)),
  lock: (random) =>
    actions.updateLayer(layerOf(random).id, (layer) => {
      layer.locked = !layer.locked && random.chance(0.3)
    }),
  solo: (random) =>
    actions.updateLayer(layerOf(random).id, (layer) => {
      layer.solo = !layer.solo && random.chance(0.3)
    }),
  type: (random) => actions.setPropertyValue(layerOf(random).id, 'props.text.content', 'Type', random.time()),
  bold: (random) => actions.toggleTextStyle(layerOf(random).id, 'bold', { start: 0, end: 1 + random.upTo(4) }),
  removeEffect(random) {
    const layer = layerOf(random)
    if (layer.effects.length > 0) actions.removeEffect(layer.id, random.pick(layer.effects).id)
  },
  resetEffects(random) {
    const layer = layerOf(random)
    actions.resetEffects(layer.id, [...layer.effects.map(({ id }) => id), 'pinned:transform'])
  },
  precompose: (random) =>
    void actions.precompose(someIds(random).slice(0, 3), { duration: random.pick(['match', 'trim']) }),
  wrapSource: (random) => void actions.precompose([layerOf(random).id], { mode: 'leave' }),
  retime: (random) => actions.toggleTimeRemap(someIds(random)),
  freeze: (random) => actions.freezeFrame(someIds(random)),
  showComp: (random) => void actions.addCompAsLayer(random.pick(project().compositions).id),
  duplicateComp: (random) => void actions.duplicateComp(random.pick(project().compositions.slice(0, 4)).id),
  deleteComp(random) {
    if (project().compositions.length > 3) actions.deleteComp(random.pick(project().compositions).id)
  },
  trimToWorkArea(random) {
    const { id } = activeComp()
    runInUndoBatch(() => {
      actions.setWorkAreaStart(id, random.time() / 5)
      actions.trimCompToWorkArea(id)
    })
  },
  toPaths(random) {
    const white = { r: 1, g: 1, b: 1, a: 1 }
    const path = { closed: true, vertices: [cornerVertex(0, 0), cornerVertex(random.number(), 50)] }
    const shape = { path, fill: white, stroke: white, strokeWidth: 1 }
    if (random.chance(0.5)) actions.convertLayerToPaths(layerOf(random).id, [shape], { x: 9, y: 9 }, { x: 9, y: 9 })
    else actions.replaceWithStaticPaths(someIds(random).slice(0, 2), [{ name: 'Path', path, paint: shape }])
  },
  scaleKeyframes: (random) =>
    runInUndoBatch(() => {
      const refs = keyframesOf(random).slice(0, 9)
      const capture = actions.captureKeyframeScale(refs)
      for (let move = 0; move < 3; move++) {
        actions.previewKeyframeScale(
          capture,
          refs.map((ref) => ({ ...ref, time: random.time() })),
        )
      }
    }),
  ease: (random) => actions.applyEasingPreset(keyframesOf(random), random.pick(EASING_PRESETS)),
  setKeyframeValues: (random) =>
    actions.setKeyframeValues(
      keyframesOf(random).flatMap((ref) => {
        const key = getPropertyAtPath(layerNamed(ref.layerId), ref.path)!.keyframes.find(({ id }) => id === ref.kfId)!
        return { ...ref, value: valueLike(random, key.value) }
      }),
    ),
  copyEffects(random) {
    const { id, effects } = layerOf(random)
    actions.copyEffects(id, [...effects.map((effect) => effect.id), 'pinned:transform', 'pinned:shape'])
    if (random.chance(0.5)) actions.pasteEffects(someIds(random).slice(0, 2))
    else actions.duplicateEffects(id, [random.pick([...effects, { id }]).id])
  },
  addMarker: (random) => void actions.addMarker({ kind: 'layer', layerId: layerOf(random).id }, random.time()),
  workArea: (random) => actions.setWorkAreaStart('comp', random.time()),
  folder: () => void actions.createFolder(),
}

const project = () => editorStore.getState().project

/** What the rest of the program relies on. */
function faultsOf(comp: Composition): string[] {
  const ids = new Set(comp.layers.map(({ id }) => id))
  const faults = ids.size === comp.layers.length ? [] : ['two layers with one id']
  const cameras = comp.layers.filter(({ type }) => type === 'camera')
  if (cameras.length > 1 || (cameras[0] && comp.layers[0] !== cameras[0])) faults.push('a camera out of place')
  for (const layer of comp.layers) {
    const { name, parentId, matteLayerId, effects } = layer
    if (parentId && !ids.has(parentId)) faults.push(`${name} follows a layer that is gone`)
    if (matteLayerId && !ids.has(matteLayerId)) faults.push(`${name} is matted by a layer that is gone`)
    const shown = layer.props.type === 'precomp' ? layer.props.precomp.compId : null
    if (shown !== null && compContainsComp(project(), comp.id, shown)) faults.push(`${name} shows itself`)
    if (shown !== null && !findComp(project(), shown)) faults.push(`${name} shows a composition that is gone`)
    const categories = effects.map(effectCategory)
    if (categories.some((category, index) => category < (categories[index - 1] ?? 0))) faults.push(`effects of ${name}`)
    for (const { path, property } of animatedPropertiesOf(layer)) {
      const isApart = property.keyframes.every(
        (key, index, keys) => index === 0 || key.time - keys[index - 1]!.time > 0.9e-4,
      )
      if (!isApart) faults.push(`keyframes of ${name} ${path}`)
    }
  }
  return faults
}

/** Where a record holds something that has no JSON form. */
function lostBySaving(value: unknown, path = 'project'): string[] {
  if (value === undefined || (typeof value === 'number' && !Number.isFinite(value))) return [path]
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, member]) => lostBySaving(member, `${path}.${key}`))
}

describe('thousands of random edits', () => {
  beforeAll(() => installEffectCatalogue())

  it.each([1, 2, 3, 4])('are taken back one by one, and all together to the very first records (%i)', (seed) => {
    const random = createRandom(seed)
    openTestComp([testLayer('shape', 'a'), testLayer('text', 'b'), testLayer('solid', 'c')])
    for (let round = 0; round < 15; round++) {
      const first = project()
      const firstText = JSON.stringify(first)
      for (let step = 0; step < 50; step++) {
        if (activeComp().layers.length === 0) actions.addLayer('text')
        const [name, edit] = random.pick(Object.entries(EDITS))
        const before = project()
        edit(random)
        const after = project()
        if (after === before) continue
        const label = `${name}, step ${round * 50 + step}`
        expect(project().compositions.flatMap(faultsOf), `${label}`).toEqual([])
        actions.undo()
        expect(project() === before, `${label}: undo`).toBe(true)
        actions.redo()
        expect(project() === after, `${label}: redo`).toBe(true)
      }
      const last = project()
      expect(lostBySaving(last)).toEqual([])
      let steps = 0
      for (; project() !== first && steps < 60; steps++) actions.undo()
      expect(project() === first, `after ${steps} steps`).toBe(true)
      expect(JSON.stringify(first)).toBe(firstText)
      for (; steps > 0; steps--) actions.redo()
      expect(project() === last).toBe(true)
    }
  })
})
