import { bench, describe } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { createGpuContext } from '../../gpu/gpu-context.ts'
import { flushGpuWork } from '../../gpu/gpu-work.ts'
import { effect } from '../../testing/layer-effects.ts'
import { box, nested, scene } from '../../testing/scene-bench.ts'
import { RenderEngine } from '../engine/render-engine.ts'

const size = { width: 1920, height: 1080 }
const key = <Value>(id: string, time: number, value: Value) => ({ id, time, value, easing: 'linear' as const })

/** A figure that walks: its outline is another one in every frame, as that of keyed footage is. */
function figure(): Composition {
  const limb = (x: number, y: number, w: number, h: number, turn: number): Layer => {
    const layer = box(size, { at: { x, y }, size: { x: w, y: h }, color: { r: 0.8, g: 0.5, b: 0.3, a: 1 } })
    const rotation = { value: 0, keyframes: [key('a', 0, -turn), key('b', 10, 20 * turn)] }
    return { ...layer, transform: { ...layer.transform, rotation } }
  }
  const limbs = [limb(700, 420, 520, 60, 5), limb(840, 600, 70, 420, 6), limb(1010, 600, 70, 420, -6)]
  return { ...scene(1920, 1080, [limb(860, 250, 200, 450, 1), ...limbs]), id: 'figure' }
}

const REST = [
  [0, -100],
  [-200, -90],
  [200, -90],
  [-80, 400],
  [80, 400],
] as const

/** Its second pin is pulled up by the given way. */
function puppet(pull: number): EffectInstance {
  const pins = REST.map(([restX, restY], index) => ({ id: `pin_${index + 1}`, restX, restY }))
  const places = Object.fromEntries(pins.map(({ id, restX, restY }) => [id, { x: restX, y: restY }]))
  return effect('puppet', { ...places, pin_2: { x: -200 - pull, y: -90 - 2 * pull }, meshData: meshData(pins) })
}

const meshData = (pins: unknown[]) => ({ pins }) as unknown as PropertyValue

const child = figure()
const stand = (layer: Layer) => ({ ...layer, transform: { ...layer.transform, rotation: staticProperty(3) } })
const still = { ...child, id: 'still', layers: child.layers.map(stand) }
const gl = createGpuContext(new OffscreenCanvas(size.width, size.height))!
const engine = new RenderEngine(gl)
let frame = 0

const walking = (effects: EffectInstance[] = []) =>
  [scene(1920, 1080, [nested(size, child, { effects })]), child] as const
const standing = (effects: EffectInstance[]) => [scene(1920, 1080, [nested(size, still, { effects })]), still] as const

async function draw(compositions: readonly Composition[], time: number, signal = new AbortController().signal) {
  const target = { fbo: null, ...size, flipY: true }
  await engine.render({ comp: compositions[0]!, compositions, assets: [], time, target, signal })
  flushGpuWork(gl)
}

const nextTime = () => (frame++ % 250) / 25

/** The longest that a frame went on after it was stopped, at moments all over it. */
async function longestStopMs(compositions: readonly Composition[]): Promise<number> {
  let longest = 0
  for (let delay = 0; delay < 200; delay += 7) {
    const stop = new AbortController()
    const frameDone = draw(compositions, nextTime(), stop.signal).catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, delay))
    const start = performance.now()
    stop.abort()
    await frameDone
    longest = Math.max(longest, performance.now() - start)
  }
  return longest
}

const bent = walking([puppet(100)])
await draw(bent, 0)
console.log(`a frame with a puppet is stopped within ${(await longestStopMs(bent)).toFixed(1)} ms`)

const few = { iterations: 10, time: 1000, warmupIterations: 3, warmupTime: 0 }

describe('a puppet at 1080p', () => {
  const plain = walking()
  const layer = standing([puppet(0)])
  const drag = () => {
    const [comp] = layer
    const layers = comp.layers.map((each) => ({ ...each, effects: [puppet(frame++ % 100)] }))
    return draw([{ ...comp, layers }, still], 0)
  }
  bench('on moving footage', () => draw(bent, nextTime()), few)
  bench('the footage without it', () => draw(plain, nextTime()), few)
  bench('while a pin is dragged', drag, few)
})
