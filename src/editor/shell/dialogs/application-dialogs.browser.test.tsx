import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { AppTooltips } from '../../kit/tooltips/app-tooltips.tsx'
import { askBeforeClosing, CloseQuestion } from '../../services/desktop/close-request.ts'
import { askToConfirm, ConfirmStore } from '../../services/feedback/confirm-store.ts'
import { ErrorDialogStore, showErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { ApplicationDialogs } from './application-dialogs.tsx'

const focused = () => document.activeElement?.textContent || document.activeElement?.ariaLabel
let fake: ReturnType<typeof createFakeDesktopBridge>

beforeEach(() => {
  fake = createFakeDesktopBridge()
  globalThis.quorvel = fake.bridge
  mount(
    <>
      <button>Beneath</button>
      <ApplicationDialogs />
      <AppTooltips />
    </>,
  )
})
afterEach(() => {
  unmount()
  globalThis.quorvel = undefined
})

async function ask() {
  askBeforeClosing()
  await vi.waitUntil(() => focused() === 'Save')
}

it('keeps the focus among the buttons of a question', async () => {
  await ask()
  await userEvent.keyboard('{Tab}')
  expect(focused()).toBe('Close dialog')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(focused()).toBe('Save')
  await userEvent.keyboard('{Escape}')
})

it('is not answered by the held Enter that asked, and gives the focus back', async () => {
  const opener = document.querySelector('button')!
  const question = { title: 'Clear', message: 'All of it?', destructive: true }
  opener.addEventListener('click', () => void askToConfirm(question), { once: true })
  opener.focus()
  await userEvent.keyboard('{Enter>5/}')
  expect([ConfirmStore.get().confirmation?.title, focused()]).toEqual(['Clear', 'Confirm'])
  await userEvent.keyboard('{Enter}')
  expect(ConfirmStore.get().confirmation).toBeNull()
  expect(document.activeElement).toBe(opener)
})

it('leaves the window open at the first Escape, which no window beneath gets', async () => {
  const beneath = vi.fn<() => void>()
  window.addEventListener('keydown', beneath)
  showErrorDialog('Could not save project', 'The folder is protected.')
  await vi.waitUntil(() => focused() === 'OK')
  await ask()
  showErrorDialog('Could not save project', 'The disk is full.')
  await vi.waitUntil(() => focused() === 'OK')
  await userEvent.keyboard('{Escape}')
  expect([ErrorDialogStore.get().error, CloseQuestion.get().question]).toEqual([null, 'unsaved-changes'])
  await userEvent.keyboard('{Escape}')
  expect([CloseQuestion.get().question, fake.callsOf('cancelClose').length]).toEqual([null, 1])
  expect(beneath).not.toHaveBeenCalled()
  window.removeEventListener('keydown', beneath)
})
