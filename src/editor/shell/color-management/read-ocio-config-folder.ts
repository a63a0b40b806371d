import { bytesToBase64 } from '../../../base/base64.ts'
import type { ColorConfigRef } from '../../../document/records/document-types.ts'

const LUT_FILE_PATTERN =
  /\.(ocio|cube|spi1d|spi3d|spimtx|clf|ctf|csp|3dl|cc|ccc|cdl|lut|mga|m3d|cub|vf|hdl|look|icc|icm|txt)$/i
const MAX_PACKAGE_BYTES = 64 * 1024 * 1024

type PickedFile = Pick<File, 'name' | 'size' | 'webkitRelativePath' | 'arrayBuffer'>

const pathOf = (file: PickedFile) => (file.webkitRelativePath || file.name).replaceAll('\\', '/')

/** The least deep first; among those the one with the usual name. */
const rankOf = (file: PickedFile) => 2 * pathOf(file).split('/').length + (file.name === 'config.ocio' ? 0 : 1)

/** A configuration with the files beside it, to be carried in the project. Fails with a sentence for the user. */
export async function readOcioConfigFolder(picked: readonly PickedFile[]): Promise<ColorConfigRef> {
  const kept = picked.filter(({ name }) => LUT_FILE_PATTERN.test(name) && !name.startsWith('.'))
  if (kept.reduce((sum, { size }) => sum + size, 0) > MAX_PACKAGE_BYTES) {
    throw new Error('This config package is larger than 64 MB. Remove unused LUTs and try again.')
  }
  const [config] = kept.filter(({ name }) => /\.ocio$/i.test(name)).sort((a, b) => rankOf(a) - rankOf(b))
  if (!config) throw new Error('No .ocio config file was found in the selection.')
  const path = pathOf(config)
  const root = path.slice(0, path.lastIndexOf('/') + 1)
  const files = []
  for (const file of kept) {
    if (!pathOf(file).startsWith(root)) continue
    files.push({ path: pathOf(file).slice(root.length), data: bytesToBase64(new Uint8Array(await file.arrayBuffer())) })
  }
  return { kind: 'custom', name: root.split('/').at(-2) ?? config.name, configPath: path.slice(root.length), files }
}
