import { accessSync, constants } from 'node:fs'
import path from 'node:path'

/** The full path of a program on PATH, or null. Folders that aren't absolute are left out. */
export function findProgram(name: string, searchPath = process.env['PATH'] ?? ''): string | null {
  for (const folder of searchPath.split(path.delimiter)) {
    if (!path.isAbsolute(folder)) continue
    try {
      const file = path.join(folder, name)
      accessSync(file, constants.X_OK)
      return file
    } catch {
      // Not in this folder.
    }
  }
  return null
}
