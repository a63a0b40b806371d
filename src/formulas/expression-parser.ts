/*
 * Turns the tokens of a formula into a tree of expression nodes by recursive descent. Control runs
 * from expression down through conditional, binary, prefixed and postfixed to primary, and comes
 * back to expression for what stands in brackets, arguments, branches and function bodies. The
 * methods share the reader's current token: each consumes its own construct and leaves the token
 * after it to the caller. Statements are left to a subclass through functionBlock, which is called
 * with the opening brace still unread.
 */
import type { BlockNode, FormulaExpression, FunctionNode, UnaryNode } from './formula-nodes.ts'
import {
  checkMemberName,
  FORMULA_ASSIGNMENT_OPERATORS,
  FORMULA_PRECEDENCE,
  FORMULA_RESERVED_WORDS,
} from './formula-vocabulary.ts'
import { TokenReader } from './token-reader.ts'

/**
 * Holds undefined as a real value, so a lookup has to ask has; get alone can't tell that entry
 * from a missing word.
 */
const LITERAL_WORDS: ReadonlyMap<string, boolean | null | undefined> = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
  ['undefined', undefined],
])

/** Each method reads one level of expressions, from the loosest to the tightest. */
export abstract class ExpressionParser extends TokenReader {
  /** The statements of a function, with the braces round them. */
  protected abstract functionBlock(): BlockNode

  /**
   * The left side is read as an ordinary expression first and judged as a target only once an
   * assignment operator follows. The value is read by expression again, so a = b = 3 groups as a =
   * (b = 3).
   */
  protected expression(): FormulaExpression {
    this.enter()
    const left = this.conditional()
    let result = left
    // Kept before advance, which moves the reader on to another token.
    const operator = this.token.v
    if (this.token.k === 'op' && FORMULA_ASSIGNMENT_OPERATORS.has(this.token.v)) {
      if (left.t !== 'id' && left.t !== 'mem' && left.t !== 'idx') throw this.error('Invalid assignment target')
      this.advance()
      result = { t: 'assign', target: left, op: String(operator), v: this.expression() }
    }
    this.leave()
    return result
  }

  /**
   * Both branches are full expressions, so a ? b : c ? d : e groups as a ? b : (c ? d : e), and a
   * branch may hold an assignment.
   */
  private conditional(): FormulaExpression {
    const c = this.binary(1)
    if (!this.accept('?')) return c
    const a = this.expression()
    this.expect(':')
    return { t: 'cond', c, a, b: this.expression() }
  }

  /** Takes operators that bind at least as tightly as `minimum`. */
  private binary(minimum: number): FormulaExpression {
    this.enter()
    let left = this.prefixed()
    while (this.token.k === 'op') {
      const op = this.token.v
      const level = FORMULA_PRECEDENCE.get(op)
      // An operator that is looser, or has no precedence such as a closing bracket, stays unread
      // for the caller.
      if (level === undefined || level < minimum) break
      this.advance()
      // Asking for one level more on the right makes equal operators group to the left: in 8 - 3 -
      // 2 the inner call stops at the second minus, which gives (8 - 3) - 2 = 3. With ** the level
      // stays the same, so 2 ** 3 ** 2 is 2 ** 9 = 512.
      left = { t: 'bin', op, a: left, b: this.binary(op === '**' ? level : level + 1) }
    }
    this.leave()
    return left
  }

  private prefixed(): FormulaExpression {
    this.enter()
    // The fallback works because prefixOperation consumes nothing when it returns null.
    const result = this.prefixOperation() ?? this.postfixed()
    this.leave()
    return result
  }

  private prefixOperation(): FormulaExpression | null {
    const { k, v: op } = this.token
    if (k === 'op' && (op === '++' || op === '--')) {
      this.advance()
      return { t: 'update', op, prefix: true, target: this.prefixed() }
    }
    // The word typeof arrives as a name, not as an operator, so it has to be caught here before
    // word takes it for an identifier.
    const isOperator = k === 'op' ? op === '-' || op === '+' || op === '!' : k === 'id' && op === 'typeof'
    if (!isOperator) return null
    this.advance()
    return { t: 'un', op: op as UnaryNode['op'], a: this.prefixed() }
  }

  /**
   * Each round wraps the result so far, so a.b[0](c) becomes a call of an index of a member of a.
   */
  private postfixed(): FormulaExpression {
    let result = this.primary()
    while (this.token.k === 'op') {
      const op = this.token.v
      if (op === '++' || op === '--') {
        this.advance()
        // Returning here ends the chain: no member, index or call is read after x++.
        return { t: 'update', op, prefix: false, target: result }
      }
      if (op === '.') {
        this.advance()
        result = { t: 'mem', o: result, name: this.expectName() }
      } else if (op === '[') {
        this.advance()
        result = { t: 'idx', o: result, i: this.expression() }
        this.expect(']')
      } else if (op === '(') {
        this.advance()
        result = { t: 'call', f: result, args: this.listUntil(')', () => this.expression()) }
      } else break
    }
    return result
  }

