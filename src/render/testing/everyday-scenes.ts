import { staticProperty } from '../../document/layers/layer-factory.ts'
import { primitiveShapePath } from '../../document/paths/primitive-shapes.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import type { Color, PropertyValue } from '../../document/records/value-types.ts'
import { film, filmAsset, installFakeFilms } from './film-bench.ts'
import { effect } from './layer-effects.ts'
import {
  box,
  centered,
  inSpace,
  lensCamera,
  nested,
  paintedImage,
  ramp,
  scene,
  textLayer,
  transformed,
} from './scene-bench.ts'

// Films of three seconds in 1920 × 1080, of the kinds that people make every day.

interface EverydayScene {
  /** The first is the one that is shown. */
  compositions: Composition[]
  assets?: Asset[]
}

const size = { width: 1920, height: 1080 }
const whole = { x: size.width, y: size.height }
const SECONDS = 3
const NIGHT: Color = { r: 0.06, g: 0.09, b: 0.12, a: 1 }

const each = <Item>(count: number, make: (index: number) => Item) =>
  Array.from({ length: count }, (_unused, i) => make(i))
const tint = (i: number): Color => ({
  r: 0.25 + ((i * 67) % 180) / 255,
  g: 0.25 + ((i * 101) % 180) / 255,
  b: 0.25 + ((i * 151) % 180) / 255,
  a: 1,
})
const over = <Value extends PropertyValue>(from: Value, to: Value) => ramp(from, to, SECONDS)
const scaled = (from: number, to: number) => over({ x: from, y: from }, { x: to, y: to })
/** From the bottom up. */
const filmOf = (layers: Layer[], changes: Partial<Composition> = {}) =>
  scene(size.width, size.height, layers.toReversed(), { bgColor: NIGHT, duration: SECONDS, fps: 30, ...changes })
const adjustment = (effects: EffectInstance[], changes: Partial<Layer> = {}) =>
  box(size, { size: whole, color: NIGHT, adjustment: true, effects, ...changes })
const blur = (radius: number, repeatEdge = 0) => effect('gaussian-blur', { radius, repeatEdge })
const shadow = effect('drop-shadow', { distance: 10, softness: 20 })

function squares(id: string, of: typeof size): Promise<Asset> {
  return paintedImage(id, of, (context) => {
    for (let y = 0; y < of.height; y += 32) {
      for (let x = 0; x < of.width; x += 32) {
        context.fillStyle = `hsl(${(x * 7 + y * 13 + id.charCodeAt(id.length - 1) * 70) % 360} 60% 50%)`
        context.fillRect(x, y, 32, 32)
      }
    }
  })
}

function roundedRectangle(i: number): Layer {
  const layer = box(size, { size: { x: 200, y: 120 }, color: tint(i) })
  if (layer.props.type === 'shape') layer.props.shape.cornerRadius = staticProperty(24)
  const [column, row] = [i % 10, Math.floor(i / 10)]
  const turn = ((i * 37) % 360) - 180
  return transformed(layer, {
    position: over(
      { x: 96 + 192 * column, y: 90 + 180 * row },
      { x: 96 + 192 * ((i * 3 + row * 2 + 4) % 10), y: 90 + 180 * ((row + i) % 6) },
    ),
    rotation: over(turn, turn + (90 + 15 * (i % 7)) * (1 - 2 * (i % 2))),
    scale: scaled(60 + 10 * (i % 5), 140 - 10 * (i % 6)),
    opacity: over(35 + 5 * (i % 10), 100 - 5 * (i % 8)),
  })
}

function crossingText(i: number): Layer {
  const y = 45 + 90 * i
  const position = over({ x: 400 + 1120 * (i % 2), y }, { x: 1520 - 1120 * (i % 2), y })
  return transformed(textLayer(size, `Every layer moves ${i}`, 64), { position })
}

function blurredTexts(): EverydayScene {
  const texts = each(12, (i) => ({ ...crossingText(i), effects: i % 3 === 2 ? [blur(24)] : [] }))
  const glow = transformed(adjustment([blur(48, 1)], { blendMode: 'add' }), { opacity: staticProperty(50) })
  return { compositions: [filmOf([box(size, { size: whole, color: NIGHT }), ...texts, glow])] }
}

async function nestedImages(): Promise<EverydayScene> {
  const assets = await Promise.all(each(10, (i) => squares(`image ${i}`, { width: 1024, height: 768 })))
  const images = assets.map(({ id }, i) =>
    transformed(centered('image', size, { assetId: id }), {
      position: staticProperty({ x: 192 + 384 * (i % 5), y: 270 + 540 * Math.floor(i / 5) }),
      rotation: over(0, (18 + 6 * i) * (1 - 2 * (i % 2))),
      scale: scaled(32, 40),
    }),
  )
  const inner = filmOf(images)
  const copies = each(6, (i) => {
    const y = 270 + 540 * Math.floor(i / 3)
    return transformed(nested(size, inner), {
      position: over({ x: 320 + 640 * (i % 3), y }, { x: 320 + 640 * ((i + 1) % 3), y }),
      rotation: over(-20 + 8 * i, 30 - 4 * i),
      scale: scaled(30 + 4 * i, 50 - 3 * i),
      opacity: over(100, 70 + 5 * i),
    })
  })
  return { compositions: [filmOf(copies), inner], assets }
}

