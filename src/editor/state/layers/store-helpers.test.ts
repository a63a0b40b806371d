import { beforeAll, describe, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../../../document/effects/effect-registry.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import {
  createComposition,
  createLayer,
  createProject,
  staticProperty,
} from '../../../document/layers/layer-factory.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { parseEffectPath, retargetEffectPath } from '../properties/property-paths.ts'
import { effectInsertIndex, effectNeed, isEffectApplicable, sortEffectsByCategory } from './effect-order.ts'
import { addFolderAncestors, canMoveIntoFolder } from './folders.ts'
import { hullCandidates } from './hull-candidates.ts'
import { layerPathInComp, pathBounds } from './layer-paths.ts'
import { clampLayerToSource, layerSourceRange } from './source-range.ts'

const comp = createComposition({ width: 1000, height: 1000, duration: 10, fps: 25 })

beforeAll(() => {
  const definition = (id: string, flags: Partial<EffectDefinition> = {}) =>
    ({ id, name: id, params: [], ...flags }) as unknown as EffectDefinition
  registerEffectDefinitions([
    definition('path', { pathOnly: true }),
    definition('text', { textOnly: true }),
    definition('plain'),
    definition('sound', { audioOnly: true }),
    definition('puppet'),
  ])
})

describe('folders', () => {
  const folders = [
    { id: 'a', name: 'a' },
    { id: 'b', name: 'b', parentId: 'a' },
    { id: 'c', name: 'c', parentId: 'b' },
    { id: 'd', name: 'd', parentId: null },
    { id: 'e', name: 'e', parentId: 'd' },
  ]

  it.each([
    [['d'], 'b', false],
    [['d'], 'a', true],
    [['a'], null, true],
    [['a'], 'd', false],
    [['a'], 'c', false],
    [['d', 'e'], 'a', true],
    [['an image'], 'c', true],
    [['d'], 'gone', false],
  ])('%j into %s: %s', (ids, target, isAllowed) => {
    expect(canMoveIntoFolder(folders, ids, target)).toBe(isAllowed)
  })

  it('end a chain of parents that runs in a circle', () => {
    const circle = [
      { id: 'x', name: 'x', parentId: 'y' },
      { id: 'y', name: 'y', parentId: 'x' },
    ]
    expect([...addFolderAncestors(circle, new Set(['x']))].sort()).toEqual(['x', 'y'])
  })
})

it('splits paths of effect parameters, modifiers included', () => {
  expect(parseEffectPath('effects.fx1.radius.mod.m2.amplitude')).toEqual({
    fxId: 'fx1',
    paramId: 'radius',
    tail: 'radius.mod.m2.amplitude',
    modifier: { basePath: 'effects.fx1.radius', modifierId: 'm2', param: 'amplitude' },
  })
  expect(parseEffectPath('effects.fx1')).toBeNull()
  expect([retargetEffectPath('effects.a.b', 'c'), retargetEffectPath('transform.scale', 'c')]).toEqual([
    'effects.c.b',
    'transform.scale',
  ])
})

it('cuts a layer to what its source holds, unless it is remapped', () => {
  const project = { ...createProject(), assets: [{ id: 'clip', name: 'clip', type: 'video' as const, duration: 4 }] }
  const video: Layer = { ...createLayer('video', comp, { assetId: 'clip' }), inPoint: 1, outPoint: 9 }
  if (video.props.type !== 'video') return
  video.props.video.startTime = 2
  expect(layerSourceRange(video, project)).toEqual({ start: -1, end: 3, duration: 4 })
  expect(clampLayerToSource(video, project, 0.04)).toBe(true)
  expect([video.inPoint, video.outPoint]).toEqual([1, 3])
  const late = { ...video, inPoint: 3.5, props: { ...video.props, video: { ...video.props.video, startTime: 4.5 } } }
  clampLayerToSource(late, project, 0.04)
  expect(late.outPoint).toBeCloseTo(3.54)
  video.props.video.timeRemap = staticProperty(0)
  expect(layerSourceRange(video, project)).toBeNull()
})

describe('effects', () => {
  const effect = (effectId: string): EffectInstance => ({ id: effectId, effectId, enabled: true, params: {} })
  const list = (...ids: string[]) => ids.map(effect)

  it('keep the order of their categories', () => {
    const ordered = list('path', 'plain', 'sound')
    expect(sortEffectsByCategory(ordered)).toBe(ordered)
    const sorted = sortEffectsByCategory(list('sound', 'plain', 'unknown', 'text', 'path'))
    expect(sorted.map(({ id }) => id)).toEqual(['path', 'text', 'plain', 'unknown', 'sound'])
    expect([effectInsertIndex(list('plain', 'plain'), 3, 0), effectInsertIndex(ordered, 0, 9)]).toEqual([2, 1])
  })

  it('only go where they can work', () => {
    const nested = { ...createComposition(), id: 'nested', layers: [createLayer('audio', comp)] }
    const loop = { ...createComposition(), id: 'loop', layers: [createLayer('precomp', comp, { compId: 'loop' })] }
    const layers = {
      shape: createLayer('shape', comp),
      adjustment: createLayer('shape', comp, { adjustment: true }),
      null: createLayer('shape', comp, { nullLayer: true }),
      text: createLayer('text', comp),
      audio: createLayer('audio', comp),
      puppet: { ...createLayer('shape', comp), effects: list('puppet') },
      nested: createLayer('precomp', comp, { compId: 'nested' }),
      loop: createLayer('precomp', comp, { compId: 'loop' }),
    }
    const takersOf = (id: string) =>
      Object.entries(layers).flatMap(([name, layer]) =>
        isEffectApplicable(EffectRegistry.get(id)!, layer, [nested, loop], []) ? name : [],
      )
    expect(takersOf('path')).toEqual(['shape', 'puppet'])
    expect(effectNeed(EffectRegistry.get('path')!, layers.text, [], [])).toBe('a shape layer')
    expect(takersOf('text')).toEqual(['text'])
    expect(takersOf('sound')).toEqual(['audio', 'nested'])
    expect(takersOf('puppet')).toEqual(['shape', 'adjustment', 'text', 'nested', 'loop'])
  })
})

it('offers a hull the layers that stand in no other slot', () => {
  const [a, b] = [createLayer('shape', comp), createLayer('image', comp)]
  const hull = createLayer('convexHull', comp)
  if (hull.props.type !== 'convexHull') return
  hull.props.shape.layerIds = [a.id, b.id]
  const layers = [hull, a, b, createLayer('text', comp)]
  expect(hullCandidates({ ...comp, layers }, hull, 1)).toEqual([b])
})

it('brings outlines into the composition, 3D ones with the plane they lie in', () => {
  const flat = createLayer('shape', comp, { shapeSize: { x: 100, y: 60 }, defaultStrokeWidth: 3 })
  flat.transform.scale.value = { x: 200, y: 200 }
  const found = layerPathInComp({ ...comp, layers: [flat] }, flat, 0)!
  expect(found.paint.strokeWidth).toBe(6)
  expect(pathBounds(found.path)).toEqual({ min: { x: 400, y: 440 }, max: { x: 600, y: 560 } })
  const deep: Layer = { ...flat, threeD: true }
  const { path, plane } = layerPathInComp({ ...comp, layers: [deep] }, deep, 0)!
  expect(pathBounds(path)).toEqual({ min: { x: -100, y: -60 }, max: { x: 100, y: 60 } })
  expect(plane?.slice(12, 15)).toEqual([500, 500, 0])
  expect(layerPathInComp(comp, createLayer('solid', comp), 0)).toBeNull()
})
