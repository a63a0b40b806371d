import { checkMemberName, FORMULA_RESERVED_WORDS, FormulaError, formulaSyntaxError } from './formula-vocabulary.ts'
import type { FormulaToken } from './tokenize-formula.ts'

/** Bounds the recursion of the parser, whatever the text. */
const MAX_NESTING = 64

/** Walks through the tokens of one formula. */
export class TokenReader {
  protected token: FormulaToken
  readonly #source: string
  readonly #tokens: readonly FormulaToken[]
  #index = 0
  #nesting = 0

  constructor(source: string, tokens: readonly FormulaToken[]) {
    this.#source = source
    this.#tokens = tokens
    this.token = tokens[0]!
  }

  /** The last token, the end of the text, is never left behind. */
  protected advance(): void {
    if (this.#index < this.#tokens.length - 1) this.#index++
    this.token = this.#tokens[this.#index]!
  }

  protected peek(distance: number): FormulaToken {
    return this.#tokens[this.#index + distance] ?? this.#tokens.at(-1)!
  }

  protected isOperator(operator: string): boolean {
    return this.token.k === 'op' && this.token.v === operator
  }

  protected isWord(word: string): boolean {
    return this.token.k === 'id' && this.token.v === word
  }

  /** Whether the operator stood here; it is then left behind. */
  protected accept(operator: string): boolean {
    const isHere = this.isOperator(operator)
    if (isHere) this.advance()
    return isHere
  }

  protected acceptWord(word: string): boolean {
    const isHere = this.isWord(word)
    if (isHere) this.advance()
    return isHere
  }

  protected expect(operator: string): void {
    if (!this.accept(operator)) throw this.error(`Expected "${operator}"`)
  }

  protected expectName(): string {
    const { token } = this
    if (token.k !== 'id' || FORMULA_RESERVED_WORDS.has(token.v)) throw this.error('Expected a variable name')
    checkMemberName(token.v)
    this.advance()
    return token.v
  }

  protected skipSemicolons(): void {
    while (this.accept(';'));
  }

  protected error(message: string): FormulaError {
    return formulaSyntaxError(this.#source, this.token.pos, message)
  }

  /** Call `leave` at the end. After an error the parser isn't used again. */
  protected enter(): void {
    if (++this.#nesting > MAX_NESTING) throw new FormulaError('Formula nesting limit exceeded')
  }

  protected leave(): void {
    this.#nesting--
  }
}
