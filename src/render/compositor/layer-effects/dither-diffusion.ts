/*
 * Draws the dither effect. Types that don't pass errors on go through the ordinary effect passes.
 * For the others, one pass samples the layer into a small grid of cells, the bytes are read back,
 * errors are spread over them on the thread in steps, and the result is uploaded into the same
 * target. A last pass mixes the cells over the layer. The order is fixed, as the stages share
 * `bytes` and `cells`, and the grid must stay the same from the first pass to the last.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import { boundsOfRect, mapBounds, rectOfBounds, sizeOfBounds } from '../../../document/geometry/bounds.ts'
import { numberParam } from '../../../document/records/number-param.ts'
import { FIRST_DIFFUSION_DITHER_TYPE, passesErrorsOn } from '../../effects/shaders/screening-shaders.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL, TO_LOCAL_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { intersectPixels, touchedPixels } from '../../gpu/pixel-rect.ts'
import { readPixels } from '../../gpu/read-pixels.ts'
import { bufferMatrix, inverseForPass } from '../engine/buffer-space.ts'
import { type EngineContext, withTargets } from '../engine/engine-context.ts'
import { effectPlace } from './content-rect.ts'
import type { EffectJob } from './effect-job.ts'
import { runEffectPasses } from './effect-passes.ts'
import { diffuseDitherGrid } from './error-diffusion.ts'
import { steppedUp } from './pad-geometry.ts'

/** On each axis; with more, cells grow. */
const MAX_CELLS = 4096

// uTex0 the layer, straight; 0 to 5 from layer to buffer pixels, 20, 21 where the first cell begins, 22 its size.
const DITHER_GRID_FRAG = `${PASS_HEAD_GLSL}${SAMPLE_STRAIGHT_GLSL}${TO_LOCAL_GLSL}
vec4 colourAt(vec2 cell) {
  vec2 at = toLocal(U_PARAMS0.xy + cell * U_PARAMS0.z);
  bool isInside = all(greaterThanEqual(at, vec2(0.0))) && all(lessThanEqual(at, vec2(textureSize(uTex0, 0))));
  return isInside ? sampleStraight(uTex0, at) : vec4(0.0);
}
void main() {
  outColor = colourAt(gl_FragCoord.xy);
  if (outColor.a > 0.004) return;
  // A cell at the layer's edge may have no colour in its middle, and takes the mean of what it shows.
  float side = min(ceil(0.5 * U_PARAMS0.z * length(U_M0.xy)), 32.0);
  vec4 sum = vec4(0.0);
  for (float y = 0.5; y < side; y++) {
    for (float x = 0.5; x < side; x++) sum += premultiplied(colourAt(floor(gl_FragCoord.xy) + vec2(x, y) / side));
  }
  outColor = sum.a > 1e-5 ? vec4(straight(sum).rgb, 1.0) : vec4(0.0);
}
`

// uTex0 the layer, uTex1 the dithered cells; 0 to 5 from buffer to layer pixels, 8, 9 how many cells, 20 the amount,
// 21, 22 where the first cell begins, 23 its size. The layer keeps its alpha.
const DITHER_APPLY_FRAG = `${PASS_HEAD_GLSL}${TO_LOCAL_GLSL}
void main() {
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec2 cell = floor((toLocal(gl_FragCoord.xy) - U_PARAMS0.yz) / U_PARAMS0.w);
  vec4 dithered = texelFetch(uTex1, ivec2(clamp(cell, vec2(0.0), U_SIZE.xy - 1.0)), 0);
  outColor = vec4(mix(c.rgb, dithered.rgb, dithered.a > 0.0 ? U_PARAMS0.x : 0.0), c.a);
}
`

/** Cells in the layer's own space, so that the pattern moves with it. */
interface CellGrid {
  /**
   * The first cell's corner in layer pixels, a multiple of `cell` on both axes.
   */
  x: number
  y: number
  /**
   * Side of a cell in layer pixels, at least 1.
   */
  cell: number
  columns: number
  rows: number
}

