import type { EffectPassTable } from './pass-conventions.ts'

export const PROCEDURAL_PATTERN_PASSES: EffectPassTable = {
  wrap: [],
  'voronoi-mosaic': [],
  'hex-grid': [],
  'wave-texture': [],
  'average-color': [],
  scribble: [],
}
