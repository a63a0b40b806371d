/*
 * Looks up the error's code in a table of plain sentences, where related codes share one, and
 * keeps the original error as the cause.
 */
import path from 'node:path'
import { errorCode } from './busy-retry.ts'

const FULL = 'The disk is full.'
const PROTECTED = 'You have no permission to write there.'
const REASONS = new Map([
  ['ENOSPC', FULL],
  ['EDQUOT', FULL],
  ['EACCES', PROTECTED],
  ['EPERM', PROTECTED],
  ['EROFS', PROTECTED],
  ['ENOENT', 'Its folder does not exist, or takes no files.'],
  ['ENAMETOOLONG', 'Its name is too long.'],
  ['EBUSY', 'Another program is using it.'],
])

/** The failure to write a file, as a sentence for the user. */
export function saveFailure(filePath: string, error: unknown): Error {
  // A code outside the table leaves the error's own message, or the thrown value as text.
  const reason = REASONS.get(errorCode(error)) ?? (error instanceof Error ? error.message : String(error))
  return new Error(`“${path.basename(filePath)}” could not be written. ${reason}`, { cause: error })
}
