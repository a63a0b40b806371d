import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { registerExportJob } from '../../services/export-jobs.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { hasUnsavedChanges, SavedFileStore } from '../../services/feedback/saved-file.ts'
import { GpuOutOfMemoryDialog } from './gpu-out-of-memory-dialog.tsx'
import { requestGpuRecovery, restoreGpuCheckpoint } from '../../services/session/gpu-recovery.ts'

const store = () => editorStore.getState()
const button = (text: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === text)!
const status = () => document.querySelector('[role="alertdialog"] [role="status"]')?.textContent
let restoreStore: () => void

beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  store().newProject()
  mount(<GpuOutOfMemoryDialog />)
})
afterEach(() => {
  delete globalThis.quorvel
  unmount()
  restoreStore()
})

const loseGpu = () => {
  const answers = [requestGpuRecovery(), requestGpuRecovery()]
  window.dispatchEvent(new Event('quorvel:gpu-oom'))
  return Promise.all(answers)
}

it('goes on at a quarter of the resolution, with one answer for every lost context', async () => {
  store().setPreviewResolution(0.5)
  const answers = loseGpu()
  await vi.waitFor(() => expect(status()).toContain('Waiting'))
  await mouse.click(button('Restart with CPU'))
  await vi.waitFor(() => expect(status()).toContain('available in the desktop app'))
  await mouse.click(button('Continue at Quarter Resolution'))
  expect(await answers).toEqual([false, false])
  expect(store().previewResolution).toBe(0.25)
  await vi.waitFor(() => expect(status()).toBeUndefined())
})

it('starts again without the GPU, with the work as it was', async () => {
  const { bridge } = createFakeDesktopBridge()
  let isAccepted = false
  globalThis.quorvel = {
    ...bridge,
    softwareRendering: false,
    restartInSoftware: async () => isAccepted,
    claimGpuRecovery: async () => true,
  }
  SavedFileStore.markSaved('film.qvel', store().docVersion, '/home/film.qvel')
  store().addLayer('solid', { name: 'Kept' })
  store().setTime(2)
  store().setPreviewResolution(0.5)
  const endJob = registerExportJob(() => setTimeout(endJob, 20))
  const answers = loseGpu()
  await vi.waitFor(() => expect(status()).toBeDefined())
  await mouse.click(button('Restart with CPU'))
  await vi.waitFor(() => expect(status()).toContain('Your recovery checkpoint is saved'))
  isAccepted = true
  await mouse.click(button('Restart with CPU'))
  expect(await answers).toEqual([true, true])

  store().newProject()
  SavedFileStore.resetSavedFile(store().docVersion)
  expect(await restoreGpuCheckpoint()).toBe(true)
  expect(store()).toMatchObject({ currentTime: 2, previewResolution: 0.5 })
  expect(store().project.compositions[0]!.layers[0]!.name).toBe('Kept')
  expect(SavedFileStore.get()).toMatchObject({ fileName: 'film.qvel', filePath: '/home/film.qvel' })
  expect(hasUnsavedChanges()).toBe(true)
  await expect(restoreGpuCheckpoint()).rejects.toThrow('missing')
})
