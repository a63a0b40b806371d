import { errorMessageOf, queueErrorDialog } from '../../services/feedback/error-dialog-store.ts'

/** With their reasons. The others are only named. */
const MOST_SHOWN = 8

export interface ImportFailure {
  /** Of the file. */
  name: string
  error: unknown
}

/** One dialog for all files of a drop that could not be read. */
export function reportImportFailures(failures: readonly ImportFailure[]): void {
  if (failures.length === 0) return
  const lines = failures.slice(0, MOST_SHOWN).map(({ name, error }) => {
    const reason = errorMessageOf(error, 'The file could not be read.')
    return reason.includes(`“${name}”`) ? reason : `${name}: ${reason}`
  })
  const others = failures.slice(MOST_SHOWN).map(({ name }) => name)
  if (others.length > 0) lines.push(`and ${others.length} more: ${others.join(', ')}`)
  queueErrorDialog(`Could not import ${failures.length === 1 ? 'file' : `${failures.length} files`}`, lines.join('\n'))
}
