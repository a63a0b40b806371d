import { layerMatrix2D } from '../../../document/layers/layer-placement.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import { layerOverlayMapper, type OverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import {
  displayRangeToRaw,
  displayToRawIndex,
  identityTextMap,
  rawToDisplayEnd,
  snapDisplayCaret,
  type TextVariableMap,
} from '../../../document/text/text-variable-map.ts'
import { registerBuiltinFonts } from '../../../render/content/fonts/builtin-fonts.ts'
import {
  caretBoundaryAfter,
  caretBoundaryBefore,
  caretXForIndex,
  isCaretBoundary,
} from '../../../render/content/text/carets.ts'
import { nearestOnGuide, pointOnGuide } from '../../../render/content/text/path-placements.ts'
import { stillTextGeometry } from '../../../render/content/text/still-text.ts'
import type { TextGeometry } from '../../../render/content/text/text-geometry.ts'
import type { TextCanvas } from '../../../render/content/text/text-types.ts'
import { wordRangeAt } from './word-range.ts'

let canvas: TextCanvas | null = null

function measuringCanvas(): TextCanvas | null {
  canvas ??= new OffscreenCanvas(1, 1).getContext('2d')
  return canvas
}

/**
 * Where carets stand in a text layer, by the very layout that it is drawn with. Indexes are those of the text as it is
 * stored; a caret never stands within the name of a variable. Made anew whenever the text changes.
 */
export class TextCarets {
  readonly #geometry: TextGeometry
  readonly #map: TextVariableMap
  readonly #mapper: OverlayMapper

  private constructor(geometry: TextGeometry, map: TextVariableMap, mapper: OverlayMapper) {
    this.#geometry = geometry
    this.#map = map
    this.#mapper = mapper
  }

  /** Null for layers without text. */
  static of(comp: Composition, layer: Layer, time: number): TextCarets | null {
    const context = layer.props.type === 'text' ? measuringCanvas() : null
    if (!context) return null
    registerBuiltinFonts()
    const state = evaluateLayerRenderState(comp, layer, time)
    const geometry = stillTextGeometry(context, comp, state, time)
    const map = state.values.type === 'text' ? state.values.textVarMap : undefined
    const mapper = layerOverlayMapper(comp, layer, time, layerMatrix2D(comp, layer, time))
    return new TextCarets(geometry, map ?? identityTextMap(geometry.wholeContent.length), mapper)
  }

  get length(): number {
    return this.#map.rawLength
  }

