import { reportImportNotice } from '../../../media/import/import-notices.ts'
import { errorMessageOf, queueErrorDialog } from '../../services/feedback/error-dialog-store.ts'

/** With their reasons. The others are only named. */
const MOST_SHOWN = 8

/** A file that is no medium. When nothing else went wrong, a line in the status bar is enough. */
export class LeftOutFile extends Error {
  constructor({ name }: File) {
    super(`“${name}” was left out: files of its kind can’t be imported.`)
  }
}

export interface ImportFailure {
  /** Of the file. */
  name: string
  error: unknown
}

/** One dialog for all files of a drop that could not be read. */
export function reportImportFailures(failures: readonly ImportFailure[]): void {
  const reasons = failures.map(({ error }) => error)
  if (reasons.every((error) => error instanceof LeftOutFile)) {
    if (reasons.length > 0) reportImportNotice(reasons.map(({ message }) => message).join(' '))
    return
  }
  const lines = failures.slice(0, MOST_SHOWN).map(({ name, error }) => {
    const reason = errorMessageOf(error, 'The file could not be read.')
    return reason.includes(`“${name}”`) ? reason : `${name}: ${reason}`
  })
  const others = failures.slice(MOST_SHOWN).map(({ name }) => name)
  if (others.length > 0) lines.push(`and ${others.length} more: ${others.join(', ')}`)
  queueErrorDialog(`Could not import ${failures.length === 1 ? 'file' : `${failures.length} files`}`, lines.join('\n'))
}
