import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { PROJECT_EXTENSION } from '../bridge/app-config.ts'

export const SOFTWARE_RENDERING_FLAG = '--quorvel-software-rendering'
export const GPU_RECOVERY_FLAG = '--quorvel-recover-gpu-session'

/** An argument as a local path. Null for addresses other than files. */
function argToPath(arg: string, workingFolder: string): string | null {
  if (/^file:\/\//i.test(arg)) {
    try {
      return fileURLToPath(arg)
    } catch {
      return null
    }
  }
  return /^[a-z][a-z0-9+.-]*:\/\//i.test(arg) ? null : path.resolve(workingFolder, arg)
}

/** The first project among the arguments of a start. */
export function projectPathFromArgv(args: readonly string[], workingFolder: string): string | null {
  for (const arg of args) {
    const filePath = arg.startsWith('-') ? null : argToPath(arg, workingFolder)
    if (filePath && namesProject(filePath)) return filePath
  }
  return null
}

/** Arguments for starting again with another project. */
export function relaunchArgs(args: readonly string[], filePath: string): string[] {
  // The checkpoint was claimed by the session that this flag started; a later one would restore it over its project.
  return [...args.filter((arg) => !namesProject(arg) && arg !== GPU_RECOVERY_FLAG), filePath]
}

/** Arguments for starting again in software rendering, where the editor restores its checkpoint. */
export function softwareRelaunchArgs(args: readonly string[]): string[] {
  const own = [SOFTWARE_RENDERING_FLAG, GPU_RECOVERY_FLAG]
  const isGraphicsSwitch = (arg: string) => /^--(use-gl|use-angle|disable-gpu)(=|$)/.test(arg)
  return [...args.filter((arg) => !namesProject(arg) && !isGraphicsSwitch(arg) && !own.includes(arg)), ...own]
}

function namesProject(arg: string): boolean {
  return arg.toLowerCase().endsWith(`.${PROJECT_EXTENSION}`)
}
