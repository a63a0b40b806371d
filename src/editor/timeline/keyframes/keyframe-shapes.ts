import type { EasingPreset } from '../../state/properties/easing-presets.ts'

/** Side of the box that the shapes are drawn in. */
export const GLYPH_BOX = 12
/** Drawn around the shapes, with round joins: it rounds their corners. */
export const GLYPH_OUTLINE = 1.5

/** What stands for a keyframe, by its easing. */
export const KEYFRAME_SHAPES: Readonly<Record<EasingPreset, string>> = {
  linear: 'M6 1.8 10.2 6 6 10.2 1.8 6Z',
  'ease-in': 'M3.15 2 10.1 6 3.15 10Z',
  'easy-ease': 'M2.95 2.25H9.05L7.1 6 9.05 9.75H2.95L4.9 6Z',
  'ease-out': 'M8.85 2 1.9 6 8.85 10Z',
  hold: 'M2.55 2.55H9.45V9.45H2.55Z',
}
