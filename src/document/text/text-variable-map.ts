/** Indexes in UTF-16 code units; `end` is not included. */
interface TextRange {
  start: number
  end: number
}

interface TextMapSegment {
  rawStart: number
  rawEnd: number
  dispStart: number
  dispEnd: number
  /** A value in the place of its name; other segments are the same text on both sides. */
  atomic: boolean
}

/** Connects the text as it is stored, raw, with the text as it is shown, with values for its variables. */
export interface TextVariableMap {
  segments: TextMapSegment[]
  rawLength: number
  displayLength: number
  /** The values, in the shown text. */
  atomicRanges: TextRange[]
}

export function identityTextMap(length: number): TextVariableMap {
  return {
    segments: [{ rawStart: 0, rawEnd: length, dispStart: 0, dispEnd: length, atomic: false }],
    rawLength: length,
    displayLength: length,
    atomicRanges: [],
  }
}

/** Where a range that starts at a stored index starts in the shown text. */
export function rawToDisplayStart({ segments, displayLength }: TextVariableMap, index: number): number {
  const segment = segments.find(({ rawEnd }) => index < rawEnd) ?? segments.at(-1)
  if (!segment) return displayLength
  const { rawStart, rawEnd, dispStart, dispEnd, atomic } = segment
  if (index <= rawStart) return dispStart
  if (atomic) return index >= rawEnd ? dispEnd : dispStart
  return Math.min(dispStart + (index - rawStart), dispEnd)
}

/** Where a range that ends at a stored index ends in the shown text. */
export function rawToDisplayEnd({ segments, displayLength }: TextVariableMap, index: number): number {
  const segment = segments.find(({ rawEnd }) => index <= rawEnd) ?? segments.at(-1)
  if (!segment) return displayLength
  const { rawStart, dispStart, dispEnd, atomic } = segment
  if (index <= rawStart) return dispStart
  return atomic ? dispEnd : Math.min(dispStart + (index - rawStart), dispEnd)
}

export function rawRangeToDisplay(map: TextVariableMap, { start, end }: TextRange): TextRange {
  return { start: rawToDisplayStart(map, start), end: rawToDisplayEnd(map, end) }
}

/** Within a value, its name's start, or its end if preferred. */
export function displayToRawIndex({ segments, rawLength }: TextVariableMap, index: number, preferEnd = false): number {
  const segment = segments.find(({ dispEnd }) => index < dispEnd) ?? segments.at(-1)
  if (!segment) return rawLength
  const { rawStart, rawEnd, dispStart, dispEnd, atomic } = segment
  if (index <= dispStart) return rawStart
  if (atomic) return index >= dispEnd || preferEnd ? rawEnd : rawStart
  return Math.min(rawStart + (index - dispStart), rawEnd)
}

function strictlyInside(ranges: readonly TextRange[], index: number): TextRange | undefined {
  return ranges.find(({ start, end }) => index > start && index < end)
}

/** Takes in the whole name of every value that the range touches. */
export function displayRangeToRaw(map: TextVariableMap, range: TextRange): TextRange {
  const first = Math.min(range.start, range.end)
  const last = Math.max(range.start, range.end)
  return {
    start: displayToRawIndex(map, strictlyInside(map.atomicRanges, first)?.start ?? first),
    end: displayToRawIndex(map, strictlyInside(map.atomicRanges, last)?.end ?? last, true),
  }
}

/** A negative direction leaves a range at its start, a positive one at its end, none at the nearer of both. */
function snapOut(ranges: readonly TextRange[], index: number, direction: number): number {
  const range = strictlyInside(ranges, index)
  if (!range) return index
  const isForward = direction === 0 ? index - range.start > range.end - index : direction > 0
  return isForward ? range.end : range.start
}

/** Carets never stand inside a value. */
export function snapDisplayCaret(map: TextVariableMap, index: number, direction = 0): number {
  return snapOut(map.atomicRanges, index, direction)
}

function tokenRanges({ segments }: TextVariableMap): TextRange[] {
  return segments.filter(({ atomic }) => atomic).map(({ rawStart, rawEnd }) => ({ start: rawStart, end: rawEnd }))
}

export function snapRawCaret(map: TextVariableMap, index: number, direction = 0): number {
  return snapOut(tokenRanges(map), index, direction)
}

/** The stored range between two carets, widened to the whole of every name that it touches. */
export function expandRawRangeToTokens(map: TextVariableMap, a: number, b: number): TextRange {
  const tokens = tokenRanges(map)
  const first = Math.min(a, b)
  const last = Math.max(a, b)
  return {
    start: strictlyInside(tokens, first)?.start ?? first,
    end: strictlyInside(tokens, last)?.end ?? last,
  }
}
