import { EXR_MIME, isExrFile } from '../exr/exr-header.ts'
import { SVG_MIME } from '../svg/svg-document.ts'

export type MediaKind = 'image' | 'video' | 'audio'

interface MediaFormat {
  mime: `${MediaKind}/${string}`
  /** Numbered files are the frames of a sequence. */
  isFrame?: true
  /** Browsers show it inside a drawing. */
  isLinkable?: true
  /** Known only so that its refusal can say what to do. */
  isRefused?: true
}

const STILL = { isFrame: true, isLinkable: true } as const

/** By the ending of a name. Photoshop documents aren't here: they are PNG files before they are stored. */
const FORMATS: ReadonlyMap<string, MediaFormat> = new Map<string, MediaFormat>([
  ['png', { mime: 'image/png', ...STILL }],
  ['apng', { mime: 'image/apng', isLinkable: true }],
  ['jpg', { mime: 'image/jpeg', ...STILL }],
  ['jpeg', { mime: 'image/jpeg', ...STILL }],
  ['gif', { mime: 'image/gif', isLinkable: true }],
  ['webp', { mime: 'image/webp', ...STILL }],
  ['avif', { mime: 'image/avif', ...STILL }],
  ['bmp', { mime: 'image/bmp', ...STILL }],
  ['ico', { mime: 'image/x-icon', isLinkable: true }],
  ['svg', { mime: SVG_MIME, isLinkable: true }],
  ['svgz', { mime: SVG_MIME }],
  ['exr', { mime: EXR_MIME, isFrame: true }],
  ['tif', { mime: 'image/tiff', isRefused: true }],
  ['tiff', { mime: 'image/tiff', isRefused: true }],
  ['mp4', { mime: 'video/mp4' }],
  ['m4v', { mime: 'video/mp4' }],
  ['mov', { mime: 'video/quicktime' }],
  ['webm', { mime: 'video/webm' }],
  ['mkv', { mime: 'video/x-matroska' }],
  ['mts', { mime: 'video/mp2t' }],
  ['m2ts', { mime: 'video/mp2t' }],
  ['ogv', { mime: 'video/ogg' }],
  ['avi', { mime: 'video/x-msvideo', isRefused: true }],
  ['mp3', { mime: 'audio/mpeg' }],
  ['wav', { mime: 'audio/wav' }],
  ['m4a', { mime: 'audio/mp4' }],
  ['aac', { mime: 'audio/aac' }],
  ['ogg', { mime: 'audio/ogg' }],
  ['oga', { mime: 'audio/ogg' }],
  ['opus', { mime: 'audio/ogg' }],
  ['flac', { mime: 'audio/flac' }],
  ['aif', { mime: 'audio/aiff', isRefused: true }],
  ['aiff', { mime: 'audio/aiff', isRefused: true }],
])

/** What a file picker offers. */
export const MEDIA_ACCEPT = [
  'image/*',
  'video/*',
  'audio/*',
  '.psd',
  ...[...FORMATS.keys()].map((it) => `.${it}`),
].join()

/** Undefined for names that are no medium's. */
export const formatOfName = (name: string): MediaFormat | undefined =>
  FORMATS.get(/\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? '')

/** Whether the importer reads files with this ending. */
export function isReadableEnding(ending: string): boolean {
  const format = FORMATS.get(ending)
  return format !== undefined && !format.isRefused
}

export const endingOfMime = (mime: string): string | undefined =>
  [...FORMATS.keys()].find((ending) => FORMATS.get(ending)!.mime === mime)

/** Null for files that are no medium. */
export function mediaKindOfFile(file: { name: string; type: string }): MediaKind | null {
  if (isExrFile(file)) return 'image'
  const kindOf = (mime = '') => (['image', 'video', 'audio'] as const).find((kind) => mime.startsWith(`${kind}/`))
  return kindOf(file.type) ?? kindOf(formatOfName(file.name)?.mime) ?? null
}
