import { bench } from 'vitest'
import type { Composition } from '../../document/records/document-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { RenderEngine } from '../compositor/engine/render-engine.ts'
import { createGpuContext } from '../gpu/gpu-context.ts'
import { flushGpuWork } from '../gpu/gpu-work.ts'
import { defaultValues, effectDefinition } from '../testing/effect-bench.ts'
import { effect } from '../testing/layer-effects.ts'
import { box, scene } from '../testing/scene-bench.ts'
import { installEffectCatalogue } from './catalogue/builtin-effects.ts'

// What effects cost on a layer that fills the frame, in plain passes of that size: Invert is one.

const SIZE = { width: 1280, height: 720 }
const ROUNDS = 3
/** So many plain passes are measured together. */
const YARDSTICK = 10

type Row = [effectId: string, params?: Record<string, PropertyValue>]

const ROWS: readonly Row[] = [
  ['gaussian-blur'],
  ['gaussian-blur', { radius: 4 }],
  ['gaussian-blur', { radius: 120 }],
  ['gaussian-blur', { radius: 1000, repeatEdge: 1 }],
  ['fast-box-blur'],
  ['directional-blur'],
  ['directional-blur', { direction: 30 }],
  ['cc-cross-blur'],
  ['high-pass-filter'],
  ['sharpen'],
  ['unsharp-mask'],
  ['detail-sharpen'],
  ['drop-shadow'],
  ['inner-shadow'],
  ['glow'],
  ['pixelize'],
  ['lens-blur'],
  ['radial-blur'],
  ['zoom-blur'],
  ['fractal-noise'],
  ['turbulent-displace'],
  ['turing-pattern'],
]

installEffectCatalogue()
const gl = createGpuContext(new OffscreenCanvas(SIZE.width, SIZE.height))!
const engine = new RenderEngine(gl)

function sceneWith(rows: readonly Row[]): Composition {
  const effects = rows.map(([id, params], index) => ({
    ...effect(id, { ...defaultValues(effectDefinition(id)), ...params }),
    id: `effect-${index}`,
  }))
  const color = { r: 0.9, g: 0.6, b: 0.3, a: 1 }
  return scene(SIZE.width, SIZE.height, [box(SIZE, { size: { x: SIZE.width, y: SIZE.height }, color, effects })])
}

/** A new composition each time, so that no picture is kept from the frame before. */
async function frameMs(rows: readonly Row[]): Promise<number> {
  const start = performance.now()
  await engine.render({ comp: sceneWith(rows), assets: [], time: 0, target: { fbo: null, ...SIZE } })
  flushGpuWork(gl)
  return performance.now() - start
}

/** The fastest of some frames, which other work on the machine has disturbed least. The first one compiles. */
async function fastestMs(rows: readonly Row[]): Promise<number> {
  await frameMs(rows)
  let fastest = Infinity
  for (let round = 0; round < ROUNDS; round++) fastest = Math.min(fastest, await frameMs(rows))
  return fastest
}

const inverted = (count: number) => Array.from({ length: count }, (): Row => ['invert'])

const lines = ['Effects in plain passes']
for (const row of ROWS) {
  const [bare, plain] = [await fastestMs([]), await fastestMs(inverted(YARDSTICK))]
  const passes = ((await fastestMs([row])) - bare) / ((plain - bare) / YARDSTICK)
  lines.push(`${passes.toFixed(1).padStart(7)}  ${row[0]} ${row[1] ? JSON.stringify(row[1]) : ''}`)
}
console.log(lines.join('\n'))

async function drawPlainPass(): Promise<void> {
  await frameMs(inverted(1))
}

bench('a plain pass', drawPlainPass, { iterations: 5, time: 0 })
