import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import type { Rgb } from '../../../document/color/color-conversions.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { handleColorClipboardEvent, handleColorClipboardKeydown, useColorClipboardTarget } from './color-clipboard.ts'
import { handleMacTextFieldShortcut } from './text-field-keys.ts'

const matches = (event: KeyboardEvent, command: string) =>
  event.ctrlKey && event.key === (command === 'edit.copy' ? 'c' : 'v')
const layerShortcut = vi.fn<(event: Event) => void>()
const pasted = vi.fn<(color: Rgb) => void>()
let listeners: AbortController

/** The page may use the clipboard without being asked; everything else stays as it is for other tests. */
async function allowClipboard() {
  const { targetInfo } = await cdp().send('Target.getTargetInfo')
  const { browserContextId } = targetInfo
  await cdp().send('Browser.grantPermissions', {
    browserContextId,
    permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
  })
  return () => cdp().send('Browser.resetPermissions', { browserContextId })
}

beforeAll(allowClipboard)
beforeEach(() => {
  listeners = new AbortController()
  const { signal } = listeners
  const capture = { capture: true, signal }
  window.addEventListener('keydown', (event) => handleColorClipboardKeydown(event, matches), capture)
  window.addEventListener('copy', handleColorClipboardEvent, capture)
  window.addEventListener('paste', handleColorClipboardEvent, capture)
  window.addEventListener('keydown', layerShortcut, { signal })
})
afterEach(() => {
  listeners.abort()
  layerShortcut.mockClear()
  pasted.mockClear()
  unmount()
})

function Swatch({ color, isDisabled = false }: { color: Rgb; isDisabled?: boolean }) {
  const ref = useColorClipboardTarget(color, pasted)
  return <button ref={ref} disabled={isDisabled} style={{ display: 'block', width: 40, height: 40 }} />
}

const orange = { r: 1, g: 0.5, b: 0 }
const swatch = (index = 0) => document.querySelectorAll('button')[index]!

it('copies and pastes the colour under the pointer, and no layers', async () => {
  mount(<Swatch color={orange} />)
  await mouse.moveTo(swatch())
  await userEvent.keyboard('{Control>}c{/Control}')
  await vi.waitFor(async () => expect(await navigator.clipboard.readText()).toBe('#FF8000'))
  await navigator.clipboard.writeText(' f00 ')
  await userEvent.keyboard('{Control>}v{/Control}')
  await vi.waitFor(() => expect(pasted).toHaveBeenCalledExactlyOnceWith({ r: 1, g: 0, b: 0 }))
  const keys = layerShortcut.mock.calls.map(([event]) => (event as KeyboardEvent).key)
  expect(keys).toEqual(['Control', 'Control'])
  await navigator.clipboard.writeText('Layer 1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await mouse.moveTo({ x: 200, y: 200 })
  await userEvent.keyboard('{Control>}c{/Control}')
  expect(pasted).toHaveBeenCalledOnce()
  expect(layerShortcut.mock.lastCall?.[0]).toMatchObject({ key: 'c' })
})

it('leaves disabled swatches and text fields alone', async () => {
  mount(
    <>
      <Swatch color={orange} isDisabled />
      <Swatch color={orange} />
      <input />
    </>,
  )
  await navigator.clipboard.writeText('#00ff00')
  await mouse.moveTo(swatch(0))
  await userEvent.keyboard('{Control>}v{/Control}')
  document.querySelector('input')!.focus()
  await mouse.moveTo(swatch(1))
  await userEvent.keyboard('{Control>}v{/Control}')
  expect(pasted).not.toHaveBeenCalled()
  expect(document.querySelector('input')!.value).toBe('#00ff00')
})

it('edits text fields with Cmd on macOS only', async () => {
  mount(<input defaultValue="Glow" />)
  const input = document.querySelector('input')!
  input.focus()
  const press = (key: string, more: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, metaKey: true, cancelable: true, ...more })
    input.dispatchEvent(event)
    return handleMacTextFieldShortcut(event)
  }
  expect(press('a')).toBe(false)
  vi.stubGlobal('quorvel', { platform: 'darwin' })
  input.setSelectionRange(0, 0)
  expect([press('a', { shiftKey: true }), press('a', { ctrlKey: true }), press('z')]).toEqual([false, false, false])
  expect([press('A'), input.selectionEnd]).toEqual([true, 4])
  await navigator.clipboard.writeText('Blur')
  await vi.waitFor(() => {
    input.select()
    expect(press('v')).toBe(true)
    expect(input.value).toBe('Blur')
  })
  vi.unstubAllGlobals()
})
