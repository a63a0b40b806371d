import type { Asset, Composition } from '../../src/document/records/document-types.ts'
import { createComposition, createLayer, staticProperty, vec2 } from '../../src/document/records/layer-factory.ts'
import type { EffectInstance, Layer } from '../../src/document/records/layer-types.ts'
import type { Color } from '../../src/document/records/value-types.ts'

// What the effects are drawn on.

/** Lies hidden below every picture, for effects that read another layer. */
export const MAP_LAYER_ID = 'map'

const SIZE = { width: 1920, height: 1080 }
const PORTRAIT: Asset = { id: 'photograph', name: 'photograph.jpg', type: 'image', width: 512, height: 288 }
const LOGO: Asset = { id: 'logo', name: 'logo.png', type: 'image', width: 900, height: 900 }

/** A composition that shows such a picture, even hidden, has float frames. */
const LIGHT: Asset = { id: 'light', name: 'light.exr', type: 'image', hdr: { format: 'exr' } }

export async function loadAssets(isFloat: boolean): Promise<Asset[]> {
  // Portrait of Eileen Collins by NASA, in the public domain.
  const photograph = new URL('./photograph.jpg', import.meta.url).href
  return [
    { ...PORTRAIT, objectUrl: photograph },
    { ...LOGO, objectUrl: URL.createObjectURL(await drawLogo()) },
    ...(isFloat ? [LIGHT] : []),
  ]
}

/** The mark, sharp in front of a soft copy of itself. */
async function drawLogo(): Promise<Blob> {
  const mark = new Image()
  mark.src = '/quorvel-mark.svg'
  await mark.decode()
  const canvas = new OffscreenCanvas(LOGO.width!, LOGO.height!)
  const context = canvas.getContext('2d')!
  context.filter = 'blur(24px) hue-rotate(150deg)'
  context.drawImage(mark, 130, 160, 640, 588)
  context.filter = 'none'
  context.drawImage(mark, 130, 160, 640, 588)
  return canvas.convertToBlob()
}

const hidden = (layer: Layer): Layer => ({ ...layer, visible: false })

/** A composition for each picture. The background is half dark and half light, so that no fringe stays unseen. */
export function compositionsWith(effects: readonly EffectInstance[]): Composition[] {
  const comp = { ...createComposition({ ...SIZE, fps: 30, duration: 4 }), bgColor: grey(0.13) }
  const light = createLayer('shape', comp, { shapeSize: vec2(960, 1080), defaultFill: grey(0.82) })
  light.transform.position = staticProperty(vec2(1440, 540))
  const map = createLayer('image', comp, { assetId: LOGO.id })
  const below = [light, hidden({ ...map, id: MAP_LAYER_ID }), hidden(createLayer('image', comp, { assetId: LIGHT.id }))]
  return [photograph(comp), createLayer('image', comp, { assetId: LOGO.id }), text(comp)].map((layer) => ({
    ...comp,
    layers: [{ ...layer, effects: [...effects] }, ...below],
  }))
}

const grey = (value: number): Color => ({ r: value, g: value, b: value, a: 1 })

function photograph(comp: Composition): Layer {
  const layer = createLayer('image', comp, { assetId: PORTRAIT.id })
  return {
    ...layer,
    transform: { ...layer.transform, scale: staticProperty(vec2((100 * SIZE.width) / PORTRAIT.width!)) },
  }
}

function text(comp: Composition): Layer {
  const fill = { r: 0.95, g: 0.35, b: 0.2, a: 1 }
  const layer = createLayer('text', comp, { defaultTextStyle: { fontSize: 300, fontWeight: 700 }, defaultFill: fill })
  if (layer.props.type === 'text') layer.props.text.content = staticProperty('Quick fox')
  return layer
}
