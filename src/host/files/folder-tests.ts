import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import path from 'node:path'

/** Whether a path lies below a folder, which may be the root of a drive. Both are absolute. */
export function isWithin(folder: string, target: string, paths: path.PlatformPath = path): boolean {
  const relative = paths.relative(folder, target)
  return relative !== '' && relative.split(paths.sep)[0] !== '..' && !paths.isAbsolute(relative)
}

/** The normalised folder when the text names one that exists, else null. */
export async function existingDirectory(folder: string | null): Promise<string | null> {
  if (!folder?.trim()) return null
  const normalised = path.normalize(folder)
  const found = await stat(normalised).catch(() => null)
  return found?.isDirectory() ? normalised : null
}

export async function isWritableDirectory(folder: string): Promise<boolean> {
  if (!(await existingDirectory(folder))) return false
  return access(folder, constants.W_OK).then(
    () => true,
    () => false,
  )
}
