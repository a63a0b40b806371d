import { displayText } from './canvas-font.ts'
import { effectiveFontSize, measureStyleKey, mergeStyleSegments, trackingPx } from './character-styles.ts'
import { measureGlyphs } from './glyph-metrics.ts'
import { clusterGlyphs } from './text-measuring.ts'
import type { PlacedLine, PlacedText } from './placed-text.ts'
import type { ResolvedTextStyle, StyleSegment } from './text-types.ts'

/** How far raised and lowered characters are moved, in font sizes of the text round them. */
const SCRIPT_SHIFTS = { sub: 0.18, super: -0.38 } as const
const UNDERLINE_OFFSET = 0.38

export function scriptShift({ script, fontSize }: ResolvedTextStyle): number {
  return script ? SCRIPT_SHIFTS[script] * fontSize : 0
}

/** Relative to the line on which the letters stand, which runs through their middle. */
export function underlineExtent(style: ResolvedTextStyle): { top: number; height: number } {
  const size = effectiveFontSize(style)
  return { top: UNDERLINE_OFFSET * size, height: Math.max(1, Math.round(size / 14)) }
}

/** How far letters reach out of the content: to the sides of their lines, above the first and below the last. */
export function measureInkOverhang(geometry: PlacedText): { x: number; y: number } {
  const measured = new Set<string>()
  const overhang = { x: 0, y: 0 }
  for (const [index, line] of geometry.layout.lines.entries()) {
    if (!line.text || geometry.isHidden(index)) continue
    const segments = mergeStyleSegments(geometry.styles.segments(line.text, line.start))
    const middle = geometry.layout.tops[index]! + geometry.layout.heights[index]! / 2
    segments.forEach((segment, position) => {
      const isFirst = position === 0
      const isLast = position === segments.length - 1
      const key = measureStyleKey(segment.style)
      if (!isFirst && !isLast && measured.has(key)) return
      measured.add(key)
      const ink = measureSegment(geometry, geometry.lineAt(index), segment)
      if (isFirst) overhang.x = Math.max(overhang.x, ink.left)
      if (isLast) overhang.x = Math.max(overhang.x, ink.right)
      overhang.y = Math.max(overhang.y, ink.above - middle, middle + ink.below - geometry.contentHeight)
    })
  }
  // Smooth edges take part of a pixel more than the outline that was measured.
  const roomFor = (reach: number) => (reach > 0 ? Math.ceil(reach) + 1 : 0)
  return { x: roomFor(overhang.x), y: roomFor(overhang.y) }
}

function measureSegment({ canvas, boost }: PlacedText, placed: PlacedLine, { text, absStart, style }: StyleSegment) {
  const start = absStart - placed.line.start
  const glyphs = placed.clusters
    ? clusterGlyphs(placed.clusters, start, start + text.length, style)
    : displayText(text, style)
  const ink = measureGlyphs(canvas, style, glyphs, trackingPx(style, boost))
  const shift = scriptShift(style)
  const underline = underlineExtent(style)
  return {
    left: ink.left * style.charWidth,
    right: (ink.right - ink.width) * style.charWidth,
    above: ink.above - shift,
    below: Math.max(ink.below, style.underline ? underline.top + underline.height : 0) + shift,
  }
}
