import { afterAll } from 'vitest'
import { TaskList } from '../../../base/task-list.ts'
import { forgetMediaInMemory } from '../../../media/asset-store/asset-media.ts'
import { ErrorDialogStore } from '../../services/feedback/error-dialog-store.ts'

// Runs with each test file of a browser. Files share a page, and none may find what an earlier one left.
afterAll(() => {
  forgetMediaInMemory()
  TaskList.set({ tasks: [] })
  while (ErrorDialogStore.get().error) ErrorDialogStore.dismiss()
})
