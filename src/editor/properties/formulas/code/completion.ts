import {
  type Completion,
  type CompletionContext,
  type CompletionResult,
  snippetCompletion,
} from '@codemirror/autocomplete'
import { FORMULA_BUILTINS } from '../../../../formulas/built-ins.ts'
import { FORMULA_MATH } from '../../../../formulas/formula-math.ts'
import { isFormulaFunction } from '../../../../formulas/formula-values.ts'
import { quoteFormulaText } from '../../../../formulas/quote-formula-text.ts'
import { FORMULA_IDENTIFIER_HELP } from '../../../../formulas/reference/identifier-help.ts'
import { FORMULA_MATH_HELP } from '../../../../formulas/reference/syntax-help.ts'
import { formulaLayers } from './decorations.ts'
import { declaredFormulaNames, FORMULA_EDITOR_KEYWORDS, scanFormulaTokens } from './scan-tokens.ts'

/** So many characters before the caret tell what is being typed. */
const LOOK_BACK = 300
const NAME_CHARACTERS = /^[\w$]*$/

function completionEntry(
  label: string,
  type: string,
  boost = 0,
  info = FORMULA_IDENTIFIER_HELP.get(label),
): Completion {
  return { label, type, boost, info, ...((type === 'function' || type === 'method') && { detail: '()' }) }
}

const CALLABLE_NAMES: ReadonlySet<string> = new Set([
  ...['layer', 'effect', 'toComp', 'fromComp', 'toCompFromParent', 'fromCompToParent', 'valueAtTime', 'key', 'wiggle'],
  ...['loopOut', 'loopIn', 'random', 'noise', 'seedRandom', 'posterizeTime', 'timeToFrames', 'framesToTime'],
])

const MATH_COMPLETIONS = [...FORMULA_MATH_HELP].map(([name, help]) =>
  completionEntry(name, isFormulaFunction(FORMULA_MATH.get(name)) ? 'function' : 'constant', 0, help),
)

const GROUP_COMPLETIONS: ReadonlyMap<string, readonly Completion[]> = new Map([
  ['Math', MATH_COMPLETIONS],
  ['Array', [completionEntry('isArray', 'function')]],
  ['Object', ['keys', 'values', 'entries'].map((name) => completionEntry(name, 'function'))],
])

const MEMBER_COMPLETIONS = [
  ...['layer', 'numLayers', 'width', 'height', 'duration', 'frameDuration', 'frameRate', 'name', 'index', 'position'],
  ...['rotation', 'scale', 'opacity', 'anchorPoint', 'transform', 'effect', 'parent', 'hasParent', 'inPoint'],
  ...['outPoint', 'startTime', 'toComp', 'fromComp', 'toCompFromParent', 'fromCompToParent', 'value', 'localValue'],
  ...['valueAtTime', 'velocity', 'numKeys', 'key', 'wiggle', 'loopOut', 'loopIn', 'enabled', 'active', 'x', 'y'],
  'length',
].map((name) => completionEntry(name, CALLABLE_NAMES.has(name) ? 'method' : 'property'))

const HOST_NAMES = [
  ...['value', 'time', 'index', 'thisComp', 'thisLayer', 'thisProperty', 'inPoint', 'outPoint', 'position'],
  ...['rotation', 'scale', 'opacity', 'anchorPoint', 'transform', 'effect', 'toComp', 'fromComp', 'toCompFromParent'],
  ...['fromCompToParent', 'valueAtTime', 'velocity', 'numKeys', 'key', 'wiggle', 'loopOut', 'loopIn', 'random'],
  ...['noise', 'seedRandom', 'posterizeTime', 'timeToFrames', 'framesToTime'],
]

const snippet = (label: string, detail: string, template: string, type = 'keyword') =>
  snippetCompletion(template, { label, detail, type })

