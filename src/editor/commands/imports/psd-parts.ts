import type { Asset, Project } from '../../../document/records/document-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { isPsdFile, runPsdWorker } from '../../../media/psd/psd-file.ts'
import { withCanvas } from '../../../media/psd/psd-pixels.ts'
import type { PsdBitmap, PsdLayerRecord } from '../../../media/psd/psd-types.ts'
import { clampName } from '../../state/names.ts'
import {
  documentOfPart,
  type PartVersion,
  placeInDocument,
  refuseVersionWithoutLayer,
  sizeAround,
} from './document-parts.ts'
import { maskName } from './psd-compositions.ts'

/**
 * What another version of a Photoshop document holds for an asset that was one of its layers: the layer of the same name,
 * in a frame with the same middle, so that it lies where it does in the new document. Null for all other assets and files.
 */
export async function pictureOfPart(asset: Asset, file: File, project: Project): Promise<PartVersion | null> {
  const document = isPsdFile(file) && !asset.vector ? documentOfPart(asset, project) : null
  if (!document) return null
  const psd = await runPsdWorker(file, document.importKey!.endsWith('#basic') ? 'basic' : 'full')
  const pictures = picturesOf(psd.layers)
  const candidates = pictures.filter(({ name }) => clampName(name) === asset.name)
  // The composition may have got another size since, which says nothing about the document.
  const [picture] = [psd.width / document.width, 1]
    .flatMap((enlargement) =>
      candidates.map(({ bitmap }) => ({ bitmap, enlargement, margin: marginOf(bitmap, asset, enlargement) })),
    )
    .toSorted((a, b) => a.margin.misfit - b.margin.misfit)
  if (!picture) {
    const names = pictures.map(({ name }) => name)
    refuseVersionWithoutLayer(asset, file.name, names, project)
    return null
  }
  const { bitmap, enlargement, margin } = picture
  const earlier = asset.placeInDocument
  const isSameSize = earlier?.width === psd.width && earlier.height === psd.height
  const isAlike = margin.misfit <= 2 * enlargement
  const frame = isSameSize ? frameAround(asset, earlier, bitmap) : withMargin(bitmap, isAlike ? margin : NO_MARGIN)
  const blob = await cutOut(bitmap, frame)
  return { file: new File([blob], `${asset.name}.png`, { type: 'image/png' }), place: placeInDocument(frame, psd) }
}

function picturesOf(records: readonly PsdLayerRecord[]): { name: string; bitmap: PsdBitmap }[] {
  return records.flatMap(({ name, image, mask, children = [] }) => [
    ...(image ? [{ name, bitmap: image }] : []),
    ...(mask ? [{ name: maskName(name), bitmap: mask }] : []),
    ...picturesOf(children),
  ])
}

type Frame = Omit<PsdBitmap, 'blob'>

function frameAround({ width = 0, height = 0 }: Asset, middle: { x: number; y: number }, bitmap: PsdBitmap): Frame {
  const box: Rect = { x: bitmap.left, y: bitmap.top, w: bitmap.width, h: bitmap.height }
  const size = sizeAround({ width, height }, middle, box)
  return { ...size, left: Math.round(middle.x - size.width / 2), top: Math.round(middle.y - size.height / 2) }
}

/** What is left and right, and above and below, when a layer lies where the earlier version has it. */
interface Margin {
  x: number
  y: number
  misfit: number
}

const NO_MARGIN: Margin = { x: 0, y: 0, misfit: 0 }

function marginOf(bitmap: PsdBitmap, { width = 0, height = 0 }: Asset, enlargement: number): Margin {
  const x = Math.round(width * enlargement) - bitmap.width
  const y = Math.round(height * enlargement) - bitmap.height
  return { x, y, misfit: Math.max(Math.abs(x), Math.abs(y)) }
}

/** Layers are cut off at whole pixels, which are smaller in a larger version: both must have the same proportions. */
function withMargin({ left, top, width, height }: PsdBitmap, { x, y }: Margin): Frame {
  return { left: left - Math.floor(x / 2), top: top - Math.floor(y / 2), width: width + x, height: height + y }
}

async function cutOut({ blob, ...box }: PsdBitmap, { left, top, width, height }: Frame): Promise<Blob> {
  if (left === box.left && top === box.top && width === box.width && height === box.height) return blob
  const picture = await createImageBitmap(blob)
  return withCanvas({ width, height }, (context) => {
    context.drawImage(picture, box.left - left, box.top - top)
    picture.close()
    return context.canvas.convertToBlob()
  })
}
