/*
 * Finds the token under the pointer and explains it in a small tooltip. A hover gives a document
 * position, the text is scanned anew, and the token's kind and style decide which helper words the
 * title, kind and body. Helpers for names and brackets also look at the tokens before or at the
 * bracket map, since the code alone doesn't tell a member from a local. The result keeps its
 * token, so the tooltip can span it and wear its colour.
 */
import type { EditorState, Extension, Text } from '@codemirror/state'
import { EditorView, hoverTooltip, type Tooltip } from '@codemirror/view'
import { FORMULA_MATH } from '../../../../formulas/formula-math.ts'
import { FORMULA_IDENTIFIER_HELP } from '../../../../formulas/reference/identifier-help.ts'
import {
  FORMULA_KEYWORD_HELP,
  FORMULA_MATH_HELP,
  FORMULA_OPERATOR_HELP,
} from '../../../../formulas/reference/syntax-help.ts'
import { formulaBracketMap } from './brackets.ts'
import { formulaLayers } from './decorations.ts'
import {
  declaredFormulaNames,
  type EditorToken,
  type EditorTokenStyle,
  isSignificant,
  type LayerToken,
  scanFormulaTokens,
  type TextToken,
} from './scan-tokens.ts'
import { tokenLook } from './token-looks.ts'

interface Help {
  title: string
  kind: string
  body: string
}

/**
 * Counts the ellipsis: a longer string is cut to 39 characters plus `…`.
 */
const MAX_TITLE_LENGTH = 40
/** A hand that clicks isn't quite still. */
const LEAST_MOVE_PX = 4

/**
 * Styles left out here fall back to `name`. The axis styles are needed for members such as `.x`,
 * which pass through `nameHelp`.
 */
const HOVER_KIND_LABELS: Partial<Record<EditorTokenStyle, string>> = {
  variable: 'variable',
  keyword: 'keyword',
  builtin: 'built-in',
  function: 'function',
  property: 'property',
  axisX: 'component',
  axisY: 'component',
  axisZ: 'component',
}

function layerHelp({ code, name, color }: LayerToken): Help {
  // `name` is empty when the own layer isn't among the layers, and then the part in brackets drops
  // out.
  if (code === 'thisLayer') {
    return { title: code, kind: 'layer', body: `${FORMULA_IDENTIFIER_HELP.get(code)}${name && ` (“${name}”)`}` }
  }
  // A null colour is how the scanner reports a failed lookup. The name is then what was asked for,
  // such as `#3` for `layer(3)`.
  const body = color === null ? `No layer “${name}” in this composition.` : `Reference to the layer “${name}”.`
  return { title: name || 'Layer', kind: 'layer', body }
}

function bracketHelp({ code: title, from }: TextToken, document: Text): Help {
  if (title === ',') return { title, kind: 'separator', body: 'Separates arguments or items.' }
  if (title === ';') return { title, kind: 'separator', body: 'Ends a statement.' }
  const bracket = formulaBracketMap(document).get(from)
  // Compared with undefined because 0 is a valid match position. A bracket that the map doesn't
  // hold ends up here too.
  if (bracket?.match === undefined) return { title, kind: 'bracket', body: 'Unmatched bracket.' }
  const partner = bracket.isOpening ? 'closing' : 'opening'
  return {
    title,
    kind: 'bracket',
    body: `Matches the ${partner} bracket on line ${document.lineAt(bracket.match).number}.`,
  }
}

function nameHelp({ code: title, style }: TextToken, before: readonly EditorToken[], document: Text): Help {
  const kind = HOVER_KIND_LABELS[style] ?? 'name'
  // `before` has no white space or comments in it, so `Math . sin` is recognised like `Math.sin`.
  const isMember = before.at(-1)?.code === '.'
  // Members of `Math` are settled before anything else, so that `Math.random` is called
  // unavailable instead of a plain member.
  if (isMember && before.at(-2)?.code === 'Math') {
    return {
      title: `Math.${title}`,
      kind: typeof FORMULA_MATH.get(title) === 'number' ? 'constant' : 'function',
      body: FORMULA_MATH_HELP.get(title) ?? `Math.${title} is not available.`,
    }
  }
  if (style === 'keyword') return { title, kind, body: FORMULA_KEYWORD_HELP.get(title) ?? 'Keyword.' }
  // Asked before the built-ins, because a declaration hides them: in `let time = 1; time` the last
  // word is the local. After a dot a name can't mean a local, so members skip this.
  if (!isMember && declaredFormulaNames(document.toString()).includes(title)) {
    return { title, kind: 'local', body: 'Declared in this formula.' }
  }
  const body = FORMULA_IDENTIFIER_HELP.get(title)
  if (body) return { title, kind, body }
  if (isMember) return { title: `.${title}`, kind, body: 'Member of the value on its left.' }
  return { title, kind: 'unknown', body: 'Not a built-in or a name declared in this formula.' }
}

