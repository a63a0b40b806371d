/*
 * Checks the parts of the formula language support without a browser page: scanning, completion,
 * hover help, indentation and folding. Most cases are table rows, in which a marker in the text
 * stands for the caret or pointer. A helper turns such a text into an editor state with two known
 * layers and the marker's offset.
 */
import { CompletionContext } from '@codemirror/autocomplete'
import { IndentContext } from '@codemirror/language'
import { EditorState } from '@codemirror/state'
import { expect, it } from 'vitest'
import { formulaFoldService, formulaIndentService } from './brackets.ts'
import { formulaCompletionSource } from './completion.ts'
import { formulaLayers } from './decorations.ts'
import { formulaHelpAt } from './hover-help.ts'
import { isSignificant, scanFormulaTokens } from './scan-tokens.ts'

/**
 * The ids differ from the names, which lets a row look a layer up by either. The quotes in the
 * second name test escaping.
 */
const layers = ['Logo', 'Say "hi"'].map((name) => ({ id: `id of ${name}`, name, color: 'red' }))

/** "‸" marks the place that is asked about. */
function at(marked: string): [EditorState, number] {
  // Taking the marker out doesn't move what stands before it, so its index in the marked text is
  // also the offset in the document.
  return [
    EditorState.create({
      doc: marked.replace('‸', ''),
      extensions: formulaLayers.of({ layers, ownLayerId: 'id of Logo' }),
    }),
    marked.indexOf('‸'),
  ]
}

// Half typed text must survive too. In the last row the string ends at the dangling backslash, the
// line break is white space, and `é` counts as an operator because names are ASCII only.
it.each([
  ['value[0] + [1]', 'builtin bracket axisX bracket operator bracket number bracket'],
  ['a.z.x ().if', 'variable operator axisZ operator function bracket bracket operator property'],
  ['thisComp . layer( 2 )[2]', 'layer bracket axisZ bracket'],
  ['if (1.5e3) "thisLayer" // thisLayer (', 'keyword bracket number bracket string'],
  ['thisLayers /* open', 'variable'],
  ['"half\\\né', 'string operator'],
])('%s is read as %s', (text, styles) => {
  const tokens = scanFormulaTokens(text)
  expect(tokens.map(({ code }) => code).join('')).toBe(text)
  expect(
    tokens
      .filter(isSignificant)
      .map((token) => (token.kind === 'text' ? token.style : token.kind))
      .join(' '),
  ).toBe(styles)
})

// The columns are the marked text, an entry that must be offered, and one that must not. Null in
// the second means that the source gives no result at all.
it.each<[string, string | null, string?]>([
  ['let speed = 2; sp‸', 'speed'],
  ['let speed = 2; speed‸', 'wiggle', 'speed'],
  ['i‸', 'index', 'in'],
  ['Math.‸', 'hypot', 'position'],
  ['foo() . po‸', 'position', 'hypot'],
  ['thisComp.layer("S‸")', 'Say \\"hi\\"'],
  ["thisComp.layer('‸", 'Say "hi"'],
  ['thisComp.layer(‸)', '"Logo"'],
  ['/* a */ ti‸', 'time'],
  ['// ti‸', null],
  ['"a\\" ti‸', null],
  ['2e‸', null],
  ['1 + ‸', null],
])('at %s offers %s', (marked, offered, notOffered) => {
  // `apply` is what gets inserted, and it can differ from the label, as with the escaped quotes in
  // `Say \"hi\"`.
  const texts = formulaCompletionSource(new CompletionContext(...at(marked), false))?.options.map(
    ({ apply, label }) => apply ?? label,
  )
  // A missing result becomes `[null]`, so an empty list of options would not pass for it.
  expect(texts ?? [null]).toContain(offered)
  expect(texts ?? []).not.toContain(notOffered)
})

// A part of the help text is enough to pass.
it.each([
  ['‸linear(1)', 'Example: linear(time, 0, 2, 0, 100)'],
  ['let time = 1; ‸time', 'Declared in this formula.'],
  ['Math.‸random()', 'Math.random is not available.'],
  ['‸thisComp.layer(3)', 'No layer “#3” in this composition.'],
  ['‸thisComp.layer("Say \\"hi\\"")', 'Reference to the layer “Say "hi"”.'],
  ['‸thisComp.layer("id of Logo")', 'Reference to the layer “Logo”.'],
  ['‸thisLayer', '(“Logo”)'],
  ['f‸(")",\n1)', 'Matches the closing bracket on line 2.'],
  ['[1‸)', 'Unmatched bracket.'],
  ['value[‸1]', 'Reads the Y component.'],
  ['‸toString', 'Not a built-in'],
])('at %s helps with %s', (marked, body) => {
  expect(formulaHelpAt(...at(marked))?.body).toContain(body)
})

it('indents one level for each line that leaves brackets open, and folds between brackets', () => {
  // Three brackets opened on one line indent by one level, not three. A line that starts with the
  // closing bracket goes back to the level of its opener.
  const indents = ['f([{\n‸a', 'if (a) {\nf(\n‸b)}', 'if (a) {\n‸  }', 'f(a)\n‸b'].map((marked) => {
    const [state, position] = at(marked)
    return formulaIndentService(new IndentContext(state), position)
  })
  expect(indents).toEqual([2, 4, 0, 0])
  // The fold runs from just after `{` at 7 to just before `}` at 11, so both brackets stay in
  // view.
  expect(formulaFoldService(at('if (x) {\n1\n}')[0], 0, 8)).toEqual({ from: 8, to: 11 })
})
