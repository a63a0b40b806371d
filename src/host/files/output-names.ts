import path from 'node:path'
import { avoidDeviceName } from '../../base/device-names.ts'

/** The name under which an output is written: the page's, without what the system can't have in a name. */
export function safeBasename(fileName: string, platform: NodeJS.Platform = process.platform): string {
  const name = (platform === 'win32' ? path.win32 : path.posix).basename(fileName)
  const isExtensionAlone = /^\.+[^.]+$/.test(name)
  const dot = name === '..' ? -1 : name.lastIndexOf('.')
  const extension = isExtensionAlone ? name.slice(dot) : dot > 0 ? name.slice(dot) : ''
  // oxlint-disable-next-line no-control-regex -- Control characters are what is taken out.
  let stem = name.slice(0, name.length - extension.length).replace(/[\0-\x1f]/g, '')
  if (platform === 'win32') stem = stem.replace(/[. ]+$/, '')
  if (/^\.*$/.test(stem)) stem = 'render'
  return (platform === 'win32' ? avoidDeviceName(stem) : stem) + extension
}

/** The form of a path that Windows takes at any length. */
export function longPath(filePath: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32' || filePath.startsWith('\\\\?\\')) return filePath
  const absolute = path.win32.resolve(filePath)
  return absolute.startsWith('\\\\') ? `\\\\?\\UNC\\${absolute.slice(2)}` : `\\\\?\\${absolute}`
}
