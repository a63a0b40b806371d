import type { Asset, Composition, Project } from '../../../document/records/document-types.ts'
import { isPsdFile, runPsdWorker } from '../../../media/psd/psd-file.ts'
import { withCanvas } from '../../../media/psd/psd-pixels.ts'
import type { PsdBitmap, PsdLayerRecord } from '../../../media/psd/psd-types.ts'
import { clampName } from '../../state/names.ts'
import { maskName } from './psd-compositions.ts'

/** What a file with layers became, for an asset that was one of these. */
export function documentOfPart(
  { folderId, filePath, type }: Asset,
  compositions: readonly Composition[],
): Composition | null {
  if (type !== 'image' || filePath || !folderId) return null
  return compositions.find((comp) => comp.folderId === folderId && comp.importKey) ?? null
}

/**
 * What another version of a Photoshop document holds for an asset that was one of its layers: the layer of the same name.
 * Null for all other assets and files.
 */
export async function pictureOfPart(asset: Asset, file: File, { compositions }: Project): Promise<File | null> {
  const document = isPsdFile(file) && !asset.vector ? documentOfPart(asset, compositions) : null
  if (!document) return null
  const psd = await runPsdWorker(file, document.importKey!.endsWith('#basic') ? 'basic' : 'full')
  const pictures = picturesOf(psd.layers).filter(({ name }) => clampName(name) === asset.name)
  // The composition may have got another size since, which says nothing about the document.
  const [picture] = [psd.width / document.width, 1]
    .flatMap((enlargement) =>
      pictures.map(({ bitmap }) => ({ bitmap, enlargement, margin: marginOf(bitmap, asset, enlargement) })),
    )
    .toSorted((a, b) => a.margin.misfit - b.margin.misfit)
  if (!picture) return null
  const { bitmap, enlargement, margin } = picture
  const blob = margin.misfit <= 2 * enlargement ? await withMargin(bitmap, margin) : bitmap.blob
  return new File([blob], `${asset.name}.png`, { type: 'image/png' })
}

function picturesOf(records: readonly PsdLayerRecord[]): { name: string; bitmap: PsdBitmap }[] {
  return records.flatMap(({ name, image, mask, children = [] }) => [
    ...(image ? [{ name, bitmap: image }] : []),
    ...(mask ? [{ name: maskName(name), bitmap: mask }] : []),
    ...picturesOf(children),
  ])
}

/** What is left and right, and above and below, when a layer lies where the earlier version has it. */
interface Margin {
  x: number
  y: number
  misfit: number
}

function marginOf(bitmap: PsdBitmap, { width = 0, height = 0 }: Asset, enlargement: number): Margin {
  const x = Math.round(width * enlargement) - bitmap.width
  const y = Math.round(height * enlargement) - bitmap.height
  return { x, y, misfit: Math.max(Math.abs(x), Math.abs(y)) }
}

/** Layers are cut off at whole pixels, which are smaller in a larger version: both must have the same proportions. */
async function withMargin({ blob, width, height }: PsdBitmap, margin: Margin): Promise<Blob> {
  if (margin.misfit === 0) return blob
  const picture = await createImageBitmap(blob)
  return withCanvas({ width: width + margin.x, height: height + margin.y }, (context) => {
    context.drawImage(picture, Math.floor(margin.x / 2), Math.floor(margin.y / 2))
    picture.close()
    return context.canvas.convertToBlob()
  })
}
