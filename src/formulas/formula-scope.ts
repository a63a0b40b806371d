import type { DeclarationKind } from './formula-nodes.ts'
import type { FormulaValue } from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

interface Binding {
  value: FormulaValue
  readonly constant: boolean
}

/** The names of one block or function. Those around it stay in view, also for functions that outlive their block. */
export class FormulaScope {
  readonly #outer: FormulaScope | null
  readonly #isFunction: boolean
  /** Most blocks declare nothing. */
  #bindings: Map<string, Binding> | null = null

  constructor(outer: FormulaScope | null, isFunction: boolean) {
    this.#outer = outer
    this.#isFunction = isFunction
  }

  find(name: string): Binding | null {
    return this.#bindings?.get(name) ?? this.#outer?.find(name) ?? null
  }

  /** Whatever had the name in this scope gives way. */
  bind(name: string, value: FormulaValue, constant = false): void {
    this.#bindings ??= new Map()
    this.#bindings.set(name, { value, constant })
  }

  /** `var` goes to the function around, everything else to the innermost block. */
  declare(kind: DeclarationKind, name: string, value: FormulaValue): void {
    if (kind === 'var' && !this.#isFunction && this.#outer) {
      this.#outer.declare(kind, name, value)
      return
    }
    const existing = this.#bindings?.get(name)
    if (existing && (kind !== 'var' || existing.constant)) throw new FormulaError(`"${name}" is already declared`)
    this.bind(name, value, kind === 'const')
  }
}
