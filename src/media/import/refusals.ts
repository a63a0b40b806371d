import type { InputTrack } from 'mediabunny'
import { isReadableEnding, type MediaKind } from './media-kind.ts'

/** A file that can't be imported, for a reason that is known. */
export class MediaRefusal extends Error {}

const FAILURES: Record<MediaKind, string> = {
  image: 'Failed to decode image',
  audio: 'Failed to read audio metadata',
  video: 'Failed to read video metadata',
}

const ADVICE: Record<MediaKind, string> = {
  image: 'Convert it to PNG, JPEG or EXR.',
  audio: 'Convert it to WAV, FLAC or AAC.',
  video: 'Convert it to ProRes, H.264 or VP9.',
}

/** Found by a few bytes that other files have too, or holding many kinds of things: the name tells more. */
const VAGUE_FORMATS = new Set(['cur', 'ico', 'asf', 'gz', 'zip', 'cfb', 'xml'])
const FORMAT_NAMES = new Map([
  ['tif', 'TIFF'],
  ['aif', 'AIFF'],
])

const CODEC_NAMES = new Map([
  ['hevc', 'HEVC (H.265)'],
  ['avc', 'H.264'],
  ['AVdh', 'DNxHR'],
  ['AVdn', 'DNxHD'],
  ['mp4v', 'MPEG-4 Visual'],
  ['CFHD', 'CineForm'],
  ['alac', 'Apple Lossless'],
])

/** By the numbers that WAV files give them. */
const WAV_CODECS = new Map([
  [0x02, 'ADPCM'],
  [0x11, 'ADPCM'],
  [0x31, 'GSM'],
])

/** “fmt ”, as a number. */
const FORMAT_CHUNK = 0x20746d66

/** The coding of a WAV file's sound, where it is known to be one that can't be decoded. */
async function wavCodecOf(file: File): Promise<string | undefined> {
  const head = new DataView(await file.slice(0, 4096).arrayBuffer())
  for (let at = 12; at + 10 <= head.byteLength; at += 8 + head.getUint32(at + 4, true)) {
    if (head.getUint32(at, true) === FORMAT_CHUNK) return WAV_CODECS.get(head.getUint16(at + 8, true))
  }
  return undefined
}

/** Ogg files name their codings in the first pages. */
export async function hasTheoraPictures(file: File): Promise<boolean> {
  const head = new TextDecoder('latin1').decode(await file.slice(0, 4096).arrayBuffer())
  return head.startsWith('OggS') && head.includes('theora')
}

/** Browsers decode no pictures beyond this. */
const MOST_PIXELS = 2 ** 28

/** The size of a PNG file's picture, where it is the reason that it can't be shown. */
async function excessiveSizeOf(file: File): Promise<string | null> {
  const head = new DataView(await file.slice(0, 24).arrayBuffer())
  if (head.byteLength < 24 || head.getUint32(0) !== 0x89504e47) return null
  const [width, height] = [head.getUint32(16), head.getUint32(20)]
  return width * height > MOST_PIXELS ? `${width} × ${height} pixels` : null
}

/** Why the browser could not open a file. */
export async function unreadableFileRefusal(file: File, kind: MediaKind): Promise<MediaRefusal> {
  const refusal = (reason: string) => new MediaRefusal(`${FAILURES[kind]}: ${reason}`)
  // The browser finds no file under a name that it can't write.
  if (file.size === 0 && file.name.includes('\uFFFD')) {
    return refusal(`the name “${file.name}” has characters that can’t be read. Rename the file.`)
  }
  if (file.size === 0) return refusal(`“${file.name}” is empty.`)
  const excessiveSize = await excessiveSizeOf(file)
  if (excessiveSize) return refusal(`“${file.name}” is too large, with ${excessiveSize}.`)
  if (kind === 'video' && (await hasTheoraPictures(file))) {
    return new MediaRefusal(`This film’s pictures are coded in Theora, which can’t be decoded here. ${ADVICE.video}`)
  }
  const { fileTypeFromBlob } = await import('file-type')
  const found = (await fileTypeFromBlob(file).catch(() => undefined))?.ext
  const format = found && !VAGUE_FORMATS.has(found) ? found : (/\.(\w+)$/.exec(file.name)?.[1]?.toLowerCase() ?? found)
  const wavCodec = format === 'wav' && (await wavCodecOf(file))
  if (wavCodec) return soundCodecRefusal(wavCodec)
  if (!format || isReadableEnding(format)) return refusal(`“${file.name}” is damaged or cut off.`)
  return refusal(`${FORMAT_NAMES.get(format) ?? format.toUpperCase()} files are not supported. ${ADVICE[kind]}`)
}

export async function codecNameOf(track: InputTrack): Promise<string> {
  const codec = (await track.getCodec()) ?? String(await track.getInternalCodecId()).trim()
  return CODEC_NAMES.get(codec) ?? codec.toUpperCase()
}

function soundCodecRefusal(name: string): MediaRefusal {
  return new MediaRefusal(`This sound is coded in ${name}, which can’t be decoded here. ${ADVICE.audio}`)
}

export async function codecRefusal(track: InputTrack): Promise<MediaRefusal> {
  if ((await track.getCodec()) === 'prores') {
    return new MediaRefusal('ProRes can only be read from a plain MOV file. Copy this film into one.')
  }
  const name = await codecNameOf(track)
  if (track.isAudioTrack()) return soundCodecRefusal(name)
  return new MediaRefusal(`This film’s pictures are coded in ${name}, which can’t be decoded here. ${ADVICE.video}`)
}
