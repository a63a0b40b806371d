import { errorMessageOf, queueErrorDialog } from '../../services/feedback/error-dialog-store.ts'

const MOST_SHOWN = 8

export interface ImportFailure {
  /** Of the file. */
  name: string
  error: unknown
}

/** One dialog for all files of a drop that could not be read. */
export function reportImportFailures(failures: readonly ImportFailure[]): void {
  if (failures.length === 0) return
  const lines = failures.map(({ name, error }) => `${name}: ${errorMessageOf(error, 'The file could not be read.')}`)
  if (lines.length > MOST_SHOWN) lines.splice(MOST_SHOWN, Infinity, `and ${lines.length - MOST_SHOWN} more`)
  queueErrorDialog(`Could not import ${failures.length === 1 ? 'file' : `${failures.length} files`}`, lines.join('\n'))
}
