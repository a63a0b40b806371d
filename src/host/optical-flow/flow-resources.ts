import { statSync } from 'node:fs'
import path from 'node:path'

export interface FlowHelper {
  executable: string
  /** What every start of it is given first. */
  model: string
  folder: string
  environment: NodeJS.ProcessEnv
}

/** Each platform's helper lies in a folder of its own. */
export function resourceRoot(buildFolder: string): string {
  return path.join(buildFolder, 'optical-flow', `${process.platform}-${process.arch}`)
}

const isFile = (filePath: string) => statSync(filePath, { throwIfNoEntry: false })?.isFile() ?? false

/** Fails when a file of the helper is missing. */
export function validateResources(root: string): FlowHelper {
  const model = path.join(root, 'model')
  const executable = path.join(root, `quorvel-optical-flow${process.platform === 'win32' ? '.exe' : ''}`)
  const needed = [
    executable,
    path.join(model, 'flownet.param'),
    path.join(model, 'flownet.bin'),
    path.join(root, 'provenance.json'),
  ]
  if (!needed.every(isFile)) {
    throw new Error('Optical Flow native resources are missing. Prepare or reinstall the desktop build.')
  }
  const libraries = process.platform === 'linux' ? { LD_LIBRARY_PATH: path.join(root, 'lib') } : {}
  return { executable, model, folder: root, environment: { ...process.env, ...libraries } }
}
