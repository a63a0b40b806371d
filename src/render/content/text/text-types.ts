import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { TextCursorShape } from '../../../document/text/text-cursor-shapes.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import type {
  FontAxes,
  StrokePosition,
  StyleRun,
  TextAlign,
  VerticalAlign,
} from '../../../document/records/layer-types.ts'
import type { Color, Paint, PathValue, Rect, Vec2 } from '../../../document/records/value-types.ts'

/** As much of a 2D canvas as text needs; the page's canvases and those of workers both fit. */
export type TextCanvas = Omit<OffscreenCanvasRenderingContext2D, 'canvas'>

export type TextDirection = 'ltr' | 'rtl'

/** The style of every character that no style run changes. */
export interface TextBaseStyle {
  fontFamily: string
  fontSize: number
  fontWeight: number
  fontAxes?: FontAxes | undefined
  italic: boolean
  fill: Color
  /** Pixels after every character. */
  letterSpacing: number
  /** A factor of the font size. */
  lineHeight: number
}

interface TextPathPlacement {
  /** In the layer's own pixels. */
  path: PathValue
  /** A fraction of the path's length. */
  offset: number
  flip: boolean
  orient: boolean
}

/** What text animators add to a layout. */
interface TextAnimation {
  /** The finished text, in whose lines the content stands that is typed or decoded so far. */
  wholeContent?: string
  textPath?: TextPathPlacement
  /** Font sizes of extra spacing; see `trackingPx`. */
  trackingBoost?: number
  /** Where the typewriter's cursor stands, while it shows. */
  cursorIndex?: number
  cursorShape?: TextCursorShape
  /** Fractions of the font size. */
  cursorWidth?: number
  cursorSize?: number
  cursorGap?: number
  /** One per UTF-16 code unit of the content, as the alphas. */
  charTransforms?: (CharTransform | null)[]
  charAlphas?: number[]
  /** How far characters may move out of the text, in pixels. */
  charXformBleed?: Vec2
  /** How much wider glyphs may grow through their font axes, as a fraction of the text's width. */
  charAxisSpread?: number
}

/** Everything that the picture of a text depends on. All indexes count UTF-16 code units of `content`. */
export interface TextLayoutInput extends TextBaseStyle, TextAnimation {
  /** As displayed, with text variables expanded. */
  content: string
  fillPaint?: Paint | undefined
  strokePaint?: Paint | undefined
  strokeOverFill: boolean
  align: TextAlign
  verticalAlign: VerticalAlign
  /** Null for point text, which never wraps. */
  boxSize: Vec2 | null
  selection: TextSelection | null
  /** Draws the selection without the text. */
  selectionOnly: boolean
  /** The size changes with time: letters glide then, instead of keeping to whole pixels. */
  isResizing?: boolean
  /** Some letters move or turn with time: all have the shape that these have, so that none changes it as it arrives. */
  hasMovingLetters?: boolean
  /**
   * Some words change alone with time, in place or in colour. Fonts give signs like "=" another form between numbers, and
   * they'd take it on or lose it then: each word is shaped by itself, also at rest.
   */
  hasChangingWords?: boolean
  styleRuns: readonly StyleRun[] | null
}

/** The style of one character, with nothing left open. */
export interface ResolvedTextStyle {
  fontFamily: string
  fontSize: number
  fontWeight: number
  fontAxes: FontAxes | undefined
  bold: boolean
  italic: boolean
  underline: boolean
  fill: Color
  /** No run sets the fill, so that the layer's own paint counts. */
  usesLayerFill: boolean
  fillPaint: Paint | null
  strokeColor: Color
  strokeWidth: number
  strokePaint: Paint | null
  strokePosition: StrokePosition
  charWidth: number
  leading: number
  tracking: number
  caps: 'all' | 'small' | null
  script: 'sub' | 'super' | null
  direction: TextDirection
}

/** Neighbouring characters of one style. */
export interface StyleSegment {
  text: string
  /** Of its first character in the content. */
  absStart: number
  style: ResolvedTextStyle
}

/**
 * The drawn width in pixels of a piece of the content that starts at `absStart`. An Arabic cluster is a glyph that was
 * shaped before.
 */
export type TextMeasure = (text: string, absStart?: number, arabicCluster?: boolean) => number

/** Measures the characters from `a` up to `b` of one line. */
export type RangeMeasure = (a: number, b: number) => number

export interface TextLine {
  text: string
  start: number
  end: number
  /** A word goes on in the next line; a "-" is drawn at the end. */
  hyphen?: boolean
  /** The finished line, while the text ends within it. */
  whole?: TextLine
}

export interface TextLayout {
  lines: TextLine[]
  heights: number[]
  tops: number[]
  totalHeight: number
}

/** Neighbouring characters of a line that are read in one direction. `x` counts from where the line's text starts. */
export interface BidiRun {
  start: number
  end: number
  dir: TextDirection
  x: number
  w: number
}

/** Where one line stands in the raster. */
export interface LinePlacement {
  baseDir: TextDirection
  runs: BidiRun[]
  mrX: RangeMeasure
  textX: number
  textW: number
  hyphenX: number
  /** The letter spacing after the last letter, which alignment leaves out. */
  trailing: number
  /** Added to every space of a justified line. */
  spaceExtra: number
}

/** What text is drawn into. */
export interface TextRasterSink {
  ctx: TextCanvas
  /** Makes the canvas that many composition pixels large and clears it. Returns its pixels per composition pixel. */
  resize: (width: number, height: number) => number
  /** The part of them that the canvas then shows; all of them when absent. Its corner lies on a pixel's. */
  part?: () => Rect
  /** A second canvas of the same scale, cleared, or null when there is none. */
  scratch: (width: number, height: number) => { ctx: TextCanvas; image: CanvasImageSource } | null
}
