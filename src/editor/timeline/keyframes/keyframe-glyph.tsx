import type { EasingPreset } from '../../state/properties/easing-presets.ts'
import { GLYPH_BOX, GLYPH_OUTLINE, KEYFRAME_SHAPES } from './keyframe-shapes.ts'

/** The shape of a keyframe in the current text colour. Who shows it gives it a size and says what it means. */
export function KeyframeGlyph({ preset, className }: { preset: EasingPreset; className?: string }) {
  return (
    <svg viewBox={`0 0 ${GLYPH_BOX} ${GLYPH_BOX}`} className={className} aria-hidden>
      <path
        d={KEYFRAME_SHAPES[preset]}
        fill="currentColor"
        stroke="currentColor"
        strokeWidth={GLYPH_OUTLINE}
        strokeLinejoin="round"
      />
    </svg>
  )
}
