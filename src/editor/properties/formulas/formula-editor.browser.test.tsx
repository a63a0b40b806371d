/*
 * Drives the mounted formula editor with real keys and pointer in a browser and compares what the
 * store holds with what the editor shows. Two shape layers are selected together, and the editor
 * belongs to `a`, so typing should reach `b` as well. The tests cover when text is stored, how
 * undo and Escape take it back, changes from outside, the clipboard, menus, hover help, resizing,
 * presets and the skill export.
 */
import { EditorView } from '@codemirror/view'
import { strFromU8, unzipSync } from 'fflate'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import {
  createMemorySettings,
  createPageSettings,
  replaceSettingsStorage,
  settingsStorage,
} from '../../../base/settings-storage.ts'
import type { FormulaModifier } from '../../../document/records/property-types.ts'
import { registerCommandHandler } from '../../commands/command-handlers.ts'
import { installFileKeys } from '../../commands/file-keys.ts'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { isUndoBatchOpen } from '../../state/undo-history.ts'
import { FormulaEditor } from './formula-editor.tsx'
import { readFormulaPresets, saveFormulaPreset } from './presets/formula-presets.ts'
import { pendingFormulaCaret } from './property-picks.ts'

const PATH = 'transform.rotation'
const PRESETS = 'quorvel.formula.customPresets'
/**
 * Reads the store on each call, so it never hands out a modifier from before a change.
 */
const formulaOf = (id: string) => layerNamed(id).transform.rotation.modifiers![0] as FormulaModifier
const stored = () => ['a', 'b'].map((id) => formulaOf(id).expression)
/**
 * Writes past the editor, as a change from elsewhere would.
 */
const store = (id: string, expression: string) => actions.updateModifier(id, PATH, formulaOf(id).id, { expression })
const field = () => document.querySelector<HTMLElement>('[aria-label="Formula expression"]')!
/**
 * The text in the editor, which differs from the stored one while it doesn't compile.
 */
const shown = () => EditorView.findFromDOM(field())!.state.doc.toString()
const labelled = (name: string) => page.getByLabelText(name, { exact: true })
const item = (name: string | RegExp) => page.getByRole('menuitem', { name, exact: true })

let restoreSettings: () => void
// The two layers start with different formulas, `value` in `a` and `time` in `b`, so a test can
// tell whether each gets its own back. The click at the end puts the caret into the field, which
// the tests rely on when they type straight away.
beforeEach(async () => {
  restoreSettings = replaceSettingsStorage(createMemorySettings())
  openTestComp([testLayer('shape', 'a'), testLayer('shape', 'b')])
  for (const id of ['a', 'b']) actions.addModifier(id, PATH, 'formula')
  store('b', 'time')
  actions.selectLayers(['b', 'a'])
  mount(
    <div style={{ width: 300 }}>
      <FormulaEditor layerId="a" path={PATH} modifierId={formulaOf('a').id} />
      <ContextMenu />
    </div>,
  )
  await mouse.click(field())
})
// Unmounts while the settings of the test are still in place, then puts the former ones back.
afterEach(() => {
  unmount()
  restoreSettings()
  vi.unstubAllGlobals()
})

it('stores what compiles at once and the rest on leaving, as one undo step', async () => {
  // Others may edit while the caret only rests here.
  expect(isUndoBatchOpen()).toBe(false)
  await userEvent.keyboard(' + 1')
  expect(stored()).toEqual(['value + 1', 'value + 1'])
  // `value + 1*` doesn't compile, so the store keeps the last text that did.
  await userEvent.keyboard('*')
  await expect.element(labelled('1 formula issue')).toBeVisible()
  expect(stored()[0]).toBe('value + 1')
  // Ctrl+Enter leaves the field and stores the unfinished text. The 9 typed after it must not
  // arrive.
  await userEvent.keyboard('{Control>}{Enter}{/Control}9')
  expect([stored()[0], shown()]).toEqual(['value + 1*', 'value + 1*'])
  // A single undo covers both layers and all that was typed, the unfinished end included.
  actions.undo()
  expect([...stored(), shown()]).toEqual(['value', 'time', 'value'])
})

