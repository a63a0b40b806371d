import type { Input } from 'mediabunny'
import { isPositiveFinite } from '../../document/evaluation/frame-index.ts'
import type { AssetHdrInfo } from '../../document/records/document-types.ts'
import { createGpuContext, requireFloatTargets } from '../../render/compositor/gpu/gpu-context.ts'
import { isExrFile } from '../exr/exr-header.ts'
import { decodeExrInPool } from '../exr/exr-pool.ts'
import { exrThumbnail } from '../exr/exr-preview.ts'
import type { ExrImage } from '../exr/exr-types.ts'
import { readQuickTimeSampleTable } from '../frames/quicktime-table.ts'
import { probeFrameRate } from '../shared/frame-rate-probe.ts'
import type { MediaKind } from './media-kind.ts'

export interface MediaProbe {
  width: number
  height: number
  duration?: number
  hasAudio?: boolean
  fps?: number
  hdr?: AssetHdrInfo
  /** Decoded on the way; whoever draws it first need not do so again. */
  exrImage?: ExrImage
}

/** Reads what an asset has to know of its file. Fails with a sentence when the file can't be used. */
export async function probeMediaFile(file: File, kind: MediaKind): Promise<MediaProbe> {
  if (kind === 'image' && isExrFile(file)) return probeExr(file)
  const url = URL.createObjectURL(file)
  try {
    if (kind === 'image') return await probeImage(url)
    return kind === 'audio' ? await probeAudio(url) : await probeVideo(url, file)
  } finally {
    URL.revokeObjectURL(url)
  }
}

async function probeExr(file: File): Promise<MediaProbe> {
  const gl = createGpuContext(new OffscreenCanvas(1, 1))
  if (!gl) throw new Error('HDR EXR import requires WebGL 2.')
  try {
    requireFloatTargets(gl)
    const exrImage = await decodeExrInPool(file)
    const { width, height, bitDepth, primaries } = exrImage
    if (Math.max(width, height) > (gl.getParameter(gl.MAX_TEXTURE_SIZE) as number)) {
      throw new Error("EXR exceeds this GPU's maximum texture size.")
    }
    const hdr: AssetHdrInfo = { format: 'exr', bitDepth, thumbnail: exrThumbnail(exrImage), primaries }
    return { width, height, exrImage, hdr }
  } finally {
    gl.getExtension('WEBGL_lose_context')?.loseContext()
  }
}

function probeImage(url: string): Promise<MediaProbe> {
  return new Promise((resolve, reject) => {
    const image = new Image()
    image.crossOrigin = 'anonymous'
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = () => reject(new Error('Failed to decode image'))
    image.src = url
  })
}

function loadMetadata(element: HTMLMediaElement, url: string, message: string): Promise<void> {
  return new Promise((resolve, reject) => {
    element.preload = 'metadata'
    element.onloadedmetadata = () => resolve()
    element.onerror = () => reject(new Error(message))
    element.src = url
  })
}

async function probeAudio(url: string): Promise<MediaProbe> {
  const audio = new Audio()
  await loadMetadata(audio, url, 'Failed to read audio metadata')
  return { width: 0, height: 0, duration: await durationOf(audio, url), hasAudio: true }
}

async function probeVideo(url: string, file: File): Promise<MediaProbe> {
  const video = document.createElement('video')
  video.muted = true
  const failure = await loadMetadata(video, url, 'Failed to read video metadata').then(
    () => null,
    (error: unknown) => error,
  )
  if (failure || video.videoWidth === 0) {
    const table = await readQuickTimeSampleTable(file)
    if (table) {
      const { width, height, duration } = table
      return { width, height, duration, hasAudio: !failure && (await hasAudioTrack(url)) }
    }
    if (failure) throw failure
  }
  const { videoWidth: width, videoHeight: height } = video
  const duration = await durationOf(video, url)
  video.removeAttribute('src')
  const fps = await probeFrameRate(url).catch(() => undefined)
  return { width, height, duration, hasAudio: await hasAudioTrack(url), ...(isPositiveFinite(fps) && { fps }) }
}

/** Sound counts as present when the file doesn't tell. */
const hasAudioTrack = (url: string): Promise<boolean> =>
  readContainer(url, async (input) => (await input.getPrimaryAudioTrack()) !== null).catch(() => true)

/** Recorders often leave out how long a recording is; then its last packets tell. */
async function durationOf({ duration }: HTMLMediaElement, url: string): Promise<number> {
  return Number.isFinite(duration) ? duration : readContainer(url, (input) => input.computeDuration())
}

/** When the last picture of a film ends, which may be before its sound does. */
export function probePictureDuration(url: string): Promise<number> {
  return readContainer(url, async (input) => ((await input.getPrimaryVideoTrack()) ?? input).computeDuration())
}

async function readContainer<Result>(url: string, read: (input: Input) => Promise<Result>): Promise<Result> {
  const { ALL_FORMATS, Input, UrlSource } = await import('mediabunny')
  const input = new Input({ formats: ALL_FORMATS, source: new UrlSource(url) })
  try {
    return await read(input)
  } finally {
    input.dispose()
  }
}
