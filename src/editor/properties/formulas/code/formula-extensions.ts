/*
 * Bundles everything that turns a plain CodeMirror editor into a formula editor: gutters, folding,
 * indentation, completion, live checking, hover help, keys, theme and clipboard handling.
 * Extensions for the syntax come from the neighbouring modules and are only put together here.
 * Tooltips of all formula editors share one element under the body, made when the first editor
 * needs it.
 */
import { acceptCompletion, autocompletion, closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import {
  bracketMatching,
  foldGutter,
  foldKeymap,
  foldService,
  indentOnInput,
  indentService,
  indentUnit,
} from '@codemirror/language'
import { lintKeymap } from '@codemirror/lint'
import { highlightSelectionMatches, selectNextOccurrence } from '@codemirror/search'
import { EditorState, type Extension } from '@codemirror/state'
import {
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  placeholder,
  rectangularSelection,
  tooltips,
} from '@codemirror/view'
import { formulaFoldService, formulaIndentService } from './brackets.ts'
import { codeEditorClipboardHandlers } from './code-editor-clipboard.ts'
import { formulaCompletionSource } from './completion.ts'
import { formulaDecorations } from './decorations.ts'
import { formulaHoverHelp } from './hover-help.ts'
import { formulaLinter } from './live-check.ts'
import { formulaEditorTheme } from './theme.ts'

/**
 * CodeMirror's generic commands look these up by name. The `indentOnInput` pattern indents a line
 * again once it holds nothing but a closing bracket, and `$` in `wordChars` keeps a name like `$a`
 * one word.
 */
const LANGUAGE_DATA = {
  commentTokens: { line: '//', block: { open: '/*', close: '*/' } },
  closeBrackets: { brackets: ['(', '[', '{', "'", '"'] },
  indentOnInput: /^\s*[)\]}]$/,
  wordChars: '$',
}

let layer: HTMLElement | undefined

/** Outside the panels, which would cut lists and help off. */
function tooltipLayer(): HTMLElement {
  // Made again if something has taken the old one out of the document, as tooltips in a detached
  // element would not show.
  if (layer?.isConnected) return layer
  layer = document.createElement('div')
  // Without any size of its own the layer covers nothing and catches no clicks.
  layer.style.cssText = 'position: fixed; top: 0; left: 0; width: 0; height: 0; z-index: 1000'
  return document.body.appendChild(layer)
}

/** The content policy refuses style sheets without it. */
function pageNonce(): string {
  // Read as a property, because browsers can blank the attribute of the same name once the element
  // is in the page.
  return document.querySelector<HTMLElement>('meta[property="csp-nonce"]')?.nonce ?? ''
}

/** Makes a code editor one for formulas. */
export function formulaExtensions(): Extension {
  // Key bindings are tried in this order until one handles the key. So Backspace between a fresh
  // pair of brackets reaches `closeBracketsKeymap` before the default deletion, and Tab accepts an
  // open completion first and indents only when there is none to accept.
  return [
    EditorView.cspNonce.of(pageNonce()),
    EditorView.lineWrapping,
    lineNumbers(),
    foldGutter({ openText: '▾', closedText: '▸' }),
    highlightActiveLine(),
    highlightActiveLineGutter(),
    history(),
    drawSelection(),
    dropCursor(),
    EditorState.allowMultipleSelections.of(true),
    EditorState.tabSize.of(2),
    indentUnit.of('  '),
    indentOnInput(),
    indentService.of(formulaIndentService),
    foldService.of(formulaFoldService),
    bracketMatching(),
    closeBrackets(),
    autocompletion({ override: [formulaCompletionSource] }),
    EditorView.clickAddsSelectionRange.of((event) => event.altKey),
    rectangularSelection(),
    highlightSelectionMatches(),
    formulaLinter,
    formulaHoverHelp(),
    tooltips({ parent: tooltipLayer() }),
    placeholder('value'),
    EditorState.languageData.of(() => [LANGUAGE_DATA]),
    keymap.of([
      ...closeBracketsKeymap,
      ...defaultKeymap,
      { key: 'Mod-d', run: selectNextOccurrence, preventDefault: true },
      ...historyKeymap,
      ...foldKeymap,
      ...lintKeymap,
      { key: 'Tab', run: acceptCompletion },
      indentWithTab,
    ]),
    formulaEditorTheme,
    formulaDecorations,
    codeEditorClipboardHandlers,
  ]
}
