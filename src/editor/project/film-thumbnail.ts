import type { Asset } from '../../document/records/document-types.ts'
import { readContainer } from '../../sound/media-container.ts'

/** As many pixels as a line of the project panel shows on a fine screen. */
const HEIGHT = 36

/** By the record, as the panel comes and goes with its tab. */
const thumbnails = new WeakMap<Asset, Promise<string | null>>()

/** The first picture of a film; null when it can't be decoded. */
export function filmThumbnail(film: Asset, url: string): Promise<string | null> {
  const thumbnail = thumbnails.get(film) ?? drawThumbnail(url).catch(() => null)
  thumbnails.set(film, thumbnail)
  return thumbnail
}

/** Decoded here, as the browser's player has no picture while its window is behind others. */
function drawThumbnail(url: string): Promise<string | null> {
  return readContainer(url, async (input) => {
    const track = await input.getPrimaryVideoTrack()
    if (!track || !(await track.canDecode())) return null
    const { CanvasSink } = await import('mediabunny')
    for await (const { canvas } of new CanvasSink(track, { height: HEIGHT }).canvases()) {
      const picture = Object.assign(document.createElement('canvas'), { width: canvas.width, height: canvas.height })
      picture.getContext('2d', { willReadFrequently: true })!.drawImage(canvas, 0, 0)
      return picture.toDataURL('image/jpeg', 0.8)
    }
    return null
  })
}
