/*
 * Paints a formula by turning scanner tokens into inline-styled CodeMirror marks. Layer data
 * enters through a facet, so a change to the text or to the layers recomputes the set. Each token
 * is given a look string, which is exchanged for a mark from a cache that all editors on the page
 * share.
 */
import { Facet, RangeSetBuilder, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view'
import { formulaBracketMap } from './brackets.ts'
import { type FormulaLayers, type LayerToken, scanFormulaTokens } from './scan-tokens.ts'
import { bracketLook, styleLook, tokenLook } from './token-looks.ts'

/** The layers that colours, completion and help go by. */
export const formulaLayers = Facet.define<FormulaLayers, FormulaLayers>({
  combine: ([layers]) => layers ?? { layers: [], ownLayerId: null },
})

const marks = new Map<string, Decoration>()

function markOf(look: string): Decoration {
  // The look string itself is the key, so tokens that look alike reuse one mark.
  if (!marks.has(look)) marks.set(look, Decoration.mark({ attributes: { style: look } }))
  return marks.get(look)!
}

/** Only the name or number takes the layer's colour. */
function piecesOf(token: LayerToken): [code: string, look: string][] {
  // Splits `thisComp.layer(2)` into `thisComp`, `.`, `layer`, `(`, `2` and `)`. A bare `thisLayer`
  // doesn't match and stays one piece.
  const pieces = /^(thisComp)(\s*\.\s*)(layer)(\(\s*)(.*\S)(\s*\))$/s.exec(token.code)
  if (!pieces) return [[token.code, tokenLook(token)]]
  const call = (['builtin', 'operator', 'function', 'bracket'] as const).map(styleLook)
  return [...call, tokenLook(token), styleLook('bracket')].map((look, index) => [pieces[index + 1]!, look])
}

function buildFormulaDecorations(document: Text, layers: FormulaLayers): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>()
  const brackets = formulaBracketMap(document)
  for (const token of scanFormulaTokens(document.toString(), layers)) {
    let { from } = token
    if (token.kind === 'layer') {
      // The first argument is read before the second moves `from` on, so each piece starts where
      // the last one ended and the builder gets its ranges in order.
      for (const [code, look] of piecesOf(token)) builder.add(from, (from += code.length), markOf(look))
    } else if (token.style !== 'plain') {
      const bracket = brackets.get(from)
      builder.add(from, from + token.code.length, markOf(bracket ? bracketLook(bracket.depth) : tokenLook(token)))
    }
  }
  return builder.finish()
}

/** Formulas are short, so each change colours the whole text anew. */
export const formulaDecorations = EditorView.decorations.compute(['doc', formulaLayers], (state) =>
  buildFormulaDecorations(state.doc, state.facet(formulaLayers)),
)