async function crossFades(): Promise<EverydayScene> {
  const assets = await Promise.all(each(5, (i) => squares(`still ${i}`, size)))
  const stills = assets.map(({ id }, i) =>
    transformed(centered('image', size, { assetId: id }), { opacity: ramp(0, 100, 1 / 3, (2 * i - 1) / 3) }),
  )
  const growing = blur(0, 1)
  growing.params['radius'] = over(0, 120)
  return { compositions: [filmOf([...stills, adjustment([growing])])], assets }
}

/** Footage as decoders give it, under the given layers. */
function withFootage(effects: EffectInstance[], layers: Layer[]): EverydayScene {
  const planes = Uint8Array.from(
    { length: size.width * size.height * 1.5 },
    (_unused, index) => 64 + ((index >> 4) % 128),
  )
  const frame = new VideoFrame(planes, {
    format: 'I420',
    codedWidth: size.width,
    codedHeight: size.height,
    timestamp: 0,
  })
  installFakeFilms(() => frame)
  return { compositions: [filmOf([film(size, 'film', { effects }), ...layers])], assets: [filmAsset('film', size)] }
}

function mask(width: number, height: number, feather: number): EffectInstance {
  const path = primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: width, y: height }) as PropertyValue
  return effect('mask', { path, feather })
}

function nestedFootage(levels: number): EverydayScene {
  const { compositions, assets = [] } = withFootage([], [])
  for (let level = 0; level < levels; level++) compositions.unshift(filmOf([nested(size, compositions[0]!)]))
  return { compositions, assets }
}

function copiesOnCircle(): EverydayScene {
  const copies = effect('radial-array', { copies: 40 })
  copies.params['radius'] = over(300, 420)
  return { compositions: [filmOf([{ ...textLayer(size, 'Round', 48), effects: [copies] }])] }
}

function puppet(): EffectInstance {
  const pins = [-600, 0, 600].map((restX, index) => ({ id: `pin_${index + 1}`, restX, restY: 0 }))
  const pulled = effect('puppet', {
    pin_1: { x: -600, y: 0 },
    pin_3: { x: 600, y: 0 },
    meshData: { pins } as unknown as PropertyValue,
  })
  pulled.params['pin_2'] = over({ x: 0, y: 20 }, { x: 0, y: 200 })
  return pulled
}

function withMotionBlur(layers: Layer[]): EverydayScene {
  const motionBlur = { enabled: true, shutterAngle: 180, shutterPhase: 0, samples: 16 }
  return {
    compositions: [
      filmOf(
        layers.map((layer) => ({ ...layer, motionBlur: true })),
        { motionBlur },
      ),
    ],
  }
}

function cardsOutOfFocus(): EverydayScene {
  const cards = each(8, (i) => {
    const card = box(size, { at: { x: 200 * i, y: 100 + ((i * 211) % 500) }, size: { x: 480, y: 360 }, color: tint(i) })
    return transformed(inSpace(card, { z: 400 * i - 600 }), { yRotation: over(10, 30) })
  })
  return {
    compositions: [
      filmOf([...cards, lensCamera(size, { focusDistance: staticProperty(2600), fStop: staticProperty(2.8) })]),
    ],
  }
}

async function stillBackdrop(): Promise<EverydayScene> {
  const asset = await squares('backdrop', size)
  const backdrop = {
    ...centered('image', size, { assetId: asset.id }),
    effects: [blur(60, 1), effect('hue-saturation', { hue: 40 })],
  }
  const title = { ...textLayer(size, 'A title that stands', 120), effects: [effect('glow'), shadow] }
  return { compositions: [filmOf([backdrop, title, crossingText(1)])], assets: [asset] }
}

export const EVERYDAY_SCENES: Record<string, () => EverydayScene | Promise<EverydayScene>> = {
  'A: 60 rounded rectangles': () => ({ compositions: [filmOf(each(60, roundedRectangle))] }),
  'B: 12 texts, some blurred, under a glow': blurredTexts,
  'C: 10 images, nested 6 times': nestedImages,
  'D: 5 stills that cross-fade under a growing blur': crossFades,
  'footage with a grade and a title': () =>
    withFootage(
      [],
      [
        adjustment([effect('hue-saturation', { hue: 40 }), effect('brightness-contrast', { contrast: 20 })]),
        crossingText(10),
      ],
    ),
  'a face hidden in footage': () => withFootage([], [adjustment([mask(240, 300, 20), blur(40)])]),
  'blurred footage with a soft mask': () => withFootage([blur(24), mask(600, 450, 60)], [crossingText(10)]),
  'footage within three compositions': () => nestedFootage(3),
  '40 copies on a circle': copiesOnCircle,
  'a puppet on footage': () => withFootage([puppet()], []),
  'motion blur of shapes and texts': () => withMotionBlur([...each(12, roundedRectangle), ...each(4, crossingText)]),
  'motion blur of texts with shadows': () =>
    withMotionBlur(each(4, (i) => ({ ...crossingText(i), effects: [shadow] }))),
  'cards with depth of field': cardsOutOfFocus,
  'a backdrop and a title whose effects stand still': stillBackdrop,
}
