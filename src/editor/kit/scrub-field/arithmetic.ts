/** Longer texts are no calculation, and their brackets could nest deeper than the stack. */
const MAX_LENGTH = 1000

/** Numbers, + - * / and brackets; a comma is a decimal point. Null for anything else and for results like 1/0. */
export function evaluateArithmetic(text: string): number | null {
  const expression = text.replaceAll(',', '.').trim()
  if (expression.length > MAX_LENGTH || !/^[\d.+\-*/()\s]+$/.test(expression)) return null
  const parser = new Parser(expression)
  const result = parser.sum()
  return parser.isAtEnd() && Number.isFinite(result) ? result : null
}

/** Yields NaN where the text breaks a rule, which spoils the whole result. */
class Parser {
  private readonly text: string
  private position = 0

  constructor(text: string) {
    this.text = text
  }

  isAtEnd(): boolean {
    return this.position === this.text.length
  }

  sum(): number {
    let value = this.product()
    for (;;) {
      if (this.take('+')) value += this.product()
      else if (this.take('-')) value -= this.product()
      else return value
    }
  }

  private product(): number {
    let value = this.factor()
    for (;;) {
      if (this.take('*')) value *= this.factor()
      else if (this.take('/')) value /= this.factor()
      else return value
    }
  }

  private factor(): number {
    if (this.take('-')) return -this.factor()
    if (this.take('+')) return this.factor()
    if (!this.take('(')) return this.number()
    const value = this.sum()
    return this.take(')') ? value : NaN
  }

  private number(): number {
    const [digits] = /^(\d+(\.\d*)?|\.\d+)/.exec(this.text.slice(this.position)) ?? ['']
    this.position += digits.length
    this.skipBlanks()
    return digits === '' ? NaN : Number(digits)
  }

  private take(symbol: string): boolean {
    if (this.text[this.position] !== symbol) return false
    this.position++
    this.skipBlanks()
    return true
  }

  private skipBlanks() {
    while (this.text[this.position] === ' ' || this.text[this.position] === '\t') this.position++
  }
}
