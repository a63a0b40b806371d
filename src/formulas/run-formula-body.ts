/*
 * Walks the statements of a formula and gives the value that it comes to, while the inherited
 * evaluator works out the expressions in them. Each statement reports how it ended, so break,
 * continue and return travel upward as plain return values until a loop or a call takes them. The
 * scope, the last lone value and the returned value belong to one run; blocks, loops and calls
 * swap the scope and put it back themselves. Steps and levels are spent between the start and the
 * end of a run.
 */
import { ExpressionEvaluator, type FormulaHost } from './expression-evaluator.ts'
import { endRun, enterLevel, leaveLevel, spendStep, startRun } from './formula-budget.ts'
import type { EachNode, ForNode, FormulaStatement, FunctionNode, WhileNode } from './formula-nodes.ts'
import { FormulaScope } from './formula-scope.ts'
import {
  checkFormulaValue,
  type FormulaArray,
  isHostObject,
  type FormulaFunction,
  type FormulaValue,
  isFormulaArray,
  isFormulaTruthy,
  makeHostFunction,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

/** How a statement ended. The value of a return waits in the run. */
type Completion = 'done' | 'break' | 'continue' | 'return'

/** References in a result are read while the limits hold; afterwards each of them would get limits of its own. */
function readItems(array: FormulaArray): FormulaArray {
  // A nested array is an object too, so only a list without arrays and references is handed back
  // uncopied.
  if (array.every((item) => typeof item !== 'object')) return array
  return array.map((item) => {
    if (isFormulaArray(item)) return readItems(item)
    return isHostObject(item) && item.toValue ? unwrapHostValue(item) : item
  })
}

class FormulaRun extends ExpressionEvaluator {
  #returned: FormulaValue
  /** Of the last expression that stood alone; the formula's result when nothing is returned. */
  #lastValue: FormulaValue
  /**
   * Kept apart from the value, because a last expression that comes to undefined still counts as
   * one.
   */
  #hasResult = false

  result(body: readonly FormulaStatement[]): FormulaValue {
    const isReturned = this.#statements(body) === 'return'
    if (!isReturned && !this.#hasResult) {
      throw new FormulaError('The formula has no result, end it with an expression')
    }
    // `return 3; 4` gives 3, and `let y = 6; y + 1` gives 7.
    const value = isReturned ? this.#returned : this.#lastValue
    checkFormulaValue(value)
    return isFormulaArray(value) ? readItems(value) : unwrapHostValue(value)
  }

  #statements(body: readonly FormulaStatement[]): Completion {
    for (const statement of body) {
      const completion = this.#execute(statement)
      if (completion !== 'done') return completion
    }
    return 'done'
  }

  #execute(node: FormulaStatement): Completion {
    // A level is held until the statement ends, so nesting adds up and a row of siblings doesn't.
    enterLevel()
    const completion = this.#completionOf(node)
    leaveLevel()
    return completion
  }

  #completionOf(node: FormulaStatement): Completion {
    spendStep()
    switch (node.t) {
      case 'expr':
        this.#lastValue = this.evaluate(node.e)
        this.#hasResult = true
        return 'done'
      case 'decl':
        // One by one, so that a later entry sees the earlier ones: `let a = 1, b = a + 1` makes b
        // 2.
        for (const { name, init } of node.entries) {
          const value = init && this.evaluate(init)
          this.scope.declare(node.kind, name, value)
        }
        return 'done'
      case 'if':
        if (isFormulaTruthy(this.evaluate(node.c))) return this.#execute(node.then)
        return node.else ? this.#execute(node.else) : 'done'
      case 'block':
        return this.#block(node.body)
      case 'ret':
        // A bare return has to store undefined, or the value that an earlier call left here would
        // come out.
        this.#returned = node.e && this.evaluate(node.e)
        return 'return'
      case 'for':
        return this.#for(node)
      case 'each':
        return this.#each(node)
      case 'while':
        return this.#while(node)
      default:
        // The tags that are left double as completions, which is how a 'break' reaches its loop.
        return node.t
    }
  }

  /** The scope around it, to be put back in the end. */
  #openScope(): FormulaScope {
    const outer = this.scope
    this.scope = new FormulaScope(outer, false)
    return outer
  }

  #block(body: readonly FormulaStatement[]): Completion {
    const outer = this.#openScope()
    const completion = this.#statements(body)
    this.scope = outer
    return completion
  }

  /** One round of a loop: 'done' when the loop goes on. */
  #iterate(body: FormulaStatement): Completion {
    spendStep()
    const completion = this.#execute(body)
    // A continue ends just the round, so the update of a for loop still runs after it.
    return completion === 'continue' ? 'done' : completion
  }

  #for({ init, test, update, body }: ForNode): Completion {
    // One scope serves all rounds, so functions made in different rounds share the variable of the
    // loop's head.
    const outer = this.#openScope()
    if (init) this.#execute(init)
    let completion: Completion = 'done'
    while (completion === 'done' && (!test || isFormulaTruthy(this.evaluate(test)))) {
      completion = this.#iterate(body)
      if (completion === 'done' && update) this.evaluate(update)
    }
    this.scope = outer
    return completion === 'return' ? 'return' : 'done'
  }

  #while({ test, post, body }: WhileNode): Completion {
    // With `post` the body runs once before the first test.
    let isFirst = post
    while (isFirst || isFormulaTruthy(this.evaluate(test))) {
      isFirst = false
      const completion = this.#iterate(body)
      if (completion !== 'done') return completion === 'return' ? 'return' : 'done'
    }
    return 'done'
  }

  #each({ kind, name, iterable, body }: EachNode): Completion {
    const source = unwrapHostValue(this.evaluate(iterable))
    if (typeof source !== 'string' && !isFormulaArray(source)) {
      throw new FormulaError('For-of needs an array or string')
    }
    // A copy, which the body can't change. Of a text, the characters.
    for (const item of Array.from<FormulaValue>(source)) {
      // Opened anew for each item, so a function made in the body keeps the item of its own round.
      const outer = this.#openScope()
      this.scope.declare(kind, name, item)
      const completion = this.#iterate(body)
      this.scope = outer
      if (completion !== 'done') return completion === 'return' ? 'return' : 'done'
    }
    return 'done'
  }

  protected makeFunction(node: FunctionNode): FormulaFunction {
    // Taken when the function is made, so its body later sees the names around its definition, not
    // those around the call.
    const { scope } = this
    const self: FormulaFunction = makeHostFunction((args) => this.#runFunction(node, scope, self, args))
    return self
  }

  #runFunction(
    { name, params, body }: FunctionNode,
    captured: FormulaScope,
    self: FormulaFunction,
    args: readonly FormulaValue[],
  ): FormulaValue {
    const { scope } = this
    // Expressions inside a function must not become the result of the formula: after `5; const f =
    // () => { 7 }; let x = f()` it is still 5.
    const lastValue = this.#lastValue
    const hasResult = this.#hasResult
    this.scope = new FormulaScope(captured, true)
    if (name !== undefined) this.scope.bind(name, self, true)
    // Missing arguments become undefined, surplus ones are dropped.
    for (const [index, param] of params.entries()) this.scope.bind(param, args[index])
    const isReturned = this.#execute(body) === 'return'
    this.scope = scope
    this.#lastValue = lastValue
    this.#hasResult = hasResult
    return isReturned ? this.#returned : undefined
  }
}

/** The value that a compiled formula comes to. Throws a `FormulaError`, at the latest when it has done too much. */
export function runFormulaBody(body: readonly FormulaStatement[], host: FormulaHost): FormulaValue {
  // Runs can nest, so the outer one is handed back even when this one throws.
  const outer = startRun()
  try {
    return new FormulaRun(host).result(body)
  } finally {
    endRun(outer)
  }
}
