import { afterEach, expect, it } from 'vitest'
import { importNotices } from '../../../media/import/import-notices.ts'
import { ErrorDialogStore } from '../../services/feedback/error-dialog-store.ts'
import { LeftOutFile, reportImportFailures } from './import-failures.ts'

afterEach(() => ErrorDialogStore.dismiss())

it('names all files in one dialog, each once, and in the status bar those that were merely left out', () => {
  const pdf = { name: 'a.pdf', error: new LeftOutFile(new File([], 'a.pdf')) }
  reportImportFailures([pdf])
  expect(importNotices.get().notice?.text).toBe('“a.pdf” was left out: files of its kind can’t be imported.')
  expect(ErrorDialogStore.get().error).toBeNull()
  const damaged = (name: string) => ({ name, error: new Error(`“${name}” is damaged.`) })
  reportImportFailures([pdf, damaged('b.mp4'), ...Array.from({ length: 8 }, (_, index) => damaged(`${index}.png`))])
  const lines = ErrorDialogStore.get().error!.message.split('\n')
  expect(lines.slice(0, 2)).toEqual([pdf.error.message, '“b.mp4” is damaged.'])
  expect(lines.at(-1)).toBe('and 2 more: 6.png, 7.png')
})
