import { afterEach, expect, it, vi } from 'vitest'
import { startTask } from '../../../base/task-list.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { defaultProjectFileName, hasUnsavedChanges, SavedFileStore, watchProjectChange } from './saved-file.ts'
import { showStatusMessage, StatusMessageStore } from './status-message.ts'

afterEach(() => void vi.useRealTimers())

it('keeps the path of a save without one, and clears it for none', () => {
  SavedFileStore.markSaved('a.qvel', 3, '/films/a.qvel')
  SavedFileStore.markSaved('b.qvel', 4)
  expect(SavedFileStore.get()).toEqual({ fileName: 'b.qvel', filePath: '/films/a.qvel', savedVersion: 4 })
  SavedFileStore.markSaved('b.qvel', 4, null)
  expect(SavedFileStore.get().filePath).toBeNull()
})

it('shows each message for its whole time', () => {
  vi.useFakeTimers()
  showStatusMessage('first')
  vi.advanceTimersByTime(1000)
  showStatusMessage('second')
  vi.advanceTimersByTime(3999)
  expect(StatusMessageStore.get().message?.text).toBe('second')
  vi.advanceTimersByTime(1)
  expect(StatusMessageStore.get().message).toBeNull()
})

it('keeps an error, but not news, for when the task that hides it has ended', () => {
  vi.useFakeTimers()
  const task = startTask('Generating audio waveform')
  showStatusMessage('Saved film.qvel')
  vi.advanceTimersByTime(4000)
  expect(StatusMessageStore.get().message).toBeNull()
  showStatusMessage('The song is too short', 'error')
  vi.advanceTimersByTime(60_000)
  task.done()
  vi.advanceTimersByTime(3999)
  expect(StatusMessageStore.get().message?.text).toBe('The song is too short')
  vi.advanceTimersByTime(1)
  expect(StatusMessageStore.get().message).toBeNull()
})

it.each([
  ['My Comp #2', 'my-comp-2.qvel'],
  ['Été', '-t-.qvel'],
  ['snake_case-x', 'snake_case-x.qvel'],
  ['', 'project.qvel'],
])('names the file of "%s"', (name, fileName) => {
  expect(defaultProjectFileName(name)).toBe(fileName)
})

it('forgets the file when undo brings back another project', () => {
  openTestComp([testLayer('solid', 'A')])
  const end = watchProjectChange()
  actions.newProject()
  SavedFileStore.markSaved('new.qvel', Infinity, '/new.qvel')
  actions.undo()
  end()
  expect(SavedFileStore.get().filePath).toBeNull()
  SavedFileStore.resetSavedFile(0)
  expect(hasUnsavedChanges()).toBe(true)
})

it('counts what is only tried out as no change, unless just that was saved', () => {
  openTestComp([testLayer('solid', 'A')])
  const end = watchProjectChange()
  const save = () => SavedFileStore.markSaved('a.qvel', editorStore.getState().docVersion)
  const isChanged: boolean[] = []
  const tryOut = (during: () => void) => {
    save()
    actions.previewLayerStyle(['A'], () => actions.setLayerBlendMode('A', 'multiply'))
    isChanged.push(hasUnsavedChanges())
    during()
    actions.endLayerStylePreview()
    isChanged.push(hasUnsavedChanges())
  }
  tryOut(() => {})
  tryOut(() => actions.renameLayer('A', 'B'))
  tryOut(save)
  end()
  expect(isChanged).toEqual([false, false, false, true, false, true])
})