  /** Whether words lie in lines that find no room in the text's box, and aren't drawn. */
  get hasHiddenWords(): boolean {
    const { lines } = this.#geometry.layout
    return lines.some(({ text }, index) => this.#geometry.isHidden(index) && text.trim() !== '')
  }

  /** The caret nearest to a point of the composition; null where the layer can't be seen. */
  indexAt(point: Vec2): number | null {
    const shown = this.#shownIndexAt(point)
    return shown === null ? null : this.#toRaw(shown)
  }

  /** The word under a point, with its variables whole, and with letters that are still to be typed. */
  wordAt(point: Vec2): TextSelection | null {
    const shown = this.#shownIndexAt(point)
    return shown === null ? null : displayRangeToRaw(this.#map, wordRangeAt(this.#geometry.wholeContent, shown))
  }

  /** The index above or below, as near to `x` as possible; beyond the first and the last line, the text's end. */
  indexInNextLine(index: number, step: 1 | -1, x: number): number {
    const line = this.#lineOf(this.#toShown(index)) + step
    if (line < 0) return 0
    if (!this.#geometry.layout.lines[line]) return this.length
    return this.#toRaw(this.#indexInLine(line, x, this.#lastShownInLine(line)))
  }

  /** The carets at both ends of the line that the index stands in, as it is broken in the picture. */
  lineEnds(index: number): TextSelection {
    const line = this.#lineOf(this.#toShown(index))
    const { start } = this.#geometry.layout.lines[line]!
    return { start: this.#toRaw(start), end: this.#toRaw(start + this.#lastInLine(line)) }
  }

  /** How far right the caret stands, in pixels of the layer. */
  xOf(index: number): number {
    const shown = this.#toShown(index)
    const line = this.#lineOf(shown)
    return this.#xInLine(line, Math.min(this.#lastInLine(line), shown - this.#geometry.layout.lines[line]!.start))
  }

  /** The upper and the lower end of the caret, in the composition; null where the layer can't be seen. */
  caretAt(index: number): [Vec2, Vec2] | null {
    const line = this.#lineOf(this.#toShown(index))
    const half = this.#geometry.layout.heights[line]! / 2
    const x = this.xOf(index)
    const top = this.#mapper.toComp(this.#placeOnLayer(line, x, -half))
    const bottom = this.#mapper.toComp(this.#placeOnLayer(line, x, half))
    return top && bottom && [top, bottom]
  }

  /** Measured from the middle of the line's height. */
  #placeOnLayer(line: number, x: number, down: number): Vec2 {
    const { guide, width, height } = this.#geometry
    const placed = this.#geometry.lineAt(line)
    if (guide) return pointOnGuide(this.#geometry, placed, guide, x, down)
    return { x: x - width / 2, y: placed.y - height / 2 + down }
  }

  #toShown(index: number): number {
    return rawToDisplayEnd(this.#map, index)
  }

  #toRaw(shown: number): number {
    return displayToRawIndex(this.#map, snapDisplayCaret(this.#map, shown))
  }

  /** A caret between two lines belongs to the first of both, but where a word is broken to the second. */
  #lineOf(shown: number): number {
    return Math.max(
      0,
      this.#geometry.layout.lines.findLastIndex(({ start }) => start <= shown),
    )
  }

  /** The last caret that stands in the line; the one behind a hyphen is the first of the next. */
  #lastInLine(line: number): number {
    const { text, hyphen } = this.#geometry.layout.lines[line]!
    return hyphen ? caretBoundaryBefore(text, text.length - 1) : text.length
  }

  /** Without a blank behind it, the end of a line is also the start of the next, where the caret is shown. */
  #lastShownInLine(line: number): number {
    const { lines } = this.#geometry.layout
    const { text, start } = lines[line]!
    const goesOn = lines[line + 1]?.start === start + text.length
    return goesOn ? caretBoundaryBefore(text, text.length - 1) : this.#lastInLine(line)
  }

  #shownIndexAt(point: Vec2): number | null {
    const local = this.#mapper.toLocal(point)
    if (!local) return null
    const { guide, width, height, layout } = this.#geometry
    if (guide) return this.#indexInLine(0, nearestOnGuide(this.#geometry, this.#geometry.lineAt(0), guide, local).x)
    const y = local.y + height / 2
    const isAbove = (_: unknown, index: number) => this.#geometry.lineAt(index).y + layout.heights[index]! / 2 > y
    const line = layout.lines.findIndex(isAbove)
    return this.#indexInLine(line < 0 ? layout.lines.length - 1 : line, local.x + width / 2)
  }

  #xInLine(line: number, index: number): number {
    const { runs, mrX, textX } = this.#geometry.lineAt(line).placement
    return textX + caretXForIndex(runs, index, mrX)
  }

  #indexInLine(line: number, x: number, last = this.#lastInLine(line)): number {
    const { text, start } = this.#geometry.layout.lines[line]!
    const [only, ...others] = this.#geometry.lineAt(line).placement.runs
    if (others.length === 0 && only?.dir === 'ltr') return start + this.#searchFromLeft(line, last, x)
    let nearest = 0
    let least = Infinity
    for (let index = 0; index <= last; index++) {
      const distance = isCaretBoundary(text, index) ? Math.abs(this.#xInLine(line, index) - x) : Infinity
      if (distance < least) [nearest, least] = [index, distance]
    }
    return start + nearest
  }

  /** Lines can be long, and most run from left to right. */
  #searchFromLeft(line: number, last: number, x: number): number {
    const { text } = this.#geometry.layout.lines[line]!
    let low = 0
    let high = last
    while (low < high) {
      const middle = caretBoundaryBefore(text, (low + high) >> 1)
      const next = Math.min(last, caretBoundaryAfter(text, middle + 1))
      if (x > (this.#xInLine(line, middle) + this.#xInLine(line, next)) / 2) low = next
      else high = middle
    }
    return low
  }
}
