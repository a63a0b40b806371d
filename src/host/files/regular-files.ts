import { stat } from 'node:fs/promises'
import path from 'node:path'

/** Which of these paths name a file that can be read as such: no folder, device or pipe. */
export function existingFiles(paths: readonly string[]): Promise<boolean[]> {
  return Promise.all(paths.map(isRegularFile))
}

async function isRegularFile(filePath: string): Promise<boolean> {
  if (!path.isAbsolute(filePath)) return false
  return stat(filePath).then(
    (found) => found.isFile(),
    () => false,
  )
}
