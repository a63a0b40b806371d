import { expect, it } from 'vitest'
import { staticProperty } from '../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { ParentModifier } from '../../document/records/property-types.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { box, nested, renderStrip, scene } from '../../render/testing/scene-bench.ts'
import { invalidateCacheForChange } from './cache-invalidation.ts'

// Random edits of linked, nested and cut-out layers: every frame that looks different afterwards must have been dropped.

const SIZE = 12
/**
 * At 4 frames a second these are 2 seconds, which the duration in `make` has to match.
 */
const FRAMES = 8
const FPS = 4
const size = { width: SIZE, height: SIZE }

/** Answers numbers below the given one, the same for the same seed. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    // `Math.imul` keeps the product within 32 bits and `>>> 0` makes the sum unsigned, so the
    // quotient below stays under 1 and the answer under `sides`.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * sides)
  }
}
type Dice = ReturnType<typeof dice>

const seconds = (frame: number) => frame / FPS

function randomLayer(roll: Dice, id: string): Layer {
  const from = roll(FRAMES - 1)
  const color = { r: roll(2), g: roll(2), b: 1, a: 1 }
  const at = { x: roll(SIZE - 4), y: roll(SIZE - 4) }
  // The layer lasts at least one frame and ends no later than frame 8: from 6, the roll is 0 or 1
  // and the end is 7 or 8.
  const span = { inPoint: seconds(from), outPoint: seconds(from + 1 + roll(FRAMES - from)) }
  return { ...box(size, { at, size: { x: 4 + roll(5), y: 4 + roll(5) }, color }), id, name: id, ...span }
}

function linkTo(layerId: string): ParentModifier {
  const one = staticProperty(1)
  const none = staticProperty(0)
  const factors = { multiplier: one, multiplierY: one, shift: none, shiftY: none }
  return { id: 'link', type: 'parent', source: { layerId, path: 'transform.rotation' }, ...factors }
}

const echo = (roll: Dice) => ({
  id: 'echo',
  effectId: 'ghosts',
  enabled: true,
  params: { echoTime: staticProperty(-500), numEchoes: staticProperty(1 + roll(2)) },
})

/** What a user may do to one layer of a composition. Parents and sources stand below, so that there are no circles. */
const edits: ((layers: readonly Layer[], index: number, roll: Dice) => Partial<Layer>)[] = [
  ({ [0]: _top }, _index, roll) => ({ inPoint: seconds(roll(3)), outPoint: seconds(3 + roll(FRAMES - 2)) }),
  (layers, index) => ({ visible: !layers[index]!.visible }),
  (layers, index) => ({ solo: !layers[index]!.solo }),
  (layers, index, roll) => ({ parentId: layers[index + 1 + roll(3)]?.id ?? null }),
  (layers, index, roll) => ({ matteLayerId: layers[index + 1 + roll(2)]?.id ?? null }),
  (layers, index, roll) => ({ transform: { ...layers[index]!.transform, rotation: staticProperty(roll(4) * 30) } }),
  (layers, index, roll) => {
    // Undefined when the roll points past the lowest layer; the rotation then gets no link.
    const source = layers[index + 1 + roll(2)]
    const rotation = { value: 0, keyframes: [], modifiers: source ? [linkTo(source.id)] : [] }
    return { transform: { ...layers[index]!.transform, rotation } }
  },
  (layers, index, roll) => ({ adjustment: !layers[index]!.adjustment, effects: roll(2) ? [echo(roll) as never] : [] }),
]

function editLayers(layers: readonly Layer[], roll: Dice, id: string): Layer[] {
  const index = roll(layers.length)
  // There are 8 edits, so rolls of 0 to 7 change one layer, 8 adds a layer on top, 9 removes one
  // and 10 swaps one with the top layer.
  const kind = roll(edits.length + 3)
  if (kind === edits.length) return [randomLayer(roll, id), ...layers]
  // Layers that name the removed one keep its id, so references that lead nowhere are tried too.
  // With three layers or fewer, the roll falls through to the swap.
  if (kind === edits.length + 1 && layers.length > 3) return layers.filter((_unused, other) => other !== index)
  if (kind >= edits.length) return layers.with(index, layers[0]!).with(0, layers[index]!)
  return layers.with(index, { ...layers[index]!, ...edits[kind]!(layers, index, roll) })
}

async function pictures({ compositions }: Project): Promise<Map<string, string>> {
  const frames = compositions.flatMap((comp) =>
    Array.from({ length: FRAMES }, (_unused, frame) => ({ comp, frame, time: seconds(frame), compositions })),
  )
  const { data } = await renderStrip(frames, size)
  // The strip holds the frames one after another in equal parts. Each part becomes a string, so
  // that two pictures can be compared with `===`.
  const length = data.length / frames.length
  return new Map(
    frames.map(({ comp, frame }, index) => [
      `${comp.id}:${frame}`,
      data.slice(index * length, (index + 1) * length).join(),
    ]),
  )
}

it.each([7, 21, 45, 46])('no frame survives an edit that changes it (%i)', async (seed) => {
  installEffectCatalogue()
  // All random choices come from this one sequence, so a seed that fails does so again at the same
  // step. An added or removed roll changes everything after it.
  const roll = dice(seed)
  const make = (id: string, layers: Layer[]): Composition => ({
    ...scene(SIZE, SIZE, layers),
    id,
    fps: FPS,
    duration: 2,
  })
  const some = (id: string) => Array.from({ length: 4 }, (_unused, index) => randomLayer(roll, `${id}${index}`))
  const inner = make('inner', some('i'))
  // Ends after 1 of the 2 seconds, so at first the inner composition cannot show in the later
  // frames of the outer one.
  const middle = { ...nested(size, inner), id: 'nest', outPoint: 1 }
  let project = {
    id: 'p',
    compositions: [make('outer', [...some('o'), middle]), inner],
    assets: [],
  } as never as Project
  let before = await pictures(project)
  for (let step = 0; step < 25; step++) {
    const place = roll(2)
    const comp = project.compositions[place]!
    const edited = { ...comp, layers: editLayers(comp.layers, roll, `new${step}`) }
    const next = { ...project, compositions: project.compositions.with(place, edited) }
    // Starts as if every frame were cached, and loses those that the invalidation names.
    const kept = new Set(before.keys())
    const drop = (compId: string, from: number, to: number) => {
      // Walks the frames that exist rather than `from` to `to`, so infinite bounds work as well.
      for (let frame = 0; frame < FRAMES; frame++) if (from <= frame && frame <= to) kept.delete(`${compId}:${frame}`)
    }
    const cache = {
      purge: () => kept.clear(),
      invalidateComp: (compId: string) => drop(compId, 0, FRAMES),
      invalidateFrames: drop,
    }
    invalidateCacheForChange(cache, project, next)
    const after = await pictures(next)
    // Both maps have the same keys, since edits change layers but neither the ids of the
    // compositions nor their number of frames.
    const stale = [...kept].filter((frame) => after.get(frame) !== before.get(frame))
    expect(stale, `step ${step}`).toEqual([])
    // The pictures just drawn serve as the state before the next edit, so each step draws the
    // project only once.
    project = next
    before = after
  }
})
