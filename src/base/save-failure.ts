const FULL = 'The disk is full.'
const PROTECTED = 'You have no permission to write there.'
const UNREACHABLE = 'The disk or server does not answer.'
const REASONS = new Map([
  ['ENOSPC', FULL],
  ['EDQUOT', FULL],
  ['EACCES', PROTECTED],
  ['EPERM', PROTECTED],
  ['EROFS', PROTECTED],
  ['ENOENT', 'Its folder does not exist, or takes no files.'],
  ['ENOTDIR', 'Its folder does not exist, or takes no files.'],
  ['EISDIR', 'A folder has this name.'],
  ['ENAMETOOLONG', 'Its name is too long.'],
  ['EBUSY', 'Another program is using it.'],
  ['EFBIG', 'The disk takes no files of this size.'],
  ...['ENOTCONN', 'EIO', 'ETIMEDOUT', 'EHOSTDOWN', 'ESTALE'].map((code) => [code, UNREACHABLE] as const),
])

/** A message with the sentence that belongs to the system's code, where there is one. */
export function withReason(message: string, code = ''): string {
  const reason = REASONS.get(code)
  return reason ? `${message}. ${reason}` : message
}

/** Why a file could not be written, for the user. `details` stand in for a code that has no sentence. */
export function saveFailure(fileName: string, code = '', details = code): string {
  return `“${fileName}” could not be written. ${REASONS.get(code) ?? details}`.trimEnd()
}
