import type { EffectCategory } from '../../src/document/effects/effect-types.ts'
import { createComposition, createLayer, staticProperty, vec2 } from '../../src/document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../src/document/records/document-types.ts'
import type { EffectInstance, Layer, ShapeKind } from '../../src/document/records/layer-types.ts'
import type { Color, Vec2 } from '../../src/document/records/value-types.ts'
import { MAP_LAYER_ID, PATH_LAYER_ID } from '../../src/render/testing/telling-settings.ts'

// What the effects are drawn on.

/** Lie hidden below every picture, for effects that read another layer. */

const SIZE = { width: 1920, height: 1080 }
const PORTRAIT: Asset = { id: 'photograph', name: 'photograph.jpg', type: 'image', width: 512, height: 288 }
const LOGO: Asset = { id: 'logo', name: 'logo.png', type: 'image', width: 900, height: 900 }
const GREEN: Asset = { id: 'green', name: 'green.png', type: 'image', width: 960, height: 540 }

/** A composition that shows such a picture, even hidden, has float frames. */
const LIGHT: Asset = { id: 'light', name: 'light.exr', type: 'image', hdr: { format: 'exr' } }

export async function loadAssets(isFloat: boolean): Promise<Asset[]> {
  // Portrait of Eileen Collins by NASA, in the public domain.
  const photograph = new URL('./photograph.jpg', import.meta.url).href
  return [
    { ...PORTRAIT, objectUrl: photograph },
    { ...LOGO, objectUrl: URL.createObjectURL(await drawLogo()) },
    { ...GREEN, objectUrl: URL.createObjectURL(await drawGreenScreen()) },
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

/** In front of an unevenly lit green: the mark, fine hair, a glass and a moving hand, with some green on all of them. */
async function drawGreenScreen(): Promise<Blob> {
  const canvas = new OffscreenCanvas(GREEN.width!, GREEN.height!)
  const context = canvas.getContext('2d')!
  const light = context.createRadialGradient(400, 200, 50, 480, 270, 620)
  light.addColorStop(0, '#2fd04a')
  light.addColorStop(1, '#138a2c')
  context.fillStyle = light
  context.fillRect(0, 0, GREEN.width!, GREEN.height!)
  context.filter = 'blur(1px)'
  const skin = context.createLinearGradient(250, 0, 560, 0)
  skin.addColorStop(0, '#8a9a58')
  skin.addColorStop(0.15, '#d9a184')
  skin.addColorStop(0.85, '#b87e62')
  skin.addColorStop(1, '#6f8a44')
  context.fillStyle = skin
  context.beginPath()
  context.ellipse(400, 260, 130, 170, 0, 0, 7)
  context.fill()
  context.strokeStyle = '#3a2a1c'
  for (let i = 0; i < 160; i++) {
    const angle = -Math.PI + (Math.PI * i) / 159
    context.lineWidth = 0.6 + (i % 4) * 0.5
    context.beginPath()
    context.moveTo(400 + 120 * Math.cos(angle), 230 + 140 * Math.sin(angle))
    context.quadraticCurveTo(
      400 + 170 * Math.cos(angle),
      230 + 190 * Math.sin(angle),
      400 + 185 * Math.cos(angle + Math.sin(7 * i) / 4),
      230 + (200 + 30 * Math.sin(3 * i)) * Math.sin(angle),
    )
    context.stroke()
  }
  context.fillStyle = 'rgb(200 225 255 / 35%)'
  context.fillRect(640, 150, 90, 240)
  context.filter = 'blur(14px)'
  context.fillStyle = '#c98f72'
  context.fillRect(800, 200, 60, 180)
  return canvas.convertToBlob()
}

const hidden = (layer: Layer): Layer => ({ ...layer, visible: false })

/** A composition for each picture. The background is half dark and half light, so that no fringe stays unseen. */
export function compositionsWith(effects: readonly EffectInstance[], category: EffectCategory): Composition[] {
  const comp = { ...createComposition({ ...SIZE, fps: 30, duration: 4 }), bgColor: gray(0.13) }
  const light = createLayer('shape', comp, { shapeSize: vec2(960, 1080), defaultFill: gray(0.82) })
  light.transform.position = staticProperty(vec2(1440, 540))
  const map = createLayer('image', comp, { assetId: LOGO.id })
  const maps = [{ ...map, id: MAP_LAYER_ID }, { ...guide(comp), id: PATH_LAYER_ID }, image(comp, LIGHT)]
  return subjectsFor(category, comp).map((layer) => ({
    ...comp,
    layers: [{ ...layer, effects: [...effects] }, light, ...maps.map(hidden)],
  }))
}

const image = (comp: Composition, { id }: Asset) => createLayer('image', comp, { assetId: id })

function subjectsFor(category: EffectCategory, comp: Composition): Layer[] {
  if (category === 'Text') return [text(comp)]
  if (category === 'Paths') return [shape(comp, 'star'), shape(comp, 'rectangle'), shape(comp, 'ellipse')]
  if (category === 'Keying') return [scaled(image(comp, GREEN), 200), photograph(comp), image(comp, LOGO)]
  const layers = [photograph(comp), image(comp, LOGO), text(comp)]
  return category === 'Time' ? layers.map(moving) : layers
}

function shape(comp: Composition, shapeKind: ShapeKind): Layer {
  const defaultFill = { r: 0.95, g: 0.6, b: 0.15, a: 1 }
  return createLayer('shape', comp, { shapeKind, shapeSize: vec2(900, 700), defaultFill })
}

/** A wave across the picture. */
function guide(comp: Composition): Layer {
  const layer = createLayer('shape', comp, { shapeKind: 'path' })
  if (layer.props.type !== 'shape') return layer
  const vertices = [-700, 0, 700].map((x, index) => ({
    p: vec2(x, index === 1 ? 200 : -150),
    in: vec2(-300, 0),
    out: vec2(300, 0),
  }))
  const position = staticProperty(vec2(SIZE.width / 2, SIZE.height / 2))
  const transform = { ...layer.transform, anchor: staticProperty(vec2(0)), position }
  const path = staticProperty({ closed: false, vertices })
  return { ...layer, transform, props: { ...layer.props, shape: { ...layer.props.shape, path } } }
}

function moving(layer: Layer): Layer {
  const keyAt = (time: number, value: Vec2) => ({ id: `key-${time}`, time, value, easing: 'linear' as const })
  const position = { ...layer.transform.position, keyframes: [keyAt(0, vec2(500, 300)), keyAt(2, vec2(1400, 760))] }
  return { ...layer, transform: { ...layer.transform, position } }
}

const scaled = (layer: Layer, percent: number): Layer => ({
  ...layer,
  transform: { ...layer.transform, scale: staticProperty(vec2(percent)) },
})

const gray = (value: number): Color => ({ r: value, g: value, b: value, a: 1 })

const photograph = (comp: Composition) => scaled(image(comp, PORTRAIT), (100 * SIZE.width) / PORTRAIT.width!)

function text(comp: Composition): Layer {
  const fill = { r: 0.95, g: 0.35, b: 0.2, a: 1 }
  const layer = createLayer('text', comp, { defaultTextStyle: { fontSize: 300, fontWeight: 700 }, defaultFill: fill })
  if (layer.props.type === 'text') layer.props.text.content = staticProperty('Quick fox')
  return layer
}