const SNIPPET_COMPLETIONS = [
  snippet('if', 'block', 'if (${condition}) {\n\t${}\n}'),
  snippet('ifelse', 'if / else', 'if (${condition}) {\n\t${}\n} else {\n\t\n}'),
  snippet('forof', 'for...of', 'for (const ${item} of ${array}) {\n\t${}\n}'),
  snippet('fori', 'counted loop', 'for (let ${i} = 0; ${i} < ${count}; ${i}++) {\n\t${}\n}'),
  snippet('function', 'declaration', 'function ${name}(${params}) {\n\t${}\n}'),
  snippet('const', 'declaration', 'const ${name} = ${value}'),
  snippet('layerref', 'thisComp.layer("…")', 'thisComp.layer("${name}")', 'function'),
]

const GLOBAL_COMPLETIONS = [
  ...HOST_NAMES.map((name) => completionEntry(name, CALLABLE_NAMES.has(name) ? 'function' : 'variable', 2)),
  ...[...FORMULA_BUILTINS].map(([name, value]) =>
    completionEntry(name, isFormulaFunction(value) ? 'function' : 'namespace', 1),
  ),
  // These two are coloured, but the language has no use for them.
  ...[...FORMULA_EDITOR_KEYWORDS]
    .filter((word) => word !== 'new' && word !== 'in')
    .map((word) => completionEntry(word, 'keyword', -1)),
  ...SNIPPET_COMPLETIONS,
]

function completeLayerName({ state, pos }: CompletionContext, before: string): CompletionResult | null {
  const { layers } = state.facet(formulaLayers)
  const [, quote, typed = ''] = /\blayer\(\s*(["'])((?:(?!\1)[^\\\n]|\\.)*)$/.exec(before) ?? []
  if (quote) {
    const options = layers.map(({ name }) => ({
      label: name,
      type: 'variable',
      detail: 'layer',
      apply: quoteFormulaText(name, quote).slice(1, -1),
    }))
    return { from: pos - typed.length, options, validFor: /^[^"'\\\n]*$/ }
  }
  if (!/\blayer\(\s*$/.test(before)) return null
  const options = layers.map(({ name }, index) => ({
    label: `"${name}"`,
    type: 'variable',
    detail: `layer ${index + 1}`,
    apply: quoteFormulaText(name),
  }))
  return { from: pos, options }
}

function endsInCommentOrString(text: string): boolean {
  const last = scanFormulaTokens(text).at(-1)
  if (last?.kind !== 'text') return false
  if (last.style === 'comment') return !/^\/\*[^]*\*\/$/.test(last.code)
  return last.style === 'string' && !/^(["'])(?:[^\\]|\\.)*\1$/.test(last.code)
}

function completeMember({ pos }: CompletionContext, before: string): CompletionResult | null {
  const [, owner, typed = ''] = /([A-Za-z_$][\w$]*|[)\]])\s*\.\s*([A-Za-z_$][\w$]*)?$/.exec(before) ?? []
  if (!owner) return null
  return {
    from: pos - typed.length,
    options: GROUP_COMPLETIONS.get(owner) ?? MEMBER_COMPLETIONS,
    validFor: NAME_CHARACTERS,
  }
}

function completeWord({ state, pos, explicit }: CompletionContext, before: string): CompletionResult | null {
  const typed = /[\w$]*$/.exec(before)![0]
  if (typed === '' ? !explicit : /^\d/.test(typed)) return null
  const declared = declaredFormulaNames(state.doc.toString())
  const locals = declared.filter((name) => name !== typed).map((label) => ({ label, type: 'variable', boost: 3 }))
  return {
    from: pos - typed.length,
    options: [...locals, ...GLOBAL_COMPLETIONS],
    // A name is left out only for as long as it is typed in full.
    validFor: (text) => NAME_CHARACTERS.test(text) && !declared.includes(text) && !declared.includes(typed),
  }
}

export function formulaCompletionSource(context: CompletionContext): CompletionResult | null {
  const text = context.state.sliceDoc(0, context.pos)
  const before = text.slice(-LOOK_BACK)
  const layerNames = completeLayerName(context, before)
  if (layerNames || endsInCommentOrString(text)) return layerNames
  return completeMember(context, before) ?? completeWord(context, before)
}
