import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../../base/settings-storage.ts'
import { startTask } from '../../../base/task-list.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { SavedFileStore } from '../../services/feedback/saved-file.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { PAGE_ZOOM_STEPS, restorePageZoom, stepPageZoom } from './page-zoom.ts'
import { StatusBar } from './status-bar.tsx'

const zoomTo = vi.fn<(factor: number) => void>()
let restore = () => {}

beforeEach(() => {
  restore = replaceSettingsStorage(createMemorySettings())
  globalThis.zoomBridge = { setZoomFactor: zoomTo }
  zoomTo.mockClear()
})
afterEach(() => {
  unmount()
  settingsStorage.set('quorvel:ui-zoom', '1')
  restorePageZoom()
  globalThis.zoomBridge = undefined
  restore()
})

it.each([
  ['1.07', 1.075],
  ['0.81', 0.8],
  ['3', 2],
  ['large', null],
  ['', null],
])('restores the page zoom %s as %s', (stored, factor) => {
  settingsStorage.set('quorvel:ui-zoom', stored)
  restorePageZoom()
  expect(zoomTo.mock.calls).toEqual(factor === null ? [] : [[factor]])
})

it('zooms in steps to either end, and remembers the size', async () => {
  expect([PAGE_ZOOM_STEPS.length, PAGE_ZOOM_STEPS[14], PAGE_ZOOM_STEPS.at(-1)]).toEqual([39, 1, 2])
  mount(<StatusBar />)
  const button = (name: string) => document.querySelector<HTMLButtonElement>(`[aria-label="Zoom ${name} page"]`)!
  button('out').click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('97.5%'))
  expect(settingsStorage.get('quorvel:ui-zoom')).toBe('0.975')
  for (let step = 0; step < 30; step++) stepPageZoom(1)
  await vi.waitFor(() => expect(button('in').disabled).toBe(true))
  expect(zoomTo).toHaveBeenLastCalledWith(2)
})

it('shows the task that matters most, then the message', async () => {
  mount(<StatusBar />)
  const text = () => document.querySelector('[role="status"]')!.textContent
  showStatusMessage('Saved a.qvel', 'info', 60_000)
  const scan = startTask('Scanning')
  const solve = startTask('Solving', null, { blocking: true })
  solve.update(0.256, 'Camera')
  await vi.waitFor(() => expect(text()).toBe('Camera, 26% (+1 more)'))
  expect(document.querySelector('[role="progressbar"]')!.getAttribute('aria-valuenow')).toBe('26')
  solve.done()
  await vi.waitFor(() => expect(text()).toBe('Scanning'))
  scan.done()
  await vi.waitFor(() => expect(text()).toBe('Saved a.qvel'))
})

it('names the file and marks unsaved changes', async () => {
  openTestComp([testLayer('solid', 'A')])
  editorStore.setState((draft) => void (draft.project.name = 'My Film!'))
  SavedFileStore.resetSavedFile(editorStore.getState().docVersion)
  mount(<StatusBar />)
  const file = () => document.querySelector('footer')!.lastElementChild!
  expect([file().textContent, file().getAttribute('title')]).toEqual(['my-film-.qvel', 'All changes saved'])
  actions.duplicateLayers(['A'])
  await vi.waitFor(() => expect(file().textContent).toBe('my-film-.qvel*'))
})
