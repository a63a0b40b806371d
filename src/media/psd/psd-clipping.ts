import { encodePngBitmap, withCanvas } from './psd-pixels.ts'
import type { PsdBitmap, PsdLayerRecord } from './psd-types.ts'

/**
 * Puts a layer into a group with what is clipped to it, where they look different one above the other: the group is
 * blended as a whole, with the layer's opacity, styles and edges.
 */
export async function groupClippedLayers(records: readonly PsdLayerRecord[]): Promise<PsdLayerRecord[]> {
  const grouped: PsdLayerRecord[] = []
  for (let start = 0, end = 1; start < records.length; start = end++) {
    while (records[end]?.clipping) end++
    const [base, ...clipped] = records.slice(start, end)
    if (clipped.length === 0 || base!.clipping) grouped.push(base!, ...clipped)
    else grouped.push(...(await groupOf(base!, clipped)))
  }
  return grouped
}

async function groupOf(base: PsdLayerRecord, clipped: PsdLayerRecord[]): Promise<PsdLayerRecord[]> {
  const { image, children, mask: _mask, ...looks } = base
  const isPlain = base.opacity === 100 && base.blendMode === 'normal' && base.effects.length === 0
  const content: PsdLayerRecord = { ...base, opacity: 100, blendMode: 'normal', effects: [], visible: true }
  if (image) {
    const { solid, shape, isSoft } = await separateShape(image)
    if (isPlain && !isSoft) return [base, ...clipped]
    const inside = clipped.map((record) => ({ ...record, clipping: false }))
    return [{ ...looks, children: [{ ...content, image: solid }, ...inside], mask: shape }]
  }
  return isPlain || !children ? [base, ...clipped] : [{ ...looks, passThrough: false, children: [content, ...clipped] }]
}

/** The picture without translucent pixels, and a white one that has its alpha. */
async function separateShape(image: PsdBitmap) {
  const bitmap = await createImageBitmap(image.blob)
  const { data } = await withCanvas(image, (context) => {
    context.drawImage(bitmap, 0, 0)
    bitmap.close()
    return context.getImageData(0, 0, image.width, image.height)
  })
  const white = new Uint8ClampedArray(data.length).fill(255)
  let isSoft = false
  for (let at = 3; at < data.length; at += 4) {
    const alpha = data[at]!
    white[at] = alpha
    if (alpha > 0 && alpha < 255) isSoft = true
    if (alpha > 0) data[at] = 255
  }
  if (!isSoft) return { solid: image, shape: image, isSoft }
  const { blob: _blob, ...place } = image
  return {
    solid: await encodePngBitmap({ ...place, data }),
    shape: await encodePngBitmap({ ...place, data: white }),
    isSoft,
  }
}
