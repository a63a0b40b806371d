import { registerBuiltinFonts } from '../fonts/builtin-fonts.ts'
import { measureArabicSegments } from './arabic-segments.ts'
import { isCutJoined, joinedSlice, shapeArabic, type ArabicCluster } from './arabic-shaping.ts'
import { displayText, withCaps } from './canvas-font.ts'
import { caretBoundaryAfter, caretBoundaryBefore } from './carets.ts'
import { arabicMask, hasArabic } from './character-classes.ts'
import { mergeStyleSegments, TextStyles, trackingPx, type AxisDeltaAt } from './character-styles.ts'
import { measureGlyphs } from './glyph-metrics.ts'
import type {
  RangeMeasure,
  ResolvedTextStyle,
  StyleSegment,
  TextBaseStyle,
  TextCanvas,
  TextMeasure,
} from './text-types.ts'
import type { StyleRun } from '../../../document/records/layer-types.ts'

/** Measures pieces of one content on a canvas, whose font it changes. It lives as long as one drawing. */
export function createTextMeasurer(
  canvas: TextCanvas,
  base: TextBaseStyle,
  styleRuns: readonly StyleRun[] | null | undefined,
  trackingBoost = 0,
  axisDeltaAt?: AxisDeltaAt,
): TextMeasure {
  registerBuiltinFonts()
  return createStyledMeasurer(canvas, new TextStyles(base, styleRuns), trackingBoost, axisDeltaAt)
}

export function createStyledMeasurer(
  canvas: TextCanvas,
  styles: TextStyles,
  trackingBoost = 0,
  axisDeltaAt?: AxisDeltaAt,
): TextMeasure {
  /** Of the two styles that met last. */
  let kernings: KerningPairs = { pairs: new Map() }

  function segmentWidth(glyphs: string, style: ResolvedTextStyle, isCluster: boolean): number {
    if (isCluster || (trackingBoost !== 0 && hasArabic(glyphs))) {
      const segments = measureArabicSegments(canvas, glyphs, style, trackingBoost, isCluster)
      return segments.reduce((sum, { w }) => sum + w, 0)
    }
    return measureGlyphs(canvas, style, glyphs, trackingPx(style, trackingBoost)).width * style.charWidth
  }

  /** Half of what either font would kern the two characters by. */
  function kerningBetween(before: StyleSegment, after: StyleSegment): number {
    const a = lastCharacter(before.text)
    const b = String.fromCodePoint(after.text.codePointAt(0)!)
    if (!canKern(before.style, after.style) || hasArabic(a + b)) return 0
    // Animated axes hardly change the kerning, and measuring it at each of their values takes long.
    const [first, second] = [styles.at(before.absStart), styles.at(after.absStart)]
    if (kernings.first !== first || kernings.second !== second) kernings = { first, second, pairs: new Map() }
    const known = kernings.pairs.get(a + b)
    if (known !== undefined) return known
    const kern = (style: ResolvedTextStyle) => {
      const width = (text: string) => measureGlyphs(canvas, style, text, trackingPx(style, trackingBoost)).width
      return width(a + b) - width(a) - width(b)
    }
    const { charWidth, fontSize } = before.style
    const mean = ((kern(first) + kern(second)) / 2) * charWidth
    const kerning = Number.isFinite(mean) ? Math.min(fontSize / 2, Math.max(-fontSize / 2, mean)) : 0
    kernings.pairs.set(a + b, kerning)
    return kerning
  }

  return (text, absStart = 0, arabicCluster = false) => {
    if (!text) return 0
    const clusters = hasArabic(text) ? shapeArabic(text) : null
    const segments = mergeStyleSegments(styles.segments(text, absStart, axisDeltaAt))
    return segments.reduce((width, segment, index) => {
      const previous = segments[index - 1]
      const glyphs = segmentGlyphs(segment, segment.absStart - absStart, clusters)
      return (
        width + segmentWidth(glyphs, segment.style, arabicCluster) + (previous ? kerningBetween(previous, segment) : 0)
      )
    }, 0)
  }
}

interface KerningPairs {
  first?: ResolvedTextStyle
  second?: ResolvedTextStyle
  pairs: Map<string, number>
}

function segmentGlyphs(
  { text, style }: StyleSegment,
  start: number,
  clusters: readonly ArabicCluster[] | null,
): string {
  return clusters ? clusterGlyphs(clusters, start, start + text.length, style) : displayText(text, style)
}

/** What draws the clusters that start between the two indexes. */
export function clusterGlyphs(
  clusters: readonly ArabicCluster[],
  start: number,
  end: number,
  style: Pick<ResolvedTextStyle, 'caps'>,
): string {
  let glyphs = ''
  for (const cluster of reachingInto(clusters, start, end)) if (cluster.start >= start) glyphs += cluster.glyph
  return withCaps(glyphs, style)
}

function lastCharacter(text: string): string {
  return text.match(/.$/su)?.[0] ?? ''
}