/** The types that pass errors on can't be drawn pixel by pixel: the thread works on a small copy of the layer. */
export function drawDither(engine: EngineContext, effectJob: EffectJob): Steps<RenderTarget | null> {
  const { effect, input, job } = effectJob
  const { params } = effect
  if (!passesErrorsOn(params)) return runEffectPasses(engine, effectJob)
  return withTargets(engine, function* (own) {
    const amount = Math.min(1, numberParam(params, 'amount', 100) / 100)
    const toBuffer = bufferMatrix(engine.scope, job.state.matrix)
    const toLayer = inverseForPass(toBuffer)
    const area = ditheredPixels(engine, effectJob)
    // A matrix of zeros would send the whole buffer to one point of the layer, and no grid could
    // be laid over that. Leaving here comes before any target is acquired.
    if (amount <= 0 || !area || toLayer.every((value) => value === 0)) return null
    // The area's box in layer pixels, which for a turned layer is larger than the area itself.
    const grid = gridOver(mapBounds(toLayer, boundsOfRect(area)), numberParam(params, 'pixelSize', 1))
    const { x, y, cell, columns, rows } = grid
    const cells = own.acquire(steppedUp(columns), steppedUp(rows), 'rgba8')
    // The target's size comes from `steppedUp` and needn't equal the grid's. Drawing, reading,
    // writing and the shader's clamp therefore go by `columns` and `rows`.
    const region = { x: 0, y: 0, w: columns, h: rows }
    const gridSlots = packSlots({ 0: [...toBuffer], 20: [x, y, cell] })
    engine.pass(cells, 'dither-grid', DITHER_GRID_FRAG, gridSlots, [input.texture], { region })
    const bytes = readPixels(engine.gl, cells, { x: 0, y: 0, w: grid.columns, h: grid.rows })
    // Changes `bytes` in place, which is why they can be written back below. `firstRow` counts
    // rows from the layer's origin, not from the drawn area: y −24 with cells of 8 gives −3.
    // Rounding removes the division's floating-point error, since `y` is a multiple of `cell`.
    yield* diffuseDitherGrid(
      { bytes, width: columns, height: rows, firstRow: Math.round(y / cell) },
      {
        type: numberParam(params, 'type', FIRST_DIFFUSION_DITHER_TYPE),
        levels: numberParam(params, 'levels', 4),
        isMonochrome: numberParam(params, 'monochrome', 0) > 0.5,
      },
    )
    writeCells(engine.gl, cells, grid, bytes)
    const output = own.next()
    const applySlots = packSlots({ 0: [...toLayer], 8: [columns, rows], 20: [amount, x, y, cell] })
    const inputs = [input.drawnTexture, cells.drawnTexture]
    // Covers all that was drawn, though on an adjustment layer the grid may span only the frame.
    // Pixels outside the grid are clamped to its nearest cell.
    engine.pass(output, 'dither-apply', DITHER_APPLY_FRAG, applySlots, inputs, { region: input.drawn })
    return output
  })
}

/** What other effects of an adjustment layer need round the frame would change the pattern in it. */
function ditheredPixels(engine: EngineContext, { input, job }: EffectJob): Rect | null {
  const { matrix, content, isAdjustment } = effectPlace(engine, job)
  if (!isAdjustment) return input.drawn
  const frame = rectOfBounds(mapBounds(matrix, content))
  // Null, if nothing drawn lies in the frame, makes `drawDither` return null as well.
  return intersectPixels(input.drawn, touchedPixels(frame, engine.scope.width, engine.scope.height))
}

function gridOver(bounds: ReturnType<typeof mapBounds>, pixelSize: number): CellGrid {
  const size = sizeOfBounds(bounds)
  // Cells grow when the longer side would need too many: 10000 pixels at size 1 give cells of
  // about 2.44. The two cells held back make room for the partly covered ones at both ends.
  const cell = Math.max(1, pixelSize, Math.max(size.x, size.y) / (MAX_CELLS - 2))
  // Snapped to multiples of the cell size, so cells keep their place in the layer when the drawn
  // area changes. With cells of 8, −21 starts at −24, and an end at 21 then takes ceil(45 / 8) = 6
  // cells.
  const [x, y] = [Math.floor(bounds.minX / cell) * cell, Math.floor(bounds.minY / cell) * cell]
  const count = (from: number, to: number) => Math.min(MAX_CELLS, Math.max(1, Math.ceil((to - from) / cell)))
  return { x, y, cell, columns: count(x, bounds.maxX), rows: count(y, bounds.maxY) }
}

function writeCells(
  gl: WebGL2RenderingContext,
  cells: RenderTarget,
  { columns, rows }: CellGrid,
  bytes: Uint8Array,
): void {
  // Rows go back in the order they were read, into the same corner of the target. The texture
  // stays bound to the active unit.
  gl.bindTexture(gl.TEXTURE_2D, cells.drawnTexture)
  gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, columns, rows, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
}
