export type ExportMode = 'video' | 'audio' | 'video-audio'
export type OutputFormat = 'mp4' | 'mov' | 'webm' | 'mkv' | 'png' | 'jpg' | 'wav'
export type QualityPreset = 'draft' | 'standard' | 'high'

export const EXPORT_MODES: readonly { value: ExportMode; label: string }[] = [
  { value: 'video', label: 'Video only' },
  { value: 'audio', label: 'Audio only' },
  { value: 'video-audio', label: 'Video + audio' },
]

const VIDEO_FORMATS: readonly OutputFormat[] = ['mp4', 'mov', 'webm', 'mkv']

/** In the order in which they are offered. */
export const OUTPUT_FORMATS_BY_MODE: Record<ExportMode, readonly OutputFormat[]> = {
  video: [...VIDEO_FORMATS, 'png', 'jpg'],
  audio: ['wav'],
  'video-audio': VIDEO_FORMATS,
}

export const OUTPUT_FORMAT_LABELS: Record<OutputFormat, string> = {
  mp4: 'MP4',
  mov: 'MOV',
  webm: 'WebM',
  mkv: 'MKV',
  png: 'PNG sequence (folder)',
  jpg: 'JPG sequence (folder)',
  wav: 'WAV',
}

export const QUALITY_PRESETS: readonly { value: QualityPreset; label: string }[] = [
  { value: 'draft', label: 'Draft · smaller files' },
  { value: 'standard', label: 'Standard · balanced' },
  { value: 'high', label: 'High · best quality' },
]

export const isSequenceFormat = (format: OutputFormat): format is 'png' | 'jpg' => format === 'png' || format === 'jpg'
export const isVideoFormat = (format: OutputFormat): boolean => VIDEO_FORMATS.includes(format)
export const defaultFormatOf = (mode: ExportMode): OutputFormat => (mode === 'audio' ? 'wav' : 'mp4')

export interface QualityValues {
  videoBitrateMbps: number
  audioBitrateKbps: number
  jpegQuality: number
}

const QUALITY_VALUES: Record<QualityPreset, QualityValues> = {
  draft: { videoBitrateMbps: 8, audioBitrateKbps: 128, jpegQuality: 75 },
  standard: { videoBitrateMbps: 32, audioBitrateKbps: 192, jpegQuality: 92 },
  high: { videoBitrateMbps: 80, audioBitrateKbps: 320, jpegQuality: 100 },
}

/** What a preset sets for a kind of output; nothing for lossless ones. */
export function qualityValues(preset: QualityPreset, mode: ExportMode, format: OutputFormat): Partial<QualityValues> {
  const { videoBitrateMbps, audioBitrateKbps, jpegQuality } = QUALITY_VALUES[preset]
  if (format === 'jpg') return { jpegQuality }
  if (!isVideoFormat(format)) return {}
  return mode === 'video-audio' ? { videoBitrateMbps, audioBitrateKbps } : { videoBitrateMbps }
}

/** The preset whose values all hold at the moment. */
export function matchingPreset(values: QualityValues, mode: ExportMode, format: OutputFormat): QualityPreset | null {
  for (const { value: preset } of QUALITY_PRESETS) {
    const wanted = Object.entries(qualityValues(preset, mode, format))
    if (wanted.length > 0 && wanted.every(([name, value]) => values[name as keyof QualityValues] === value)) {
      return preset
    }
  }
  return null
}
