import { beforeAll, expect, it } from 'vitest'
import type { Asset } from '../../document/records/document-types.ts'
import { filmAsset, installFakeFilms } from '../../render/testing/film-bench.ts'
import { createFrameTrials } from '../../render/testing/frame-trials.ts'
import { differentPixels, type Picture } from '../../render/testing/pass-bench.ts'
import { paintedImage } from '../../render/testing/scene-bench.ts'
import { TELLING_EFFECTS } from '../../render/testing/telling-settings.ts'
import { editorStore } from './editor-store.ts'
import { createRandom } from './testing/random.ts'
import { documentSeeds } from './testing/random-document.ts'
import { buildBorderScene, buildRandomScene, SCENE_SIZE } from './testing/random-scenes.ts'
import { describeScene, type Scene, smallestScene } from './testing/smallest-scene.ts'
import { activeComp } from './testing/test-store.ts'

const SIZE = { width: 160, height: 90 }
const TIME = 1.02

function paint(context: OffscreenCanvasRenderingContext2D, turn: number) {
  const gradient = context.createLinearGradient(0, 0, SIZE.width, SIZE.height)
  for (const stop of [0, 0.3, 0.6, 1]) gradient.addColorStop(stop, `hsl(${turn + 300 * stop} 70% ${30 + 40 * stop}%)`)
  context.fillStyle = gradient
  context.fillRect(0, 0, SIZE.width, SIZE.height)
  context.fillStyle = '#fff'
  context.fillRect(20, 15, 50, 40)
  context.clearRect(100, 50, 30, 25)
}

const assets: Asset[] = [filmAsset('film', { ...SIZE, duration: 10 })]
const draw = createFrameTrials()

beforeAll(async () => {
  installFakeFilms((frame) => {
    const canvas = new OffscreenCanvas(SIZE.width, SIZE.height)
    paint(canvas.getContext('2d')!, 10 * frame)
    return canvas
  })
  assets.push(await paintedImage('photo', SIZE, (context) => paint(context, 120)))
})

/** The means of 16 × 9 parts. */
function partsOf({ width, height, data }: Picture): Picture {
  const parts = { width: 16, height: 9, data: new Float32Array(16 * 9 * 4) }
  const share = (16 * 9) / (width * height)
  data.forEach((value, i) => {
    const [x, y] = [(i >> 2) % width, Math.floor((i >> 2) / width)]
    const part = Math.floor((9 * y) / height) * 16 + Math.floor((16 * x) / width)
    parts.data[4 * part + (i & 3)]! += value * share
  })
  return parts
}

/** Of what these effects make of single pixels, smaller pictures can't show the mean. */
const STEPPED_EFFECTS = new Set([
  ...['card-shuffle', 'cc-image-wipe', 'color-ramp', 'displacement-map', 'distance-to-edge', 'dither', 'edge-detect'],
  ...['halftone', 'particle-emitter', 'threshold'],
])

const isStepped = (scene: Scene) =>
  scene.some(({ layers }) =>
    layers.some(({ effects }) => effects.some((effect) => STEPPED_EFFECTS.has(effect.effectId))),
  )

const frameOf = (scene: Scene) => ({ comp: scene[0], compositions: scene, assets, time: TIME })

async function inAnotherSize(scene: Scene, scale: number): Promise<number> {
  if (isStepped(scene)) return 0
  const scaled = await draw({ ...frameOf(scene), width: SCENE_SIZE.width * scale })
  return differentPixels(partsOf(await draw(frameOf(scene))), partsOf(scaled), 40)
}

const COMPARISONS: Readonly<Record<string, (scene: Scene) => Promise<number>>> = {
  'without shortcuts': async (scene) =>
    differentPixels(await draw(frameOf(scene)), await draw(frameOf(scene), 'withoutShortcuts'), 6),
  // What the frames before it have kept must still be right.
  'after other frames': async (scene) => {
    for (const frames of [3, 2, 1]) await draw({ ...frameOf(scene), time: TIME - frames / 25 })
    return differentPixels(await draw(frameOf(scene)), await draw(frameOf(scene), 'withoutShortcuts'), 6)
  },
  // A layer comes back, and then all that was kept without it is wrong.
  'after an edit': async (scene) => {
    const [comp, ...others] = scene
    const less = comp.layers.filter((_, index) => index !== comp.layers.length >> 1)
    for (const layers of [less, less, less]) await draw(frameOf([{ ...comp, layers }, ...others]))
    return differentPixels(await draw(frameOf(scene)), await draw(frameOf(scene), 'withoutShortcuts'), 6)
  },
  // Single pixels may fall on the other side of a hard step.
  'in the middle of a larger picture': async (scene) =>
    Math.max(0, differentPixels(await draw(frameOf(scene)), await draw(frameOf(scene), 'withRoom'), 12) - 20),
  'at half the resolution': (scene) => inAnotherSize(scene, 1 / 2),
  'at twice the resolution': (scene) => inAnotherSize(scene, 2),
}

/** What is left of the scene where it looks different, for each comparison. */
async function findDifferences(names: readonly string[]): Promise<string[]> {
  const comp = activeComp()
  const others = editorStore.getState().project.compositions.filter((other) => other !== comp)
  const scene: Scene = [comp, ...others]
  const found: string[] = []
  for (const name of names) {
    const compare = COMPARISONS[name]!
    if ((await compare(scene)) === 0) continue
    const smallest = await smallestScene(scene, async (simpler) => (await compare(simpler)) > 0)
    found.push(`${name}, ${await compare(smallest)} pixels differ: ${describeScene(smallest)}`)
  }
  return found
}

it.each(documentSeeds(12))(
  'scene %i looks the same',
  async (seed) => {
    buildRandomScene(createRandom(seed), assets)
    expect(await findDifferences(Object.keys(COMPARISONS))).toEqual([])
  },
  600_000,
)

/** The motion that temporal blur finds isn't exact, and where errors are passed on, the least of them changes much. */
const EXACT_EFFECTS = TELLING_EFFECTS.filter(({ id }) => id !== 'temporal-blur' && id !== 'dither')

it.each(EXACT_EFFECTS.map((definition, index) => [definition.id, definition, index] as const))(
  'the border of the frame changes nothing of %s, whatever its values',
  async (_id, definition, index) => {
    for (const seed of documentSeeds(1)) {
      buildBorderScene(createRandom(1000 * seed + index), assets, definition)
      expect(await findDifferences(['in the middle of a larger picture'])).toEqual([])
    }
  },
  600_000,
)
