/**
 * Splits formula text into tokens for colouring, completion and help, and goes on where a parser
 * would give up. One global pattern cuts the text, its named groups decide the style, and
 * references to layers are looked up on the way. A second list without white space and comments
 * gives each name its left neighbour. Once that list is complete, a last pass marks indices as
 * axes on the very token objects that are returned.
 */
export type EditorTokenStyle =
  | 'comment'
  | 'string'
  | 'number'
  | 'keyword'
  | 'builtin'
  | 'function'
  | 'property'
  | 'variable'
  | 'operator'
  | 'bracket'
  | 'plain'
  | 'axisX'
  | 'axisY'
  | 'axisZ'

interface FormulaLayerInfo {
  readonly id: string
  readonly name: string
  readonly color: string
}

/** What layer references are looked up in. */
export interface FormulaLayers {
  /** From the top. */
  readonly layers: readonly FormulaLayerInfo[]
  /**
   * Null matches no layer, so `thisLayer` then has no name and no colour.
   */
  readonly ownLayerId: string | null
}

export interface TextToken {
  kind: 'text'
  from: number
  code: string
  style: EditorTokenStyle
}

export interface LayerToken {
  kind: 'layer'
  from: number
  code: string
  name: string
  /** Null when there is no such layer. */
  color: string | null
}

export type EditorToken = TextToken | LayerToken

export const FORMULA_EDITOR_KEYWORDS: ReadonlySet<string> = new Set([
  ...['const', 'let', 'var', 'if', 'else', 'return', 'function', 'for', 'while', 'do', 'break', 'continue'],
  ...['true', 'false', 'null', 'undefined', 'new', 'typeof', 'of', 'in'],
])

const FORMULA_EDITOR_BUILTINS: ReadonlySet<string> = new Set([
  ...['time', 'value', 'index', 'Math', 'Array', 'Object', 'Number', 'String', 'Boolean', 'thisComp'],
  ...['thisProperty', 'thisLayer', 'PI', 'inPoint', 'outPoint', 'numKeys', 'velocity', 'transform', 'position'],
  ...['scale', 'rotation', 'opacity', 'anchorPoint'],
])

/**
 * The position is the component's index, which serves `.y` and `[1]` alike.
 */
const AXIS_STYLES: readonly EditorTokenStyle[] = ['axisX', 'axisY', 'axisZ']
const NO_LAYERS: FormulaLayers = { layers: [], ownLayerId: null }

/**
 * Leaves the closing quote to its users: a layer reference insists on it, while a string token may
 * lack it or end in a lone backslash. Neither kind runs past its line.
 */
const OPEN_DOUBLE = /"(?:[^"\\\n]|\\.)*/.source
const OPEN_SINGLE = /'(?:[^'\\\n]|\\.)*/.source
/**
 * The lookahead keeps `thisLayers` an ordinary name.
 */
const LAYER_REFERENCE_PATTERN = String.raw`thisComp\s*\.\s*layer\(\s*(?<wanted>${OPEN_DOUBLE}"|${OPEN_SINGLE}'|\d+)\s*\)|thisLayer(?![\w$])`