it('stores what is typed before a key saves the project', async () => {
  const saved: string[] = []
  // Records what is stored at the very moment of saving, not afterwards.
  const endings = [installFileKeys(), registerCommandHandler('file.save', () => saved.push(stored()[0]!))]
  // Mounted again so that the file keys are installed before this editor. The text must be stored
  // in time even though their listener was there first.
  unmount()
  mount(<FormulaEditor layerId="a" path={PATH} modifierId={formulaOf('a').id} />)
  await mouse.click(field())
  // `value*` doesn't compile, so only leaving the field can have stored it.
  await userEvent.keyboard('*{Control>}s{/Control}')
  endings.forEach((end) => end())
  expect(saved).toEqual(['value*'])
  expect(document.activeElement).not.toBe(field())
})

it('says under the pointer what is wrong, which Escape takes away before it takes back what was typed', async () => {
  await userEvent.keyboard('*')
  const badge = labelled('1 formula issue')
  await expect.element(badge).toBeVisible()
  await mouse.moveTo(badge.element())
  const issue = () => document.querySelector('[role="tooltip"]')
  await expect.poll(() => issue()?.textContent).toMatch(/^Formula issues 1./)
  // The first Escape only closes the tooltip, and the text has to stay.
  await userEvent.keyboard('{Escape}')
  await expect.poll(issue).toBeNull()
  expect(shown()).toBe('value*')
})

it('gives each selected layer its own formula back on Escape, as if nothing had been typed', async () => {
  // ` + 1` has compiled and gone to both layers by the time Escape is pressed, so `b` must get
  // `time` back and not the text of `a`.
  await userEvent.keyboard(' + 1 *{Escape}')
  expect([...stored(), shown()]).toEqual(['value', 'time', 'value'])
  expect(document.activeElement).not.toBe(field())
  // Typing and Escape leave no undo step behind. This undo therefore reaches the setup's own
  // change of `b` from `value` to `time`.
  actions.undo()
  expect(stored()).toEqual(['value', 'value'])
})

it('takes changes from elsewhere until something is typed', async () => {
  store('a', '12')
  expect(shown()).toBe('12')
  // From here on the editor holds text of its own, so the 7 from outside isn't shown, and leaving
  // the field stores `123` over it.
  await userEvent.keyboard('{End}3')
  store('a', '7')
  field().blur()
  expect([shown(), stored()[0]]).toEqual(['123', '123'])
})

const UNDO = '{Control>}z{/Control}'

// Each row has a name, a change, the text shown after it, and the text that one undo inside the
// field must bring back.
it.each<[string, () => Promise<unknown>, string, string]>([
  ['a revert by Escape', () => userEvent.keyboard(' + 1;{Enter}7{Escape}'), 'value', 'value + 1;\n7'],
  [
    'a change from elsewhere',
    async () => {
      await userEvent.keyboard(' * 20')
      // The field is left first, since a change from outside is not taken while typed text is
      // pending.
      field().blur()
      store('a', '50 + 3')
    },
    '50 + 3',
    'value * 20',
  ],
  [
    'undo and redo outside',
    async () => {
      // Leaving the field closes the typing into one step, which the undo and redo of the store
      // then take back and bring again.
      await userEvent.keyboard(' * 20{Control>}{Enter}{/Control}')
      actions.undo()
      actions.redo()
    },
    'value * 20',
    'value',
  ],
  [
    'a picked property',
    async () => {
      await userEvent.keyboard(' + ')
      // Position 8 is the end of `value + `. It is set before the expression changes, so that it
      // is waiting when the new text arrives.
      pendingFormulaCaret.set({ caret: { modifierId: formulaOf('a').id, pos: 8 } })
      store('a', 'value + transform.rotation')
    },
    'value + transform.rotation',
    'value + ',
  ],
])('takes back %s with its own undo', async (_what, change, after, before) => {
  await change()
  expect(shown()).toBe(after)
  // Some of the changes leave the field, and its own undo needs the focus.
  field().focus()
  await userEvent.keyboard(UNDO)
  expect(shown()).toBe(before)
})

it('cuts and pastes whole lines, by menu and by keys alike', async () => {
  store('a', '1;\n2;\n3')
  // Moves to the last line without selecting anything, which is what makes cut and copy take whole
  // lines.
  await userEvent.keyboard('{Control>}{End}{/Control}')
  field().dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
  await item(/^Cut Line/).click()
  // The line break before the last line goes with it, and the caret ends up on `2;`.
  expect(stored()[0]).toBe('1;\n2;')
  await userEvent.keyboard('{Control>}v{/Control}')
  // A whole line is pasted above the one with the caret, not into it.
  expect(shown()).toBe('1;\n3\n2;')
  await userEvent.keyboard('{Control>}c{/Control}')
  field().dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
  await item(/^Paste/).click()
  // Polled because pasting from the menu may finish after the click.
  await expect.poll(shown).toBe('1;\n3\n2;\n2;')
})

