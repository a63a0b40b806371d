import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../base/key-value-store.ts'
import type { DesktopBridge } from '../../bridge/desktop-bridge.ts'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import { createProject } from '../../document/layers/layer-factory.ts'
import { askBeforeClosing, answerUnsavedChanges, CloseQuestion } from '../services/desktop/close-request.ts'
import {
  nextIncrementFileName,
  openDeliveredProject,
  saveProjectIncrement,
  saveProjectToDisk,
} from '../services/desktop/file-flows.ts'
import { ConfirmStore } from '../services/feedback/confirm-store.ts'
import { ErrorDialogStore } from '../services/feedback/error-dialog-store.ts'
import { hasUnsavedChanges, SavedFileStore } from '../services/feedback/saved-file.ts'
import { encodeProjectFile } from '../services/project-file/project-payload.ts'
import { markStartupSettled } from '../services/session/boot-screen.ts'
import { editorStore } from '../state/editor-store.ts'
import { actions, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { invokeCommand } from './command-handlers.ts'
import { installFileCommands } from './file-commands.ts'

markStartupSettled()

let restoreStore: () => void
const written: (string | null)[] = []
const saveFile = async (_name: string, _contents: Uint8Array, path: string | null) => {
  written.push(path)
  return path
}
const chooseSavePath = async ({ defaultName }: { defaultName: string }) => {
  written.push(`asked for ${defaultName}`)
  return `/films/${defaultName}`
}

function useBridge(answers: Partial<DesktopBridge> = {}) {
  const fake = createFakeDesktopBridge({ saveFile, chooseSavePath, fileExists: async () => false, ...answers })
  globalThis.quorvel = fake.bridge
  return fake
}

beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  written.length = 0
  openTestComp([testLayer('solid', 'A')])
  SavedFileStore.resetSavedFile(-1)
})
afterEach(() => {
  restoreStore()
  globalThis.quorvel = undefined
})

it.each([
  ['scene.qvel', 'scene 2.qvel'],
  ['scene 2.qvel', 'scene 3.qvel'],
  ['shot007.qvel', 'shot8.qvel'],
  ['v20250131123456789.qvel', 'v20250131123456790.qvel'],
  ['clip12.QVEL', 'clip12 2.qvel'],
])('counts %s on', (name, next) => {
  expect(nextIncrementFileName(name)).toBe(next)
})

it('asks for a place once, and steps over versions that are there', async () => {
  useBridge({ fileExists: async (_folder, name) => name === 'take 2.qvel' })
  SavedFileStore.markSaved('take.qvel', -1, null)
  await saveProjectToDisk()
  await saveProjectToDisk()
  await saveProjectIncrement()
  expect(written).toEqual(['asked for take.qvel', '/films/take.qvel', '/films/take.qvel', '/films/take 3.qvel'])
  expect([SavedFileStore.get().filePath, hasUnsavedChanges()]).toEqual(['/films/take 3.qvel', false])
})

it('saves again what was changed during a save, and never to the file of another project', async () => {
  let during = () => {}
  useBridge({
    saveFile: async (name, contents, path) => {
      during()
      return saveFile(name, contents, path)
    },
  })
  const end = installFileCommands()
  during = () => {
    during = () => {}
    actions.renameLayer('A', 'B')
    invokeCommand('file.save')
    invokeCommand('file.save')
  }
  invokeCommand('file.save')
  await vi.waitFor(() => expect(written).toHaveLength(3))
  await vi.waitFor(() => expect(hasUnsavedChanges()).toBe(false))
  const { filePath } = SavedFileStore.get()
  expect(written.slice(1)).toEqual([filePath, filePath])

  during = () => {
    actions.newProject()
    SavedFileStore.resetSavedFile(editorStore.getState().docVersion)
  }
  await saveProjectToDisk()
  expect(SavedFileStore.get()).toMatchObject({ fileName: null, filePath: null })
  end()
})

