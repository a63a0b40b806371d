import type { AssetHdrInfo } from '../../document/records/document-types.ts'
import { createGpuContext, requireFloatTargets } from '../../render/gpu/gpu-context.ts'
import { isExrFile } from '../exr/exr-header.ts'
import { decodeExrInPool } from '../exr/exr-pool.ts'
import { exrThumbnail } from '../exr/exr-preview.ts'
import type { ExrImage } from '../exr/exr-types.ts'
import { isSvgFile } from '../svg/svg-size.ts'
import { probeFilm } from './film-probe.ts'
import type { MediaKind } from './media-kind.ts'
import { MediaRefusal, unreadableFileRefusal } from './refusals.ts'
import { probeSound } from './sound-probe.ts'

export interface MediaProbe {
  /** What the file turned out to be, where that may differ from what its name says. */
  type?: MediaKind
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
  if (file.size === 0) throw await unreadableFileRefusal(file, kind)
  if (kind === 'image' && isExrFile(file)) return probeExr(file)
  const url = URL.createObjectURL(file)
  try {
    if (kind === 'image') return await (isSvgFile(file) ? probeDrawing(url) : probeStill(file))
    return await (kind === 'audio' ? probeSound(url, file) : probeFilm(url, file))
  } catch (error) {
    throw error instanceof MediaRefusal ? error : await unreadableFileRefusal(file, kind)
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

/** Decoded as the compositor does it: an image element also takes a file of which only the beginning is there. */
async function probeStill(file: File): Promise<MediaProbe> {
  const picture = await createImageBitmap(file)
  const { width, height } = picture
  picture.close()
  return { width, height }
}

async function probeDrawing(url: string): Promise<MediaProbe> {
  const image = new Image()
  await new Promise((resolve, reject) => {
    image.onload = resolve
    image.onerror = reject
    image.src = url
  })
  return { width: image.naturalWidth, height: image.naturalHeight }
}
