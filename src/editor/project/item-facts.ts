/*
 * Builds the label and value pairs that describe a composition or an asset, in the order in which
 * they are listed. A composition fills every row from its own fields. An asset also draws on
 * stored file facts and audio tags, either of which may be null, and loses the rows that end up
 * without a value.
 */
import type { Asset, Composition } from '../../document/records/document-types.ts'
import { baseNameOfPath } from '../../media/asset-store/desktop-paths.ts'
import { formatShortDuration } from './project-items.ts'

export interface StoredMediaFacts {
  size: number
  mime: string
}

export interface AudioTags {
  artist?: string
  album?: string
  cover?: Blob
}

type Fact = [label: string, value: string]

export function compositionFacts({ layers, width, height, fps, duration }: Composition): Fact[] {
  return [
    ['Type', 'Composition'],
    ['Layers', String(layers.length)],
    ['Resolution', `${width} × ${height}`],
    ['Frame rate', `${fps} fps`],
    ['Duration', formatShortDuration(duration, fps)],
  ]
}

const TYPE_NAMES = { image: 'Image', audio: 'Audio', video: 'Video' }

/** Only what is known. */
export function assetFacts(asset: Asset, media: StoredMediaFacts | null, tags: AudioTags | null): Fact[] {
  const { type, hdr, width, height, duration, sequence, hasAudio, objectUrl, filePath } = asset
  // A condition that fails leaves false, undefined or an empty string, which the map turns into
  // undefined for the filter below. Audio is denied for a video just when hasAudio is exactly
  // false, not when it is unknown.
  const facts: [string, string | false | undefined][] = [
    ['Type', TYPE_NAMES[type]],
    ['Color', hdr && `HDR · ${hdr.bitDepth}-bit source · 32-bit processing`],
    ['Preview', hdr && 'SDR display; source preserved'],
    ['Artist', tags?.artist],
    ['Album', tags?.album],
    ['Resolution', type !== 'audio' && `${width} × ${height}`],
    ['Duration', duration !== undefined && `${duration.toFixed(2)}s`],
    ['Frame rate', sequence && `${sequence.fps} fps (sequence)`],
    ['Audio', type === 'video' && (hasAudio === false ? 'No audio track' : 'Contains audio')],
    ['File', filePath && baseNameOfPath(filePath)],
    ['File size', media && formatFileSize(media.size)],
    ['Format', media?.mime],
    ['Status', !objectUrl && 'Offline (reimport file)'],
  ].map(([label, value]) => [label as string, value || undefined])
  return facts.filter((fact): fact is Fact => Boolean(fact[1]))
}

/**
 * Units step by 1024: 1023 stays in bytes and 1536 gives 1.5 KB.
 */
function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 2 ** 20) return `${(bytes / 1024).toFixed(1)} KB`
  return bytes < 2 ** 30 ? `${(bytes / 2 ** 20).toFixed(1)} MB` : `${(bytes / 2 ** 30).toFixed(2)} GB`
}
