import { afterAll } from 'vitest'
import { TaskList } from '../../../base/task-list.ts'
import { forgetMediaInMemory } from '../../../media/asset-store/asset-media.ts'
import { ErrorDialogStore } from '../../services/feedback/error-dialog-store.ts'

/** As a user does, until the key is heard in a field again: ends picks and drags that a test left unfinished. */
function pressEscape() {
  const field = document.createElement('input')
  document.body.append(field)
  let isHeard = false
  field.addEventListener('keydown', () => (isHeard = true))
  for (let press = 0; press < 5 && !isHeard; press++) {
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))
  }
  field.remove()
}

// Runs with each test file of a browser. Files share a page, and none may find what an earlier one left.
afterAll(() => {
  pressEscape()
  forgetMediaInMemory()
  TaskList.set({ tasks: [] })
  while (ErrorDialogStore.get().error) ErrorDialogStore.dismiss()
})
