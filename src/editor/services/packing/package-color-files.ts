import { base64ToBytes } from '../../../base/base64.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { isPortablePath, packageLutFileName } from './package-names.ts'

const LUT_EFFECTS = ['lut', 'ocio-file']

/**
 * A readable copy of the project's colour settings and files, by their paths in the package's colour folder. The
 * project file keeps its own. Fails with a sentence when one is missing.
 */
export function packageColorFiles(project: Project): Map<string, Blob> {
  requireLuts(project)
  const { colorManagement: settings, lutFiles = [] } = project
  const files = new Map<string, Blob>()
  const usedNames = new Set<string>()
  const luts = lutFiles.map(({ id, name, data }) => {
    const path = `luts/${packageLutFileName(name, usedNames)}`
    addColorFile(files, path, data)
    return { id, name, path }
  })
  const custom = settings?.config.kind === 'custom' ? settings.config : null
  if (custom && !custom.files.some(({ path }) => path === custom.configPath)) {
    throw new Error(`Cannot pack project: OCIO config is missing (${custom.configPath}).`)
  }
  for (const { path, data } of custom?.files ?? []) addColorFile(files, `ocio/${path}`, data)
  if (settings || luts.length > 0) {
    const config = custom && { kind: 'custom', name: custom.name, configPath: `ocio/${custom.configPath}` }
    files.set('settings.json', new Blob([JSON.stringify({ ...settings, ...(config && { config }), luts }, null, 2)]))
  }
  return files
}

function requireLuts({ compositions, lutFiles = [] }: Project) {
  for (const layer of compositions.flatMap(({ layers }) => layers)) {
    for (const { effectId, params } of layer.effects) {
      const file: unknown = LUT_EFFECTS.includes(effectId) && params['file']?.value
      if (typeof file !== 'string' || file === '' || lutFiles.some(({ id }) => id === file)) continue
      throw new Error(`Cannot pack project: LUT for "${layer.name}" is missing. Import it again and retry.`)
    }
  }
}

function addColorFile(files: Map<string, Blob>, path: string, data: string) {
  const asFolder = (name: string) => `${name.toLowerCase()}/`
  const own = asFolder(path)
  const isTaken = [...files.keys()].map(asFolder).some((other) => own.startsWith(other) || other.startsWith(own))
  if (isTaken || !isPortablePath(path))
    throw new Error(`Cannot pack color file with an unsafe or duplicate path: ${path}`)
  const file = decode(data)
  if (!file?.size) throw new Error(`Cannot pack unreadable color file: ${path}`)
  files.set(path, file)
}

function decode(data: string): Blob | null {
  try {
    return new Blob([base64ToBytes(data)])
  } catch {
    return null
  }
}
