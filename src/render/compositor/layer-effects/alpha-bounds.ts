import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { readPixels } from '../../gpu/read-pixels.ts'
import type { EngineContext } from '../engine/engine-context.ts'

/** On each axis; every tile is one texel of what is read back. */
const MAX_TILES = 128
/** A byte holds every place within a tile, and one more. */
const MAX_TILE_SIZE = 254

// uTex0 a picture; 20, 21 where the tiles begin, 22, 23 where they end, 24 their size. Writes the first column and row
// with a visible texel, the last such column, and the last such row plus one: 0 in an empty tile.
const ALPHA_BOUNDS_FRAG = `${PASS_HEAD_GLSL}
void main() {
  int tile = int(U_PARAMS1.x);
  ivec2 start = ivec2(U_PARAMS0.xy) + ivec2(gl_FragCoord.xy) * tile;
  ivec2 first = max(start, ivec2(0));
  ivec2 end = min(min(start + tile, ivec2(U_PARAMS0.zw)), textureSize(uTex0, 0));
  ivec2 low = ivec2(tile);
  ivec2 high = ivec2(-1);
  for (int y = first.y; y < end.y; y++) {
    for (int x = first.x; x < end.x; x++) {
      if (texelFetch(uTex0, ivec2(x, y), 0).a <= 0.0) continue;
      low = min(low, ivec2(x, y) - start);
      high = max(high, ivec2(x, y) - start);
    }
  }
  outColor = high.x < 0 ? vec4(0.0) : vec4(vec2(low), float(high.x), float(high.y + 1)) / 255.0;
}
`

/**
 * The smallest rectangle round what a picture shows within the given one. That one itself when it is empty, less than
 * a pixel, or too large to tell. Waits for the GPU.
 */
export function* tightenAlphaRect(engine: EngineContext, picture: RenderTarget, rect: Rect): Steps<Rect> {
  if (!(rect.w >= 1 && rect.h >= 1)) return rect
  const [left, top] = [Math.floor(rect.x), Math.floor(rect.y)]
  const [right, bottom] = [Math.ceil(rect.x + rect.w), Math.ceil(rect.y + rect.h)]
  const tile = Math.max(1, Math.ceil((right - left) / MAX_TILES), Math.ceil((bottom - top) / MAX_TILES))
  if (!(tile <= MAX_TILE_SIZE)) return rect
  const [columns, rows] = [Math.ceil((right - left) / tile), Math.ceil((bottom - top) / tile)]
  yield
  const tiles = engine.targets.acquire(MAX_TILES, MAX_TILES, 'rgba8')
  try {
    const region = { x: 0, y: 0, w: columns, h: rows }
    const uniforms = packSlots({ 20: [left, top, right, bottom, tile] })
    engine.pass(tiles, 'alpha-bounds', ALPHA_BOUNDS_FRAG, uniforms, [picture.texture], { region })
    const extents = readPixels(engine.gl, tiles, region)
    return visibleRect(extents, columns, { left, top, tile }) ?? rect
  } finally {
    engine.targets.release(tiles)
  }
}

function visibleRect(
  extents: Uint8Array,
  columns: number,
  { left, top, tile }: { left: number; top: number; tile: number },
): Rect | null {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity]
  for (let i = 0; i < extents.length; i += 4) {
    if (extents[i + 3] === 0) continue
    const x = left + ((i / 4) % columns) * tile
    const y = top + Math.floor(i / 4 / columns) * tile
    minX = Math.min(minX, x + extents[i]!)
    minY = Math.min(minY, y + extents[i + 1]!)
    maxX = Math.max(maxX, x + extents[i + 2]! + 1)
    maxY = Math.max(maxY, y + extents[i + 3]!)
  }
  return maxX > minX ? { x: minX, y: minY, w: maxX - minX, h: maxY - minY } : null
}