function textHelp(token: TextToken, before: readonly EditorToken[], document: Text): Help | null {
  const { code, style } = token
  switch (style) {
    case 'plain':
      return null
    case 'comment':
      return { title: 'Comment', kind: style, body: 'Ignored when the formula runs.' }
    case 'string': {
      const title = code.length > MAX_TITLE_LENGTH ? `${code.slice(0, MAX_TITLE_LENGTH - 1)}…` : code
      // A lone opening quote has length 1, and the lower bound keeps its count at 0 instead of -1.
      return { title, kind: style, body: `Text, ${Math.max(0, code.length - 2)} characters.` }
    }
    case 'number':
      return { title: code, kind: style, body: `Number: ${Number(code)}.` }
    case 'bracket':
      return bracketHelp(token, document)
    case 'operator':
      return { title: code, kind: style, body: FORMULA_OPERATOR_HELP.get(code) ?? 'Operator.' }
    default:
      // Everything else is a name, except an index that the scanner marked as an axis. In
      // `value[1]` the code is `1` and the style `axisY`, whose last letter gives "Reads the Y
      // component."
      if (!/^\d/.test(code)) return nameHelp(token, before, document)
      return { title: `[${code}]`, kind: 'component', body: `Reads the ${style.at(-1)} component.` }
  }
}

/** Of the token that the character at this offset belongs to; null for white space. */
export function formulaHelpAt(state: EditorState, offset: number): (Help & { token: EditorToken }) | null {
  const tokens = scanFormulaTokens(state.doc.toString(), state.facet(formulaLayers))
  // The end is exclusive, so an offset between two tokens belongs to the right one, and one at the
  // end of the text finds nothing: the index is -1 and `token` undefined.
  const index = tokens.findIndex(({ from, code }) => from <= offset && offset < from + code.length)
  const token = tokens[index]
  if (!token) return null
  const help =
    token.kind === 'layer' ? layerHelp(token) : textHelp(token, tokens.slice(0, index).filter(isSignificant), state.doc)
  return help && { ...help, token }
}

function element(className: string, ...children: (Node | string)[]): HTMLElement {
  const made = document.createElement('div')
  made.className = className
  made.append(...children)
  return made
}

function hoverSource({ state }: EditorView, position: number, side: -1 | 1): Tooltip | null {
  // A negative side means that the pointer is on the character before the position, so that
  // character is looked up.
  const help = formulaHelpAt(state, side < 0 ? position - 1 : position)
  if (!help) return null
  const { token } = help
  function create() {
    const title = element('cm-help-title', help!.title)
    title.style.cssText = tokenLook(token)
    const head = element('cm-help-head', title, element('cm-help-kind', help!.kind))
    return { dom: element('cm-help', head, help!.body) }
  }
  return { pos: token.from, end: token.from + token.code.length, above: true, create }
}

/** Explains what the pointer rests on. After a press it waits for the next move: the user reads and types there. */
export function formulaHoverHelp(): Extension {
  // Belongs to one call of this function, so a press in one editor doesn't silence the help of
  // another that has its own extensions.
  let press: MouseEvent | null = null
  return [
    EditorView.domEventObservers({
      mousedown: (event) => void (press = event),
      mousemove({ clientX, clientY }) {
        // Measured from the place of the press, not from the last move, so slow movement adds up
        // until help is allowed again.
        if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) >= LEAST_MOVE_PX) press = null
      },
    }),
    hoverTooltip((...place) => (press ? null : hoverSource(...place)), { hideOnChange: true }),
  ]
}
