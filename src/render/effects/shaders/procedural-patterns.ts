import { AVERAGE_COLOR_PASSES } from './average-color-shaders.ts'
import { HEX_GRID_PASS, SCRIBBLE_PASS, WAVE_TEXTURE_PASS } from './line-and-wave-patterns.ts'
import { MOSAIC_PASS } from './mosaic-shader.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { WRAP_PASS } from './wrap-shader.ts'

export const PROCEDURAL_PATTERN_PASSES: EffectPassTable = {
  wrap: [WRAP_PASS],
  'voronoi-mosaic': [MOSAIC_PASS],
  'hex-grid': [HEX_GRID_PASS],
  'wave-texture': [WAVE_TEXTURE_PASS],
  'average-color': AVERAGE_COLOR_PASSES,
  scribble: [SCRIBBLE_PASS],
}
