import { mimeTypeForFileName } from '../asset-store/mime-types.ts'
import { isExrFile } from '../exr/exr-header.ts'

export type MediaKind = 'image' | 'video' | 'audio'

const KINDS_BY_NAME: readonly (readonly [RegExp, MediaKind])[] = [
  [/\.(mov|mp4|m4v|webm|ogv|avi|mkv|mts|m2ts)$/i, 'video'],
  [/\.(png|jpe?g|gif|webp|avif|bmp|svgz?)$/i, 'image'],
  [/\.(mp3|wav|ogg|m4a|aac|flac|aiff?)$/i, 'audio'],
]

/** Whether the importer takes a file of this name. */
export function isMediaFileName(name: string): boolean {
  return mediaKindOfFile({ name, type: mimeTypeForFileName(name) }) !== null
}

/** Null for files that are no medium. */
export function mediaKindOfFile(file: { name: string; type: string }): MediaKind | null {
  if (isExrFile(file)) return 'image'
  const kind = (['image', 'video', 'audio'] as const).find((name) => file.type.startsWith(`${name}/`))
  return kind ?? KINDS_BY_NAME.find(([pattern]) => pattern.test(file.name))?.[1] ?? null
}
