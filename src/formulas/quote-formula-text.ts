/** The text as it is written in a formula. Unlike JSON, formulas know no escapes but those for line feed and tab. */
export function quoteFormulaText(text: string, quote = '"'): string {
  const escaped = text.replaceAll('\\', '\\\\').replaceAll(quote, `\\${quote}`)
  return quote + escaped.replaceAll('\n', '\\n').replaceAll('\t', '\\t') + quote
}