/** Takes every character of every text: unlike the interpreter, it reads what is only half typed. */
const FORMULA_TOKEN_PATTERN = new RegExp(
  [
    `(?<layer>${LAYER_REFERENCE_PATTERN})`,
    /(?<comment>\/\/[^\n]*|\/\*[^]*?(?:\*\/|$))/.source,
    String.raw`(?<string>${OPEN_DOUBLE}["\\]?|${OPEN_SINGLE}['\\]?)`,
    /(?<number>\d+(?:\.\d+)?(?:e[+-]?\d+)?|\.\d+)/.source,
    /(?<name>[A-Za-z_$][\w$]*)(?=(?<call>\s*\()?)/.source,
    /(?<plain>\s+)/.source,
    /(?<bracket>[()[\]{},;])/.source,
    /[^\s\w$"'()[\]{},;./]+|[./]/.source,
  ].join('|'),
  'g',
)
/**
 * These groups are named like their styles. What matched none of them, and is no name or layer, is
 * an operator.
 */
const STYLED_GROUPS = ['comment', 'string', 'number', 'plain', 'bracket'] as const

export function isSignificant(token: EditorToken): boolean {
  return token.kind === 'layer' || (token.style !== 'plain' && token.style !== 'comment')
}

function styleOfName(name: string, isCall: boolean, isMember: boolean): EditorTokenStyle {
  // Comes first because any word may follow a dot: `.if` is a property, not a keyword. For names
  // other than x, y and z the index is -1, which finds no axis style and falls through to
  // `property`.
  if (isMember) return isCall ? 'function' : (AXIS_STYLES[['x', 'y', 'z'].indexOf(name)] ?? 'property')
  if (FORMULA_EDITOR_KEYWORDS.has(name)) return 'keyword'
  if (isCall) return 'function'
  return FORMULA_EDITOR_BUILTINS.has(name) ? 'builtin' : 'variable'
}

/** As the interpreter reads a text in quotes. */
function unquote(quoted: string): string {
  // `\n` and `\t` become a line break and a tab; any other escaped character stands for itself, so
  // `\"` gives `"`.
  return quoted.slice(1, -1).replaceAll(/\\(.)/g, (_, letter: string) => ({ n: '\n', t: '\t' })[letter] ?? letter)
}

function findReferenced(wanted: string | undefined, { layers, ownLayerId }: FormulaLayers) {
  const describe = (layer: FormulaLayerInfo | undefined, otherwise: string) => ({
    name: layer?.name ?? otherwise,
    color: layer?.color ?? null,
  })
  // The pattern captures nothing for `thisLayer`, which means the own layer.
  if (wanted === undefined)
    return describe(
      layers.find(({ id }) => id === ownLayerId),
      '',
    )
  // Layers are counted from 1, so `layer(2)` reads `layers[1]`. `layer(0)` finds nothing and is
  // shown as `#0`.
  if (/^\d/.test(wanted)) return describe(layers[Number(wanted) - 1], `#${wanted}`)
  const name = unquote(wanted)
  // A name wins over an id, and among equal names the topmost layer wins.
  return describe(layers.find((layer) => layer.name === name) ?? layers.find(({ id }) => id === name), name)
}

function canBeIndexed(token: EditorToken | undefined): boolean {
  // A layer reference can be indexed, the start of the text can't.
  if (token?.kind !== 'text') return token !== undefined
  return token.code === ')' || token.code === ']' || ['variable', 'property', 'builtin'].includes(token.style)
}

/** In `value[1]` the number means an axis; in `[0, 1]` it doesn't. */
function markAxes(significant: readonly EditorToken[]): void {
  for (const [index, token] of significant.entries()) {
    if (token.kind !== 'text' || !/^[012]$/.test(token.code)) continue
    // In `value[0] + [1]` the 0 follows `value[` and becomes `axisX`. Before the second bracket
    // stands `+`, so the 1 stays a number.
    const isIndex = significant[index - 1]?.code === '[' && significant[index + 1]?.code === ']'
    if (isIndex && canBeIndexed(significant[index - 2])) token.style = AXIS_STYLES[Number(token.code)]!
  }
}

/** The codes of the tokens add up to the text. */
export function scanFormulaTokens(text: string, layers = NO_LAYERS): EditorToken[] {
  const tokens: EditorToken[] = []
  const significant: EditorToken[] = []
  for (const { 0: code, index: from, groups = {} } of text.matchAll(FORMULA_TOKEN_PATTERN)) {
    // The call group is set by a lookahead, so the parenthesis is noticed here but still becomes a
    // token of its own.
    const style = groups['name']
      ? styleOfName(code, groups['call'] !== undefined, significant.at(-1)?.code === '.')
      : (STYLED_GROUPS.find((group) => groups[group]) ?? 'operator')
    const token: EditorToken = groups['layer']
      ? { kind: 'layer', from, code, ...findReferenced(groups['wanted'], layers) }
      : { kind: 'text', from, code, style }
    tokens.push(token)
    if (isSignificant(token)) significant.push(token)
  }
  // Has to wait for the loop to end, since an index is only known by the `]` after it.
  markAxes(significant)
  return tokens
}

/** Without regard to scope. */
export function declaredFormulaNames(text: string): string[] {
  const found = text.matchAll(/\b(?:const|let|var|function)\s+([A-Za-z_$][\w$]*)/g)
  // A name declared twice is listed once, at its first place.
  return [...new Set([...found].map((match) => match[1]!))]
}
