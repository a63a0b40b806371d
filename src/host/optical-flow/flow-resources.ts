import { statSync } from 'node:fs'
import path from 'node:path'

export interface FlowHelper {
  executable: string
  /** What every start of it is given: the folder of its model, or the script to run. */
  firstArgument: string
  folder: string
  environment: NodeJS.ProcessEnv
}

/** Each platform's helper lies in a folder of its own. */
export function resourceRoot(buildFolder: string): string {
  return path.join(buildFolder, 'optical-flow', `${process.platform}-${process.arch}`)
}

const isFile = (filePath: string) => statSync(filePath, { throwIfNoEntry: false })?.isFile() ?? false

/** The native helper where all its files are installed, else the application's own program. Fails without either. */
export function validateResources(root: string, ownProgram?: string): FlowHelper {
  const model = path.join(root, 'model')
  const executable = path.join(root, `quorvel-optical-flow${process.platform === 'win32' ? '.exe' : ''}`)
  const needed = [
    executable,
    path.join(model, 'flownet.param'),
    path.join(model, 'flownet.bin'),
    path.join(root, 'provenance.json'),
  ]
  if (!needed.every(isFile)) {
    if (ownProgram && isFile(ownProgram)) {
      const folder = path.dirname(ownProgram)
      return { executable: process.execPath, firstArgument: ownProgram, folder, environment: process.env }
    }
    throw new Error('Optical Flow native resources are missing. Prepare or reinstall the desktop build.')
  }
  const libraries = process.platform === 'linux' ? { LD_LIBRARY_PATH: path.join(root, 'lib') } : {}
  return { executable, firstArgument: model, folder: root, environment: { ...process.env, ...libraries } }
}
