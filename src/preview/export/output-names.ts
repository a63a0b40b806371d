import { avoidDeviceName } from '../../base/device-names.ts'
import { isSequenceFormat, type OutputFormat } from './output-formats.ts'

// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u001f]/g

/** Most systems take 255 bytes, of which endings, and numbers of frames, need some. */
const LONGEST_NAME = 230

function shortened(name: string): string {
  const bytes = new TextEncoder().encode(name)
  // Of a letter that is cut, nothing is left.
  return new TextDecoder().decode(bytes.subarray(0, LONGEST_NAME), { stream: true })
}

/** A name that every system takes for a file or folder. */
export function sanitizeOutputName(text: string): string {
  const name = shortened(
    text
      .trim()
      .replace(CONTROL_CHARACTERS, '')
      .replace(/[\\/:*?"<>|]+/g, '-')
      .replace(/\s+/g, '-')
      .replace(/-+/g, '-')
      .replace(/^-|-$/g, ''),
  ).replace(/[. ]+$/, '')
  if (name === '' || name === '.' || name === '..') return 'render'
  return avoidDeviceName(name)
}

/** What the render is called where it is written: a file, or the folder of a sequence. */
export function outputNameOf(baseName: string, format: OutputFormat): string {
  return isSequenceFormat(format) ? baseName : `${baseName}.${format}`
}

/** Frames count from 1. */
export function frameFileName(baseName: string, index: number, count: number, format: 'png' | 'jpg'): string {
  const digits = Math.max(4, String(count).length)
  return `${baseName}_${String(index + 1).padStart(digits, '0')}.${format}`
}
