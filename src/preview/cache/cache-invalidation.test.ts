import { beforeAll, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../../document/effects/effect-registry.ts'
import { createComposition, createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { shapePropsOf } from '../../document/records/value-predicates.ts'
import { effect } from '../../render/testing/layer-effects.ts'
import { invalidateCacheForChange, keepsPictures } from './cache-invalidation.ts'

const template = createComposition({ duration: 10, fps: 10 })

function layer(id: string, inPoint: number, outPoint: number, members: Partial<Layer> = {}): Layer {
  return { ...createLayer('shape', template), id, name: id, inPoint, outPoint, ...members }
}

function comp(id: string, layers: Layer[], members: Partial<Composition> = {}): Composition {
  return { ...template, id, layers, ...members }
}

const project = (...compositions: Composition[]): Project => ({ ...createProject(), id: 'p', compositions, assets: [] })

/** The commands that the change leads to. */
function invalidated(previous: Project, next: Project): unknown[] {
  const commands: unknown[] = []
  const base = { ...next, id: previous.id, assets: next.assets }
  if (next.assets.length === 0) base.assets = previous.assets
  invalidateCacheForChange(
    {
      purge: () => commands.push('everything'),
      invalidateComp: (id) => commands.push(id),
      invalidateFrames: (...range) => commands.push(range),
    },
    previous,
    base,
  )
  return commands
}

const named = (of: Layer, name: string): Layer => ({ ...of, name })
const a = layer('a', 1, 2)
const b = layer('b', 4, 5)
const c = layer('c', 7, 8)
const half = {
  ...createLayer('audio', template, { assetId: 'voice' }),
  id: 'half',
  cutGroup: 'voice',
  inPoint: 0,
  outPoint: 2,
}
const laterHalf = { ...half, id: 'later half', inPoint: 2, outPoint: 3 }
const follower = { ...c, effects: [effect('audio-spectrum', { audioLayer: 'half' })] }
const hull = { ...c, props: { ...c.props, shape: { ...shapePropsOf(c)!, layerIds: ['a'] } } } as Layer
const rain = { ...c, effects: [effect('particle-emitter', { collisionLayer: 'a' })] }
const smoking = { cutGroup: 'cut', effects: [effect('particle-emitter', {})] }
const collapsed = { ...createLayer('precomp', template), inPoint: 0, outPoint: 9, continuousRaster: true }

beforeAll(() => registerEffectDefinitions([{ id: 'echo', timeEffect: true } as never]))

it.each<[what: string, before: Layer[], after: Layer[], commands: unknown[]]>([
  ['an edited layer, in its span', [a, b], [named(a, 'x'), b], [['main', 10, 20]]],
  [
    'a moved layer, where it was and is',
    [a, b],
    [{ ...a, inPoint: 5, outPoint: 6 }, b],
    [
      ['main', 10, 20],
      ['main', 50, 60],
    ],
  ],
  [
    'a nested composition that a stencil keeps from being collapsed',
    [a, collapsed],
    [{ ...a, effects: [effect('stencil', { stencilLayer: collapsed.id })] }, collapsed],
    [['main', 0, 90]],
  ],
  [
    'what was cut from a sound, to those who follow that',
    [half, laterHalf, follower],
    [half, { ...laterHalf, outPoint: 4 }, follower],
    [
      ['main', 20, 40],
      ['main', 70, 80],
    ],
  ],
  [
    'what was cut from a layer, to hulls round that, whose particles go on after it',
    [{ ...a, cutGroup: 'cut' }, { ...b, cutGroup: 'cut' }, hull],
    [{ ...a, cutGroup: 'cut' }, { ...named(b, 'x'), cutGroup: 'cut' }, hull],
    [
      ['main', 40, 50],
      ['main', 70, 80],
    ],
  ],
  [
    'what was cut from a wall, to the particles that have bounced off it',
    [{ ...a, cutGroup: 'cut' }, { ...b, cutGroup: 'cut' }, rain],
    [{ ...a, cutGroup: 'cut' }, { ...named(b, 'x'), cutGroup: 'cut' }, rain],
    [
      ['main', 40, 50],
      ['main', 70, 80],
    ],
  ],
  [
    'an emitter, to the piece that was cut from it, where its particles live on',
    [
      { ...a, ...smoking },
      { ...b, ...smoking },
    ],
    [
      { ...named(a, 'x'), ...smoking },
      { ...b, ...smoking },
    ],
    [
      ['main', 10, 20],
      ['main', 40, 50],
    ],
  ],
  ['nothing for markers', [a, b], [{ ...a, markers: [] }, b], []],
  ['the order of layers', [a, b], [b, a], ['main']],
  ['the order along with an edit', [a, b, c], [b, a, named(c, 'x')], ['main']],
  ['solo, which hides the others', [a, b], [{ ...a, solo: true }, b], ['main']],
  ['a layer that was taken away', [a, b], [b], [['main', 10, 20]]],
])('follows %s', (_, before, after, commands) => {
  expect(invalidated(project(comp('main', before)), project(comp('main', after)))).toEqual(commands)
})

it('finds what depends on a layer, outside its span too, through every kind of link', () => {
  const link = { id: 'm', type: 'parent', layerId: 'a', path: 'transform.position' }
  const rotation = (modifier: object) => ({ ...b.transform.rotation, modifiers: [modifier] }) as never
  const effect = { id: 'fx', effectId: 'map', enabled: true, params: { source: { id: 'p', value: 'a' } } }
  const followers: Partial<Layer>[] = [
    { parentId: 'a' },
    { matteLayerId: 'a' },
    { transform: { ...b.transform, rotation: rotation(link) } },
    { transform: { ...b.transform, rotation: rotation({ id: 'f', type: 'formula', expression: 'value' }) } },
    { effects: [effect as never] },
    { effects: [{ ...effect, params: { source: { value: '', keyframes: [{ time: 1, value: 'a' }] } } } as never] },
  ]
  for (const members of followers) {
    const before = [a, { ...b, ...members }, { ...c, parentId: 'b' }]
    const after = [named(a, 'x'), ...before.slice(1)]
    const spans = [
      ['main', 10, 20],
      ['main', 40, 50],
      ['main', 70, 80],
    ]
    expect(invalidated(project(comp('main', before)), project(comp('main', after)))).toEqual(spans)
  }
  // The matte that was let go may vanish, or come back.
  const cut = { ...b, matteLayerId: 'a' }
  expect(invalidated(project(comp('main', [a, cut])), project(comp('main', [a, b])))).toHaveLength(2)
  const echo = { ...c, effects: [{ id: 'fx', effectId: 'echo', enabled: true, params: {} }] }
  expect(invalidated(project(comp('main', [a, echo])), project(comp('main', [named(a, 'x'), echo])))).toEqual(['main'])
})

it('carries changes into the compositions around', () => {
  const shows = (id: string, compId: string) => {
    const nest = createLayer('precomp', template, { compId })
    return { ...nest, id, inPoint: 2, outPoint: 3 }
  }
  const middle = comp('middle', [shows('n', 'inner'), { ...c, parentId: 'n' }])
  const outer = comp('outer', [shows('o', 'middle'), a])
  const inner = comp('inner', [a, b])
  const edited = comp('inner', [a, named(b, 'x')])
  expect(invalidated(project(outer, middle, inner), project(outer, middle, edited))).toEqual([
    ['inner', 40, 50],
    ['middle', 20, 30],
    ['middle', 70, 80],
    ['outer', 20, 30],
  ])
  expect(invalidated(project(outer, middle, inner), project(outer, middle))).toContainEqual('inner')
})

it('starts over when media or colours change, and not for names and new assets', () => {
  const asset = { id: 'film', name: 'Film', type: 'video' as const }
  const before = { ...project(comp('main', [a])), assets: [asset] }
  const changed = (members: Partial<Project>) => invalidated(before, { ...before, ...members })
  expect(changed({ assets: [{ ...asset, objectUrl: 'blob:found-again' }] })).toEqual(['everything'])
  expect(changed({ assets: [{ ...asset, id: 'other' }] })).toEqual(['everything'])
  expect(changed({ colorManagement: {} as never })).toEqual(['everything'])
  expect(
    changed({
      assets: [
        { ...asset, name: 'Renamed' },
        { ...asset, id: 'other' },
      ],
    }),
  ).toEqual([])
})

it('tells what no picture shows from all other edits', () => {
  const before = project(comp('main', [a, b]))
  const withComp = (changed: Composition) => ({ ...before, compositions: [changed] })
  const markers = [{ id: 'm', time: 1 }]
  const main = before.compositions[0]!
  const unseen = [{ ...withComp({ ...main, markers, layers: [{ ...a, markers }, b] }) }, { ...before, uiState: {} }]
  expect(unseen.map((after) => keepsPictures(before, after))).toEqual([true, true])
  const layers = [named(a, 'x'), b]
  const seen = [withComp({ ...main, markers, layers }), withComp({ ...main, fps: 5 }), { ...before, assets: [] }]
  expect(seen.map((after) => keepsPictures(before, after))).toEqual([false, false, false])
})
