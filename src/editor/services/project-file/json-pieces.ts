/** The text of `JSON.stringify` for plain records, made bit by bit: what lies `depth` levels down is one piece. */
export function* jsonPieces(value: unknown, depth: number): Generator<string> {
  if (depth === 0 || typeof value !== 'object' || value === null) {
    yield JSON.stringify(value) ?? 'null'
    return
  }
  const isList = Array.isArray(value)
  let separator = ''
  yield isList ? '[' : '{'
  for (const [name, member] of Object.entries(value)) {
    if (!isList && member === undefined) continue
    yield isList ? separator : `${separator}${JSON.stringify(name)}:`
    yield* jsonPieces(member, depth - 1)
    separator = ','
  }
  yield isList ? ']' : '}'
}
