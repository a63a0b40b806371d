import type { AudioCodec, MetadataTags, OutputFormat as Container, VideoCodec } from 'mediabunny'
import { isVideoFormat, type OutputFormat } from './output-formats.ts'
import { sizeError } from './render-settings.ts'

export type Packages = typeof import('mediabunny')

/** The encoders are a package of their own, loaded with the first render. */
export async function loadEncoders(): Promise<Packages> {
  const media = await import('mediabunny')
  // Chromium has no encoder for the sound that most players expect in an MP4.
  if (!(await media.canEncodeAudio('aac'))) {
    const { registerAacEncoder } = await import('@mediabunny/aac-encoder')
    registerAacEncoder()
  }
  return media
}

export function createContainer(media: Packages, format: OutputFormat, tags: MetadataTags = {}): Container {
  if (format === 'mp4') return new media.Mp4OutputFormat({ fastStart: false })
  if (format === 'mov') return new media.MovOutputFormat({ fastStart: false })
  if (format === 'webm') return new media.WebMOutputFormat()
  if (format === 'mkv') return new media.MkvOutputFormat()
  // The usual list of a WAV file, which most programs read, has no way to say how other letters are encoded.
  const isPlain = Object.values(tags).every((value) => typeof value !== 'string' || /^\p{ASCII}*$/u.test(value))
  return new media.WavOutputFormat({ metadataFormat: isPlain ? 'info' : 'id3' })
}

/** Most players read the description of MP4 and MOV files under another name than the package writes. */
export function readableTags(format: OutputFormat, tags: MetadataTags): MetadataTags {
  const isMp4OrMov = format === 'mp4' || format === 'mov'
  return isMp4OrMov && tags.description ? { ...tags, raw: { ...tags.raw, desc: tags.description } } : tags
}

interface VideoEncoding {
  width: number
  height: number
  bitrate: number
  fps: number
}

export async function resolveVideoCodec(
  media: Packages,
  format: OutputFormat,
  { width, height, bitrate, fps }: VideoEncoding,
): Promise<VideoCodec> {
  const candidates: VideoCodec[] = format === 'webm' ? ['vp9', 'vp8'] : ['avc', 'vp9', 'vp8']
  const supported = createContainer(media, format).getSupportedVideoCodecs()
  for (const codec of candidates) {
    const isOffered = supported.includes(codec)
    if (isOffered && (await media.canEncodeVideo(codec, { width, height, bitrate, frameRate: fps }))) return codec
  }
  throw new Error(
    `${format.toUpperCase()} video encoding is not supported at ${width} × ${height}. Try a lower resolution or the MKV/WebM format.`,
  )
}

/** Whether films of a size that can be rendered do without the codec that every player of their format knows. */
export async function lacksUsualCodec(format: OutputFormat, encoding: VideoEncoding): Promise<boolean> {
  if (!isVideoFormat(format) || format === 'webm' || sizeError({ ...encoding, format })) return false
  const codec = await resolveVideoCodec(await loadEncoders(), format, encoding).catch(() => null)
  return codec !== null && codec !== 'avc'
}

interface AudioEncoding {
  codec: AudioCodec
  bitrate?: number
}

export async function resolveAudioEncoding(
  media: Packages,
  format: OutputFormat,
  audioBitrateKbps: number,
  { numberOfChannels, sampleRate }: Pick<AudioBuffer, 'numberOfChannels' | 'sampleRate'>,
): Promise<AudioEncoding> {
  const isWav = format === 'wav'
  if (!isWav && !(Number.isFinite(audioBitrateKbps) && audioBitrateKbps > 0)) {
    throw new Error('Audio bitrate must be a positive number. Choose a quality preset or enter a valid bitrate.')
  }
  const bitrate = isWav ? {} : { bitrate: Math.round(audioBitrateKbps * 1000) }
  const codecs = createContainer(media, format).getSupportedAudioCodecs()
  const codec = await media.getFirstEncodableAudioCodec(codecs, { numberOfChannels, sampleRate, ...bitrate })
  if (codec) return { codec, ...bitrate }
  const name = format.toUpperCase()
  throw new Error(
    isWav
      ? `${name} audio encoding is not supported by this browser.`
      : `${name} audio encoding is not supported at ${audioBitrateKbps} kbps on this device. Try the Standard quality preset or a different output format.`,
  )
}
