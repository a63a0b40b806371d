import { isDeviceName } from '../../../base/device-names.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import { endingOfMime, isReadableEnding } from '../../../media/import/media-kind.ts'

// Names within a package, which has to unpack on every system.

// oxlint-disable-next-line no-control-regex
const FORBIDDEN_CHARACTERS = /[<>:"/\\|?*\u0000-\u001f]/g
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
const EXTENSION = /\.([a-z\d]{1,8})$/i
/** For media that say nothing of their format, which readers find in the bytes anyway. */
const USUAL_EXTENSIONS = { image: 'png', video: 'mp4', audio: 'wav' } as const

const unreserved = (name: string) => (isDeviceName(name) ? `_${name}` : name)
const extensionOf = (name = '') => EXTENSION.exec(name)?.[1]?.toLowerCase()

/** Of the archive, its one folder and the project file in it. */
export function packageBaseName(name: string): string {
  const plain = name
    .normalize('NFC')
    .replace(/\.(qvel|zip)$/i, '')
    .replace(FORBIDDEN_CHARACTERS, '_')
    .trim()
    .replace(/^[. ]+|[. ]+$/g, '')
  if (!LETTER_OR_DIGIT.test(plain)) return 'project'
  return Array.from(unreserved(plain))
    .slice(0, 100)
    .join('')
    .replace(/[. ]+$/, '')
}

export function packageAssetStem({ name }: Pick<Asset, 'name'>): string {
  const stem = name
    .normalize('NFC')
    .replace(EXTENSION, '')
    .replace(/[^\p{L}\p{N}_.-]+/gu, '_')
    .replace(/^[._-]+|[._-]+$/g, '')
  return LETTER_OR_DIGIT.test(stem) ? unreserved(stem) : 'asset'
}

/** Adds the name to those in use, which are in lower case. */
export function takeUniqueName(stem: string, ending: string, used: Set<string>): string {
  let name = stem + ending
  for (let number = 2; used.has(name.toLowerCase()); number++) name = `${stem}-${number}${ending}`
  used.add(name.toLowerCase())
  return name
}

/** Only with the extension of a medium is the file found again: "Take 1.5" or a layer of "art.psd" has none. */
export function packageAssetFileName(asset: Asset, mime: string, used: Set<string>): string {
  const subtype = /\/(?:x-)?([a-z\d]+)/i.exec(mime)?.[1]?.toLowerCase()
  const extension = [
    extensionOf(asset.filePath),
    extensionOf(asset.name),
    asset.hdr?.format === 'exr' && 'exr',
    asset.vector && 'svg',
    subtype,
    endingOfMime(mime),
  ].find((candidate) => candidate && isReadableEnding(candidate))
  return takeUniqueName(packageAssetStem(asset), `.${extension || USUAL_EXTENSIONS[asset.type]}`, used)
}

export function packageLutFileName(lutName: string, used: Set<string>): string {
  const name = lutName.split(/[\\/]/).at(-1) || 'transform.lut'
  return takeUniqueName(packageAssetStem({ name }), `.${extensionOf(name) ?? 'lut'}`, used)
}

/** Whether every system takes the path as it is, and finds it below the folder that it starts from. */
export function isPortablePath(path: string): boolean {
  return path
    .split('/')
    .every((name) => /[^. ]$/.test(name) && name.search(FORBIDDEN_CHARACTERS) < 0 && !isDeviceName(name))
}