function canKern(a: ResolvedTextStyle, b: ResolvedTextStyle): boolean {
  return (
    a.fontSize === b.fontSize &&
    a.charWidth === b.charWidth &&
    a.tracking === b.tracking &&
    a.caps === b.caps &&
    a.script === b.script &&
    a.direction === b.direction
  )
}

/**
 * Measures ranges of one line, `measure` being a measurer of the whole content. Arabic is measured letter by letter,
 * so that every caret stands at the edge of one.
 */
export function bidiRunMeasurer(lineText: string, lineStart: number, measure: TextMeasure): RangeMeasure {
  const known = new Map<number, number>()
  const clusters = hasArabic(lineText) ? shapeArabic(lineText) : null
  const stretches = clusters && groupClusters(lineText, clusters)
  const blocks = clusters ? [] : blockStarts(lineText)

  function sliceWidth(a: number, b: number): number {
    return measure(joinedSlice(lineText, a, b), lineStart + a - (isCutJoined(lineText, a) ? 1 : 0))
  }

  /** Long ranges are put together from blocks, so that all places of a line are found with little measuring. */
  function plainWidth(a: number, b: number): number {
    if (b <= a) return 0
    const first = blocks.findIndex((start) => start > a)
    if (b - a <= 2 * BLOCK || first < 0 || blocks[first]! >= b) return sliceWidth(a, b)
    let width = 0
    let from = a
    for (let index = first; index < blocks.length && blocks[index]! < b; index++) {
      const to = blocks[index]!
      width += rangeWidth(from, to) + kerningAt(to)
      from = to
    }
    return width + rangeWidth(from, b)
  }

  /** What the widths on both sides of a cut lack. */
  function kerningAt(cut: number): number {
    const before = caretBoundaryBefore(lineText, cut - 1)
    const after = caretBoundaryAfter(lineText, cut + 1)
    return rangeWidth(before, after) - rangeWidth(before, cut) - rangeWidth(cut, after)
  }

  /** The letters share the width of their word, which may be less than that of all letters alone. */
  function letterWidths({ start, end, isBlank, clusters: own }: ClusterStretch): number[] {
    const widths = own.map((cluster) => measure(cluster.glyph, lineStart + cluster.start, true))
    const sum = widths.reduce((total, width) => total + width, 0)
    const scale = !isBlank && sum > 1e-6 ? plainWidth(start, end) / sum : 1
    return widths.map((width) => width * scale)
  }

  function stretchWidth(stretch: ClusterStretch, a: number, b: number): number {
    const { start, end, isArabic, clusters: own } = stretch
    if (!isArabic) return plainWidth(Math.max(a, start), Math.min(b, end))
    stretch.widths ??= letterWidths(stretch)
    let width = 0
    for (const [index, cluster] of own.entries()) {
      if (cluster.start >= a && cluster.start < b) width += stretch.widths[index]!
    }
    return width
  }

  function rangeWidth(a: number, b: number): number {
    const key = a * (lineText.length + 1) + b
    let width = known.get(key)
    if (width === undefined) {
      width = stretches
        ? reachingInto(stretches, a, b).reduce((sum, stretch) => sum + stretchWidth(stretch, a, b), 0)
        : plainWidth(a, b)
      known.set(key, width)
    }
    return width
  }
  return rangeWidth
}

/** Characters of a line that are measured together. */
const BLOCK = 8

/** Places to cut a long line at, behind blanks where there are any. */
function blockStarts(text: string): number[] {
  const starts: number[] = []
  for (let last = 0; text.length - last > 2 * BLOCK; last = starts.at(-1)!) {
    const space = text.indexOf(' ', last + BLOCK)
    const isNear = space >= 0 && space < last + 2 * BLOCK
    starts.push(caretBoundaryAfter(text, isNear ? space + 1 : last + 2 * BLOCK))
  }
  return starts
}

/** An Arabic word, the blanks between two, or other text. */
interface ClusterStretch {
  start: number
  end: number
  isArabic: boolean
  isBlank: boolean
  clusters: ArabicCluster[]
  widths?: number[]
}

/** Of spans in order, those that reach into a range. A long line has thousands, and as many ranges are measured. */
function reachingInto<Span extends { start: number; end: number }>(
  spans: readonly Span[],
  a: number,
  b: number,
): Span[] {
  let first = 0
  for (let high = spans.length; first < high;) {
    const middle = (first + high) >> 1
    if (spans[middle]!.end <= a) first = middle + 1
    else high = middle
  }
  let end = first
  while (end < spans.length && spans[end]!.start < b) end++
  return spans.slice(first, end)
}

function groupClusters(text: string, clusters: readonly ArabicCluster[]): ClusterStretch[] {
  const mask = arabicMask(text)
  const stretches: ClusterStretch[] = []
  for (const cluster of clusters) {
    const isArabic = mask[cluster.start]!
    const isBlank = isArabic && text[cluster.start] === ' '
    const last = stretches.at(-1)
    if (last?.isArabic === isArabic && last.isBlank === isBlank) {
      last.clusters.push(cluster)
      last.end = cluster.end
    } else {
      stretches.push({ start: cluster.start, end: cluster.end, isArabic, isBlank, clusters: [cluster] })
    }
  }
  return stretches
}
