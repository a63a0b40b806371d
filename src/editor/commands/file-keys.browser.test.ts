import { createElement } from 'react'
import { flushSync } from 'react-dom'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../base/settings-storage.ts'
import { onPageEvent } from '../kit/page-events.ts'
import { NumberField } from '../kit/scrub-field/number-field.tsx'
import { activateNumericField } from '../kit/scrub-field/numeric-focus.ts'
import { mount, unmount } from '../kit/testing/browser-input.ts'
import { enterModalWindow } from '../state/modal-gate.ts'
import { openTestComp } from '../state/testing/test-store.ts'
import { registerCommandHandler } from './command-handlers.ts'
import { installFileKeys } from './file-keys.ts'
import { setShortcutBinding } from './shortcuts.ts'

const run: string[] = []
const endings: (() => void)[] = []
const field = document.createElement('input')

beforeAll(() => {
  endings.push(
    replaceSettingsStorage(createMemorySettings()),
    installFileKeys(),
    onPageEvent('quorvel:open-comp-settings', (compId) => run.push(`settings of ${compId}`)),
    ...['file.save', 'file.saveAs', 'file.open'].map((id) => registerCommandHandler(id, () => run.push(id))),
  )
  openTestComp([])
})
afterAll(() => endings.forEach((end) => end()))
beforeEach(() => {
  document.body.replaceChildren(field)
  run.length = 0
})

function press(key: string, shiftKey = false, target = field) {
  const event = { key, code: `Key${key.toUpperCase()}`, ctrlKey: true, shiftKey, bubbles: true, cancelable: true }
  target.dispatchEvent(new KeyboardEvent('keydown', event))
}

it('saves from text fields and modal windows, where other commands rest', () => {
  const close = enterModalWindow()
  for (const key of ['s', 'o', 'k']) press(key)
  close()
  for (const key of ['o', 'k']) press(key)
  expect(run).toEqual(['file.save', 'file.open', 'settings of comp'])
})

it('saves with what is being typed, and leaves the caret there', () => {
  field.addEventListener('focusout', () => run.push('typed'), { once: true })
  field.focus()
  press('s')
  expect(run).toEqual(['typed', 'file.save'])
  expect(document.activeElement).toBe(field)
})

it('saves a number that is typed while a text is being written, which then goes on', () => {
  const text = document.createElement('textarea')
  const onChange = (value: number) => run.push(`size ${value}`)
  mount(createElement(NumberField, { label: 'Size', value: 10, onChange }))
  document.body.append(text)
  text.focus()
  flushSync(() => activateNumericField(document.querySelector('[data-scrub-field]')!))
  const number = document.querySelector<HTMLInputElement>('[data-numeric-edit]')!
  number.value = '40'
  press('s', false, number)
  expect(run).toEqual(['size 40', 'file.save'])
  expect(document.activeElement).toBe(text)
  unmount()
})

it('leaves keys alone that are pressed to become a shortcut', () => {
  field.dataset['capturing'] = 'true'
  press('s')
  delete field.dataset['capturing']
  expect(run).toEqual([])
})

it('runs one command when two have the same keys', () => {
  setShortcutBinding('file.saveAs', 'Mod+KeyS')
  press('s')
  expect(run).toEqual(['file.saveAs'])
})
