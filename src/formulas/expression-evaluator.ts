import { type ArithmeticOperator, formulaArithmetic } from './formula-arithmetic.ts'
import {
  checkTextLength,
  enterCall,
  enterLevel,
  leaveCall,
  leaveLevel,
  spendAllocation,
  spendStep,
} from './formula-budget.ts'
import { formulaIndex, formulaMember } from './formula-members.ts'
import type {
  AssignmentNode,
  BinaryNode,
  CallNode,
  FormulaExpression,
  FunctionNode,
  IndexNode,
  MemberNode,
  UnaryNode,
  UpdateNode,
} from './formula-nodes.ts'
import type { FormulaRunner } from './formula-runner.ts'
import { FormulaScope } from './formula-scope.ts'
import {
  checkFormulaValue,
  type FormulaArray,
  formulaEquals,
  type FormulaRecord,
  type FormulaValue,
  isFormulaArray,
  isFormulaFunction,
  isFormulaRecord,
  isFormulaTruthy,
  isHostObject,
  toFormulaNumber,
  toFormulaNumbers,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'
import { type LocalSlot, localSlot, readSlot, writeSlot } from './local-slots.ts'

/** Answered for names that the system doesn't know. */
export const UNDEFINED_GLOBAL: unique symbol = Symbol('undefined global')

export interface FormulaHost {
  globals: (name: string) => FormulaValue | typeof UNDEFINED_GLOBAL
}

const MAX_EXPRESSION_DEPTH = 128

/** Names that formulas may also use for variables of their own, without declaring them. */
const ASSIGNABLE_HOST_NAMES: ReadonlySet<string> = new Set([
  ...['cross', 'lookAt', 'toWorld', 'fromWorld', 'fromCompToSurface', 'orientation'],
  ...['xRotation', 'yRotation', 'zRotation'],
])

const ARITHMETIC_OF_ASSIGNMENT: ReadonlyMap<string, ArithmeticOperator> = new Map([
  ['+=', '+'],
  ['-=', '-'],
  ['*=', '*'],
  ['/=', '/'],
  ['%=', '%'],
  ['**=', '**'],
])

/** Whether the left side of `&&`, `||` or `??` is the answer already. */
function isDecided(operator: string, left: FormulaValue): boolean {
  if (operator === '??') return (unwrapHostValue(left) ?? null) !== null
  return isFormulaTruthy(left) === (operator === '||')
}

/** Evaluates the expressions of one run. An error ends the run, so nothing is put right on its way out. */
export abstract class ExpressionEvaluator implements FormulaRunner {
  protected scope = new FormulaScope(null, true)
  readonly #host: FormulaHost
  /** The arrays and objects that this formula made itself. Only they can be changed. */
  #locals: Set<FormulaArray | FormulaRecord> | null = null
  #depth = 0

  constructor(host: FormulaHost) {
    this.#host = host
  }

  protected abstract makeFunction(node: FunctionNode): FormulaValue

  protected evaluate(node: FormulaExpression): FormulaValue {
    spendStep()
    if (++this.#depth > MAX_EXPRESSION_DEPTH) throw new FormulaError('Formula expression depth limit exceeded')
    enterLevel()
    const value = this.#valueOf(node)
    leaveLevel()
    this.#depth--
    if (typeof value === 'string') checkTextLength(value.length)
    return value
  }

  #valueOf(node: FormulaExpression): FormulaValue {
    switch (node.t) {
      case 'lit':
        return node.v
      case 'id':
        return this.#readName(node.name)
      case 'bin':
        return this.#binary(node)
      case 'mem':
        return formulaMember(this.evaluate(node.o), node.name, this)
      case 'call':
        return this.#callNode(node)
      case 'idx':
        return formulaIndex(this.evaluate(node.o), this.evaluate(node.i), this)
      case 'un':
        return this.#unary(node)
      case 'cond':
        return this.evaluate(isFormulaTruthy(this.evaluate(node.c)) ? node.a : node.b)
      case 'arr':
        return this.makeLocal(node.items.map((item) => this.evaluate(item)))
      case 'record': {
        const entries = new Map<string, FormulaValue>()
        for (const { name, v } of node.entries) entries.set(name, this.evaluate(v))
        return this.#makeRecord(entries)
      }
      case 'function':
        return this.makeFunction(node)
      case 'assign':
        return this.#assign(node)
      case 'update':
        return this.#update(node)
    }
  }

  #readName(name: string): FormulaValue {
    const binding = this.scope.find(name)
    if (binding) return binding.value
    const value = this.#host.globals(name)
    if (value === UNDEFINED_GLOBAL) throw new FormulaError(`"${name}" is not defined`)
    return value
  }

  #assignName(name: string, value: FormulaValue): void {
    const binding = this.scope.find(name)
    if (!binding) {
      if (!ASSIGNABLE_HOST_NAMES.has(name) && this.#host.globals(name) !== UNDEFINED_GLOBAL) {
        throw new FormulaError('Host globals are read-only')
      }
      this.scope.bind(name, value)
    } else if (binding.constant) throw new FormulaError(`Cannot assign to constant "${name}"`)
    else binding.value = value
  }

  makeLocal(array: FormulaValue[]): FormulaValue[] {
    this.#allocate(array, array.length)
    return array
  }

  #makeRecord(entries: Map<string, FormulaValue>): FormulaRecord {
    const record: FormulaRecord = { kind: 'record', entries }
    this.#allocate(record, entries.size)
    return record
  }

  #allocate(value: FormulaArray | FormulaRecord, size: number): void {
    checkFormulaValue(value)
    spendAllocation(size)
    this.#locals ??= new Set()
    this.#locals.add(value)
  }

  localArray(array: FormulaArray): FormulaValue[] | null {
    return this.#locals?.has(array) ? (array as FormulaValue[]) : null
  }

  #callNode({ f, args }: CallNode): FormulaValue {
    const callee = this.evaluate(f)
    const values = args.map((arg) => this.evaluate(arg))
    return this.call(callee, values, f.t === 'id' || f.t === 'mem' ? `"${f.name}"` : undefined)
  }

  call(callee: FormulaValue, args: readonly FormulaValue[], label = 'This'): FormulaValue {
    spendStep()
    enterCall()
    const target = isFormulaFunction(callee) || isHostObject(callee) ? callee : null
    if (!target?.call) throw new FormulaError(`${label} is not a function`)
    const result = target.call(args)
    checkFormulaValue(result)
    leaveCall()
    return result
  }

  #unary({ op, a }: UnaryNode): FormulaValue {
    if (op === '!') return !isFormulaTruthy(this.evaluate(a))
    if (op === 'typeof') return this.#typeOf(a)
    const value = unwrapHostValue(this.evaluate(a))
    if (isFormulaArray(value)) {
      const numbers = toFormulaNumbers(value)
      return op === '-' ? numbers.map((number) => -number) : numbers
    }
    return op === '-' ? -toFormulaNumber(value) : toFormulaNumber(value)
  }

  #typeOf(node: FormulaExpression): string {
    if (node.t === 'id' && !this.scope.find(node.name) && this.#host.globals(node.name) === UNDEFINED_GLOBAL) {
      return 'undefined'
    }
    const value = unwrapHostValue(this.evaluate(node))
    return isFormulaFunction(value) ? 'function' : typeof value
  }

  #binary({ op, a, b }: BinaryNode): FormulaValue {
    const left = this.evaluate(a)
    if (op === '&&' || op === '||' || op === '??') return isDecided(op, left) ? left : this.evaluate(b)
    const right = this.evaluate(b)
    switch (op) {
      case '==':
      case '===':
        return formulaEquals(left, right)
      case '!=':
      case '!==':
        return !formulaEquals(left, right)
      case '<':
        return toFormulaNumber(left) < toFormulaNumber(right)
      case '>':
        return toFormulaNumber(left) > toFormulaNumber(right)
      case '<=':
        return toFormulaNumber(left) <= toFormulaNumber(right)
      case '>=':
        return toFormulaNumber(left) >= toFormulaNumber(right)
      default:
        return formulaArithmetic(op as ArithmeticOperator, left, right)
    }
  }

  #slotOf(node: MemberNode | IndexNode): LocalSlot {
    const owner = this.evaluate(node.o)
    const key = node.t === 'mem' ? node.name : this.evaluate(node.i)
    const isOwn = (isFormulaArray(owner) || isFormulaRecord(owner)) && this.#locals?.has(owner) === true
    return localSlot(isOwn ? owner : null, key)
  }

  #readTarget(target: AssignmentNode['target'], slot: LocalSlot | null): FormulaValue {
    return target.t === 'id' ? this.#readName(target.name) : readSlot(slot!)
  }

  #assign({ target, op, v }: AssignmentNode): FormulaValue {
    const slot = target.t === 'id' ? null : this.#slotOf(target)
    const arithmetic = ARITHMETIC_OF_ASSIGNMENT.get(op)
    const current = op === '=' ? undefined : this.#readTarget(target, slot)
    if (op !== '=' && !arithmetic && isDecided(op.slice(0, 2), current)) return current
    const operand = this.evaluate(v)
    const value = arithmetic ? formulaArithmetic(arithmetic, current, operand) : operand
    checkFormulaValue(value)
    if (target.t === 'id') this.#assignName(target.name, value)
    else writeSlot(slot!, value)
    return value
  }

  #update({ op, prefix, target }: UpdateNode): FormulaValue {
    const change = op === '++' ? 1 : -1
    if (target.t === 'id') {
      const old = toFormulaNumber(this.#readName(target.name))
      this.#assignName(target.name, old + change)
      return prefix ? old + change : old
    }
    if (target.t !== 'mem' && target.t !== 'idx') throw new FormulaError('Invalid assignment target')
    const slot = this.#slotOf(target)
    const old = toFormulaNumber(readSlot(slot))
    writeSlot(slot, old + change)
    return prefix ? old + change : old
  }
}