it('writes versions that are asked for during a save, and saves elsewhere while a server is silent', async () => {
  let answer = () => {}
  const fake = useBridge({
    saveFile: async (name, contents, path) => {
      if (path === '/server/a.qvel') await new Promise<void>((resolve) => (answer = resolve))
      return saveFile(name, contents, path)
    },
  })
  const end = installFileCommands()
  SavedFileStore.markSaved('a.qvel', -1, '/server/a.qvel')
  for (const command of ['file.save', 'file.save', 'file.saveIncrement']) invokeCommand(command)
  await vi.waitFor(() => expect(fake.callsOf('saveFile')).toHaveLength(1))
  answer()
  await vi.waitFor(() => expect(written).toEqual(['/server/a.qvel', '/server/a 2.qvel']))

  SavedFileStore.markSaved('a.qvel', -1, '/server/a.qvel')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  invokeCommand('file.save')
  await vi.waitFor(() => expect(fake.callsOf('saveFile')).toHaveLength(3))
  invokeCommand('file.saveAs')
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useRealTimers()
  await vi.waitFor(() => expect(written.at(-1)).toBe('/films/a.qvel'))
  invokeCommand('file.save')
  await vi.waitFor(() => expect(written.slice(-2)).toEqual(['/films/a.qvel', '/films/a.qvel']))
  answer()
  await vi.waitFor(() => expect(written.at(-1)).toBe('/server/a.qvel'))
  expect(SavedFileStore.get().filePath).toBe('/films/a.qvel')
  end()
})

describe('closing the window', () => {
  const answered = (fake: ReturnType<typeof useBridge>) =>
    fake.calls.map(({ member }) => member).filter((member) => member.endsWith('Close'))

  it('waits for a save, and asks again when more was changed meanwhile', async () => {
    let edit = () => actions.renameLayer('A', 'B')
    const fake = useBridge({
      saveFile: async (name) => {
        edit()
        return `/${name}`
      },
    })
    askBeforeClosing()
    await answerUnsavedChanges('save')
    expect([answered(fake), CloseQuestion.get().question]).toEqual([[], 'unsaved-changes'])
    edit = () => {}
    await answerUnsavedChanges('save')
    expect(answered(fake)).toEqual(['confirmClose'])
  })

  it('stays open when the save is cancelled or fails', async () => {
    const fake = useBridge({ chooseSavePath: async () => null })
    await answerUnsavedChanges('save')
    useBridge({ saveFile: () => Promise.reject(new Error('The disk is full.')) })
    await answerUnsavedChanges('save')
    expect([answered(fake), ErrorDialogStore.get().error?.message]).toEqual([['cancelClose'], 'The disk is full.'])
    ErrorDialogStore.dismiss()
  })
})

it('opens a file that the host delivers, and goes on saving to it', async () => {
  const fake = useBridge()
  const contents = await encodeProjectFile({ ...createProject(), name: 'Titles' })
  await openDeliveredProject({ name: 'a.qvel', path: '/films/a.qvel', contents })
  expect([editorStore.getState().project.name, hasUnsavedChanges()]).toEqual(['Titles', false])
  expect(fake.callsOf('projectLoaded')).toEqual([['/films/a.qvel']])
  await saveProjectToDisk()
  expect(written).toEqual(['/films/a.qvel'])
  await openDeliveredProject({ name: 'b.qvel', path: '/b.qvel', contents: contents.slice(0, 50) })
  expect(ErrorDialogStore.get().error).toEqual({
    title: 'Could not open project',
    message: 'This project file is damaged or incomplete and could not be opened.',
  })
  expect(SavedFileStore.get().filePath).toBe('/films/a.qvel')
  ErrorDialogStore.dismiss()
})

it('asks before a file that is picked in a browser replaces unsaved work', async () => {
  const uninstall = installFileCommands()
  const picked = new DataTransfer()
  picked.items.add(new File([await encodeProjectFile({ ...createProject(), name: 'Other' })], 'Other.qvel'))
  const picker = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    this.files = picked.files
    this.dispatchEvent(new Event('change'))
  })
  const openName = () => editorStore.getState().project.name
  invokeCommand('file.open')
  await vi.waitFor(() => expect(ConfirmStore.get().confirmation?.message).toContain('Unsaved changes will be lost'))
  expect(openName()).not.toBe('Other')
  ConfirmStore.get().confirmation!.answer(true)
  await vi.waitFor(() => expect(openName()).toBe('Other'))
  picker.mockRestore()
  uninstall()
})
