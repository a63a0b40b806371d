import type { Asset } from '../../document/records/document-types.ts'
import { VideoSourceManager } from '../../media/frames/video-source-manager.ts'
import { readContainer } from '../../sound/media-container.ts'

/** As many pixels as a line of the project panel shows on a fine screen. */
const WIDTH = 52
const HEIGHT = 36

/** By the record, as the panel comes and goes with its tab. */
const thumbnails = new WeakMap<Asset, Promise<string | null>>()
let lastPhoto: Promise<unknown> = Promise.resolve()
let lastFilm: Promise<unknown> = Promise.resolve()

/** A photo, or the first picture of a film, at the size of a line; null for a film that can't be decoded. */
export function assetThumbnail(asset: Asset, url: string): Promise<string | null> {
  const thumbnail =
    thumbnails.get(asset) ?? (asset.type === 'video' ? filmThumbnail(asset, url) : photoThumbnail(asset, url))
  thumbnails.set(asset, thumbnail)
  return thumbnail
}

/**
 * The page would stand still while it decodes photos of many megapixels to show them itself, whenever they come into
 * view. One after the other, as together they could fill the memory.
 */
function photoThumbnail({ width = WIDTH, height = HEIGHT }: Asset, url: string): Promise<string> {
  const scale = Math.min(1, Math.max(WIDTH / width, HEIGHT / height))
  const thumbnail = lastPhoto.then(async () => {
    const photo = await (await fetch(url)).blob()
    const picture = await createImageBitmap(photo, {
      resizeWidth: Math.ceil(width * scale),
      resizeHeight: Math.ceil(height * scale),
      resizeQuality: 'medium',
    })
    return toDataUrl(picture, 'image/png', picture)
  })
  // Drawings, for one, can only be shown by the page.
  const shown = thumbnail.catch(() => url)
  lastPhoto = shown
  return shown
}

/** Decoded here, as the browser's player has no picture while its window is behind others. */
function filmThumbnail(asset: Asset, url: string): Promise<string | null> {
  const thumbnail = readContainer(url, async (input) => {
    const track = await input.getPrimaryVideoTrack()
    if (!track || !(await track.canDecode())) return null
    const { CanvasSink } = await import('mediabunny')
    for await (const { canvas } of new CanvasSink(track, { height: HEIGHT }).canvases()) {
      return toDataUrl(canvas, 'image/jpeg', canvas)
    }
    return null
  })
  return thumbnail.catch(() => null).then((picture) => picture ?? compositorThumbnail(asset, url))
}

/** For films that the browser has no decoder for, such as ProRes; one after the other, too. */
function compositorThumbnail({ id, width = WIDTH, height = HEIGHT }: Asset, url: string): Promise<string | null> {
  const thumbnail = lastFilm.then(async () => {
    const sources = new VideoSourceManager()
    try {
      const frame = await sources.seekPatiently(id, url, 0)
      return frame && toDataUrl(frame, 'image/jpeg', { width: Math.ceil((width * HEIGHT) / height), height: HEIGHT })
    } finally {
      sources.destroy()
    }
  })
  const shown = thumbnail.catch(() => null)
  lastFilm = shown
  return shown
}

function toDataUrl(
  picture: CanvasImageSource,
  type: string,
  { width, height }: { width: number; height: number },
): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d', { willReadFrequently: true })!.drawImage(picture, 0, 0, width, height)
  return canvas.toDataURL(type, 0.8)
}