  /** Entries between commas; one more comma may stand before the end. */
  private listUntil<Entry>(end: string, readEntry: () => Entry): Entry[] {
    const entries: Entry[] = []
    // Looking for the end before each entry allows both an empty list and a last comma: [1, 2,]
    // has two items. The opening bracket must have been consumed already.
    while (!this.isOperator(end)) {
      entries.push(readEntry())
      if (!this.accept(',')) break
    }
    this.expect(end)
    return entries
  }

  private primary(): FormulaExpression {
    const { token } = this
    switch (token.k) {
      case 'num':
      case 'str':
        this.advance()
        return { t: 'lit', v: token.v }
      case 'id':
        return this.word(token.v)
      case 'eof':
        throw this.error('Unexpected end of formula')
      default:
    }
    // The round bracket is left unread, unlike the two below, since isArrowAhead counts from it
    // and parameters expects it.
    if (token.v === '(') return this.parenthesized()
    if (this.accept('[')) return { t: 'arr', items: this.listUntil(']', () => this.expression()) }
    if (this.accept('{')) return { t: 'record', entries: this.listUntil('}', () => this.recordEntry()) }
    throw this.error(`Unexpected "${token.v}"`)
  }

  /**
   * Called with the word still current. The order matters: function starts an expression of its
   * own, then reserved words are refused, and only then may the word be a parameter, a literal or
   * an identifier.
   */
  private word(word: string): FormulaExpression {
    if (word === 'function') {
      this.advance()
      const name = this.isOperator('(') ? undefined : this.expectName()
      return this.functionAfterName(name)
    }
    if (FORMULA_RESERVED_WORDS.has(word)) throw this.error(`"${word}" is not available in formulas`)
    checkMemberName(word)
    this.advance()
    // A single parameter needs no brackets: x => x * 2 gives a function with the parameters ['x'].
    if (this.accept('=>')) return this.arrowBody([word])
    return LITERAL_WORDS.has(word) ? { t: 'lit', v: LITERAL_WORDS.get(word) } : { t: 'id', name: word }
  }

  /**
   * Brackets leave no node of their own; they show only in how the tree is grouped.
   */
  private parenthesized(): FormulaExpression {
    if (this.isArrowAhead()) {
      const params = this.parameters()
      this.expect('=>')
      return this.arrowBody(params)
    }
    this.advance()
    const inner = this.expression()
    this.expect(')')
    return inner
  }

  /** Whether the bracket here opens the parameters of an arrow function. */
  private isArrowAhead(): boolean {
    // Only peeks, so the tokens are still there for whichever reading follows. In (a, b) => a the
    // distance goes from 1 to 4, where the closing bracket stands, with the arrow at 5. For () it
    // stays at 1, and a last comma is passed over as listUntil would do.
    let distance = 1
    while (this.peek(distance).k === 'id') {
      distance++
      if (this.peek(distance).v !== ',') break
      distance++
    }
    const [end, arrow] = [this.peek(distance), this.peek(distance + 1)]
    return end.k === 'op' && end.v === ')' && arrow.k === 'op' && arrow.v === '=>'
  }

  private recordEntry(): { name: string; v: FormulaExpression } {
    const { token } = this
    if (token.k !== 'id' && token.k !== 'str' && token.k !== 'num') throw this.error('Expected an object key')
    // Number keys become text, so { 1: x } has an entry named '1'.
    const name = String(token.v)
    checkMemberName(name)
    const next = this.peek(1)
    // { a } is short for { a: a }. Only a name can be shortened; a text or number needs its colon.
    // A reserved word is refused just in the short form, where it would also be read as a
    // variable.
    const isShorthand = token.k === 'id' && !(next.k === 'op' && next.v === ':')
    if (isShorthand && FORMULA_RESERVED_WORDS.has(name)) throw this.error(`"${name}" is not available in formulas`)
    this.advance()
    if (isShorthand) return { name, v: { t: 'id', name } }
    this.expect(':')
    return { name, v: this.expression() }
  }

  private parameters(): string[] {
    this.expect('(')
    const names = this.listUntil(')', () => this.expectName())
    if (new Set(names).size < names.length) throw this.error('Duplicate function parameter')
    return names
  }

  /**
   * Expects the name to be consumed and the parameters' opening bracket to be current. A function
   * without a name gets no name property at all, rather than one that is undefined.
   */
  protected functionAfterName(name: string | undefined): FunctionNode {
    const params = this.parameters()
    if (!this.isOperator('{')) throw this.error('Expected a function body')
    const body = this.functionBlock()
    return name === undefined ? { t: 'function', params, body } : { t: 'function', name, params, body }
  }

  /**
   * The arrow is already consumed. A brace here means a block, so a returned object needs round
   * brackets, as in () => ({ a: 1 }). A bare expression becomes a return node, which gives both
   * forms the same kind of function.
   */
  private arrowBody(params: readonly string[]): FunctionNode {
    const body = this.isOperator('{') ? this.functionBlock() : ({ t: 'ret', e: this.expression() } as const)
    return { t: 'function', params, body }
  }
}
