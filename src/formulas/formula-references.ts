import type { FormulaKey } from './find-by-key.ts'
import { quoteFormulaText } from './quote-formula-text.ts'
import { type FormulaToken, tokenizeFormula } from './tokenize-formula.ts'

/** A place in a formula that finds something by a text or a number that stands there. */
export type FormulaReference =
  | { kind: 'layer'; key: FormulaKey }
  /** On a layer; null is the formula's own. */
  | { kind: 'effect'; layer: FormulaKey | null; key: FormulaKey }
  | { kind: 'parameter'; layer: FormulaKey | null; effect: FormulaKey; key: FormulaKey }
  /** A property by its path, which holds ids. */
  | { kind: 'path'; layer: FormulaKey | null; key: string }

/** What a part of an expression stands for, as far as that shows without running it. */
type Meaning =
  | { is: 'comp' | 'findLayer' }
  | { is: 'layer' | 'findEffect' | 'findPath'; layer: FormulaKey | null }
  | { is: 'effect'; layer: FormulaKey | null; effect: FormulaKey }

const OWN: Meaning = { is: 'layer', layer: null }

function memberOf(meaning: Meaning, name: string): Meaning | null {
  if (meaning.is === 'comp') return name === 'layer' ? { is: 'findLayer' } : null
  if (meaning.is === 'effect') return name === 'param' ? meaning : null
  if (meaning.is !== 'layer') return null
  if (name === 'effect') return { is: 'findEffect', layer: meaning.layer }
  return name === 'prop' || name === 'property' ? { is: 'findPath', layer: meaning.layer } : null
}

/** Calling a part with a key: what is asked for, and what comes out of it. */
function call(meaning: Meaning, key: FormulaKey): { reference: FormulaReference; result: Meaning | null } | null {
  switch (meaning.is) {
    case 'findLayer':
      return { reference: { kind: 'layer', key }, result: { is: 'layer', layer: key } }
    case 'findEffect': {
      const { layer } = meaning
      return { reference: { kind: 'effect', layer, key }, result: { is: 'effect', layer, effect: key } }
    }
    case 'effect':
      return { reference: { kind: 'parameter', layer: meaning.layer, effect: meaning.effect, key }, result: null }
    case 'findPath':
      return typeof key === 'string' ? { reference: { kind: 'path', layer: meaning.layer, key }, result: null } : null
    default:
      return null
  }
}

const isOperator = (token: FormulaToken | undefined, operator: string) => token?.k === 'op' && token.v === operator

const QUOTED = /(["'])(?:\\[^]|(?!\1)[^\\])*\1/y

/**
 * Writes other names or numbers where a formula finds layers, effects and their parameters, also through variables that
 * hold them. What it puts together while it runs isn't seen. Formulas that can't be read stay as they are.
 */
export function mapFormulaReferences(source: string, map: (reference: FormulaReference) => FormulaKey): string {
  let tokens: FormulaToken[]
  try {
    tokens = tokenizeFormula(source)
  } catch {
    return source
  }
  const variables = new Map<string, Meaning>([
    ['thisComp', { is: 'comp' }],
    ['thisLayer', OWN],
    ['effect', { is: 'findEffect', layer: null }],
  ])
  let text = ''
  let end = 0

  const replaceKey = (token: FormulaToken, reference: FormulaReference) => {
    const key = map(reference)
    if (key === reference.key) return
    QUOTED.lastIndex = token.pos
    const old = token.k === 'str' ? QUOTED.exec(source)![0] : /^[\w.]+/.exec(source.slice(token.pos))![0]
    const quote = token.k === 'str' ? old[0] : undefined
    text += source.slice(end, token.pos) + (typeof key === 'string' ? quoteFormulaText(key, quote) : String(key))
    end = token.pos + old.length
  }

  for (let start = 0; start < tokens.length; start++) {
    const first = tokens[start]!
    let meaning = first.k === 'id' && !isOperator(tokens[start - 1], '.') ? (variables.get(first.v) ?? null) : null
    let next = start + 1
    while (meaning) {
      const [operator, token, closing] = [tokens[next], tokens[next + 1], tokens[next + 2]]
      if (isOperator(operator, '.') && token?.k === 'id') {
        meaning = memberOf(meaning, token.v)
        next += 2
      } else if (isOperator(operator, '(') && (token?.k === 'str' || token?.k === 'num') && isOperator(closing, ')')) {
        const called = call(meaning, token.v)
        if (called) replaceKey(token, called.reference)
        meaning = called?.result ?? null
        next += 3
      } else break
    }
    const [name, assignment] = [tokens[start - 2], tokens[start - 1]]
    if (!isOperator(assignment, '=') || name?.k !== 'id') continue
    if (meaning) variables.set(name.v, meaning)
    else variables.delete(name.v)
  }
  return text + source.slice(end)
}