it('wraps the selection in a building block and keeps it selected', async () => {
  // Selects just the `25`, so only that part of the formula should be wrapped.
  await userEvent.keyboard(' + 25{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}')
  await labelled('Insert expression building block').click()
  await item('Interpolation').hover()
  await item('Clamp').click()
  expect(stored()[0]).toBe('value + clamp((25), 0, 1)')
  // Typing replaces a selection, so the 7 in place of 25 shows that the number was still selected.
  await userEvent.keyboard('7')
  expect(stored()[0]).toBe('value + clamp((7), 0, 1)')
})

it('explains what the pointer rests on, but not where it has just pressed', async () => {
  const help = () => document.querySelector('.cm-help')
  const line = field().querySelector('.cm-line')!
  await userEvent.hover(line, { position: { x: 12, y: 8 } })
  await expect.poll(help).toBeTruthy()
  await userEvent.click(line, { position: { x: 20, y: 8 } })
  // Leaves the tooltip ample time to appear if the press failed to hold it back.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(help()).toBeNull()
  // Six pixels from the press at x 20, more than the four that bring help back.
  await userEvent.hover(line, { position: { x: 14, y: 8 } })
  await expect.poll(help).toBeTruthy()
})

it('is resized by its handle, or fits its text', async () => {
  const handle = labelled('Resize formula editor')
  const height = () => field().closest<HTMLElement>('.cm-editor')!.offsetHeight
  // Dragged up almost to the top of the field, which would leave less than the least height of 40.
  await userEvent.dragAndDrop(handle, field(), { targetPosition: { x: 20, y: 5 } })
  expect(height()).toBe(40)
  await handle.dblClick()
  // Gives 31 lines, more than fit, so the height stops at 220.
  store('a', '1;\n'.repeat(30))
  await expect.poll(height).toBe(220)
})

it('saves, applies and deletes presets, and keeps a copy of stored ones that it cannot read', async () => {
  // Broken JSON, as a write that was cut short would leave it. Saving a preset must not simply
  // overwrite it.
  settingsStorage.set(PRESETS, '[{"id": "cut off')
  await userEvent.keyboard(' * 2')
  await labelled('Formula presets').click()
  // Escape drops the first attempt at a name, and the second is saved without the spaces around
  // it. The list below must hold exactly one preset.
  await userEvent.keyboard('{Enter}{Escape}{Enter} Twice {Enter}')
  expect(readFormulaPresets()).toMatchObject([{ name: 'Twice', expression: 'value * 2' }])
  expect(settingsStorage.get(`${PRESETS}.backup`)).toBe('[{"id": "cut off')
  // Changes the formula first, so that applying the preset has a visible effect.
  store('a', '1')
  await item('Twice').click()
  expect([stored()[0], document.activeElement]).toEqual(['value * 2', field()])
  await labelled('Formula presets').click()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(page.getByText('No saved presets')).toBeVisible()

  // With no storage to write to, saving reports false and reading gives an empty list; neither
  // throws.
  replaceSettingsStorage(createPageSettings(() => undefined))
  expect([saveFormulaPreset('Refused', '1'), readFormulaPresets()]).toEqual([false, []])
})

it('saves the skill as an archive where the page may not choose a folder', async () => {
  // A file in the origin's private file system can stand for the user's choice without a dialog.
  const file = await (await navigator.storage.getDirectory()).getFileHandle('skill.zip', { create: true })
  // This refusal is what sends the export on to the archive.
  vi.stubGlobal('showDirectoryPicker', () => Promise.reject(new DOMException('', 'SecurityError')))
  vi.stubGlobal('showSaveFilePicker', () => Promise.resolve(file))
  await labelled('Export AI skill for writing Quorvel formulas').click()
  await item('Save skill folder…').click()
  await expect.element(page.getByText('AI skill exported')).toBeVisible()
  // Unpacks what was really written, so a damaged archive or a wrong folder name fails here.
  const entries = unzipSync(new Uint8Array(await (await file.getFile()).arrayBuffer()))
  expect(strFromU8(entries['quorvel-formulas/SKILL.md']!)).toMatch(/^---\nname: quorvel-formulas/)
})
