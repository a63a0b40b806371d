import type { Asset, Project } from '../../../document/records/document-types.ts'
import { readAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { parseSvg, serializeSvg, SVG_MIME } from '../../../media/svg/svg-document.ts'
import { type LayeredSvg, splitLayeredSvg } from '../../../media/svg/svg-layers.ts'
import { cutSvgPart } from '../../../media/svg/svg-parts.ts'
import {
  isSvgFile,
  normalizeSvgFile,
  setSvgSize,
  svgPixelSize,
  svgPixelsPerUnit,
  type SvgSize,
} from '../../../media/svg/svg-size.ts'
import { clampName } from '../../state/names.ts'
import { documentOfPart, type PartVersion, refuseVersionWithoutLayer, sizeAround } from './document-parts.ts'

/**
 * What another version of a drawing holds for an asset that was one of its layers: the layer of the same name, in a frame
 * with the same middle, so that it lies where it does in the new drawing. Null for all other assets and files.
 */
export async function drawingOfPart(asset: Asset, file: File, project: Project): Promise<PartVersion | null> {
  if (!isSvgFile(file) || !asset.vector || !documentOfPart(asset, project)) return null
  const earlier = await readFrame(asset)
  const drawing = earlier && (await splitLayeredSvg(await ((await normalizeSvgFile(file)) ?? file).text(), file.name))
  if (!drawing) return null
  const scale = enlargement(earlier, drawing)
  const layers = drawing.layers.filter(({ name }) => clampName(name) === asset.name)
  const parts = await Promise.all(layers.map((layer) => cutSvgPart(drawing, layer)))
  const [part] = parts
    .map(({ blob, box: { x, y, w, h } }) => {
      const box = { x: x / scale, y: y / scale, w: w / scale, h: h / scale }
      return { blob, size: sizeAround(earlier.size, earlier.middle, box) }
    })
    .toSorted((a, b) => a.size.width * a.size.height - b.size.width * b.size.height)
  if (!part) {
    const names = drawing.layers.map(({ name }) => name)
    refuseVersionWithoutLayer(asset, file.name, names, project)
    return null
  }
  const { size } = part
  const root = parseSvg(await part.blob.text())!
  const [w, h] = [size.width * scale, size.height * scale]
  root.setAttribute('viewBox', `${earlier.middle.x * scale - w / 2} ${earlier.middle.y * scale - h / 2} ${w} ${h}`)
  setSvgSize(root, size)
  const place = { ...earlier.middle, width: drawing.width / scale, height: drawing.height / scale }
  return { file: new File([serializeSvg(root)], `${asset.name}.svg`, { type: SVG_MIME }), place }
}

/** All in pixels of the asset, which are those of the drawing as it was imported first. */
interface PartFrame {
  size: SvgSize
  middle: { x: number; y: number }
  drawing: SvgSize
  drawingUnit: number
}

/** Of the whole drawing. One whose page alone got wider or taller, as by another letter, still has shapes of the same size. */
function enlargement({ drawing: earlier, drawingUnit }: PartFrame, { width, height, shells }: LayeredSvg): number {
  const growth = width / earlier.width
  return Math.abs(earlier.height * growth - height) <= 1 ? growth : svgPixelsPerUnit(shells[0]!) / drawingUnit
}

/** Where the layer lies in the version that the project has. */
async function readFrame({ id }: Asset): Promise<PartFrame | null> {
  const root = parseSvg((await (await readAssetMedia(id))?.text()) ?? '')
  const size = root && svgPixelSize(root)
  const [x, y, width, height] = (root?.getAttribute('viewBox') ?? '').split(' ').map(Number)
  if (!size || !width || !height) return null
  const whole = [...root.children].find(({ localName }) => localName === 'svg')
  const drawing = (whole && svgPixelSize(whole)) ?? { width, height }
  const unit = width / size.width
  return {
    size,
    middle: { x: (x! + width / 2) / unit, y: (y! + height / 2) / unit },
    drawing: { width: drawing.width / unit, height: drawing.height / unit },
    drawingUnit: (whole ? svgPixelsPerUnit(whole) : 1) / unit,
  }
}
