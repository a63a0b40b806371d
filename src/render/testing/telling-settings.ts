/*
 * Turns effect definitions into instances whose parameters are chosen so that the effect can be
 * seen. `tellingEffect` asks `tellingValue` about each parameter, which tries the layer ids first,
 * then the table of settings, then the definition's default. The table is keyed by plain strings,
 * effect id and then parameter id, so an entry that matches no definition is passed over without
 * an error. A scene that uses an effect with layer parameters has to supply layers under the
 * exported ids.
 */
import type { EffectDefinition, EffectParamDefinition } from '../../document/effects/effect-types.ts'
import { staticProperty } from '../../document/layers/layer-factory.ts'
import type { EffectInstance } from '../../document/records/layer-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { BUILTIN_EFFECTS } from '../effects/catalogue/builtin-effects.ts'

const point = (x: number, y: number): PropertyValue => ({ x, y })

/**
 * An open path with a vertex at each point, in the order given. The mask in the table spreads such
 * a path and overrides `closed` to make a triangle of it.
 */
function curveThrough(...points: readonly [x: number, y: number][]): PropertyValue {
  // One object serves as both handles of every vertex, so changing a handle in place would change
  // them all. Being zero, the handles leave the segments straight: [0, 0.2], [1, 0.8] is a plain
  // line.
  const flat = { x: 0, y: 0 }
  return { closed: false, vertices: points.map(([x, y]) => ({ p: { x, y }, in: flat, out: flat })) }
}

/**
 * Shared by the entries that set nothing but a completion of 50, so another number here changes
 * all of them. Entries with further settings, such as `linear-wipe`, spell out their own.
 */
const HALF_WAY = { completion: 50 }

/**
 * Settings under which effects show what they do, on layers of some hundred pixels. Those that aren't listed already do
 * so at their defaults.
 */
const TELLING_SETTINGS: Readonly<Record<string, Readonly<Record<string, PropertyValue>>>> = {
  wrap: { offset: point(100, 60) },
  sharpen: { amount: 300 },
  'unsharp-mask': { amount: 150, radius: 5 },
  'detail-sharpen': { fine: 100, medium: 100, coarse: 100, scale: 2 },
  'channel-blur': { redBlur: 40, blueBlur: 10, alphaBlur: 10 },
  'swap-channels': { takeRed: 2, takeBlue: 0 },
  'swap-hsv': { takeHue: 2, takeSaturation: 0, takeValue: 1 },
  'color-ramp': {
    ramp: [
      { pos: 0, color: { r: 0.1, g: 0.05, b: 0.4, a: 1 } },
      { pos: 0.5, color: { r: 0.9, g: 0.3, b: 0.3, a: 1 } },
      { pos: 1, color: { r: 1, g: 0.95, b: 0.7, a: 1 } },
    ],
  },
  'levels-rgba': { rgbInputBlack: 0.1, rgbGamma: 1.4, redOutputBlack: 0.3, blueInputWhite: 0.7 },
  levels: { inBlack: 0.15, inWhite: 0.8, gamma: 1.2 },
  curves: {
    rgbCurve: curveThrough([0, 0], [0.25, 0.12], [0.75, 0.88], [1, 1]),
    blueCurve: curveThrough([0, 0.2], [1, 0.8]),
  },
  'brightness-contrast': { brightness: 15, contrast: 40 },
  exposure: { exposure: 1, gamma: 1.2 },
  'hue-saturation': { hue: 90, saturation: 20 },
  'color-correction': {
    ...{ temperature: 30, contrast: 25, highlights: -40, shadows: 40, clarity: 30, vibrance: 40, hueReds: 40 },
    ...{ hueVsSat: curveThrough([0, 0.8], [1, 0.8]), shadowWheel: point(-0.1, 0.2) },
  },
  'drop-shadow': { distance: 25, softness: 30 },
  bend: { bend: 90 },
  mosaic: { scale: 40 },
  'polar-coords': { interpolation: 100 },
  'basic-3d': { pitch: 25, yaw: 40 },
  'corner-pin': { upperLeft: point(70, 50), lowerRight: point(-90, -40) },
  'displacement-map': { maxDisp: point(30, 30) },
  'tile-edges': { expandLeft: 60, expandRight: 60, expandUp: 30, expandDown: 30, tiling: 1 },
  'transform-fx': { position: point(40, 20), scale: point(70, 70), rotation: 20, opacity: 80 },
  'noise-hls': { hue: 10, lightness: 20, saturation: 30 },
  ghosts: { echoTime: -120, numEchoes: 4, decay: 0.6 },
  stutter: { frameRate: 0.7 },
  'temporal-blur': { shutterAngle: 720 },
  corruption: HALF_WAY,
  'card-shuffle': HALF_WAY,
  vitrification: HALF_WAY,
  'cc-grid-wipe': HALF_WAY,
  'cc-image-wipe': HALF_WAY,
  'cc-jaws': { completion: 25 },
  eclipse: { completion: 30 },
  'cc-line-sweep': HALF_WAY,
  'cc-radial-scalewipe': { completion: 30 },
  'cc-scale-wipe': { completion: 20 },
  'alpha-twist': { completion: 30 },
  'acidic-decay': HALF_WAY,
  'clock-wipe': HALF_WAY,
  'iris-wipe': { completion: 30 },
  'linear-wipe': { completion: 50, wipeAngle: 120, feather: 40 },
  'radial-wipe': { completion: 30, feather: 5 },
  'venetian-blinds': HALF_WAY,
  'text-typewriter': { completion: 50, cursor: 2 },
  'text-decode': HALF_WAY,
  'text-transform-letter': HALF_WAY,
  'text-transform-word': HALF_WAY,
  'text-random-letter': { position: point(0, -40), rotation: 30 },
  'text-random-word': { position: point(0, -40), rotation: 30 },
  'text-tracking': { amount: 20 },
  composite: { blend: 2 },
  'alpha-offset': { choke: 10 },
  mask: {
    path: { ...(curveThrough([-120, -70], [130, -50], [60, 80]) as object), closed: true } as PropertyValue,
    feather: 10,
  },
  inflate: { amount: 40 },
  'offset-path': { amount: 20 },
  swiggle: { amount: 20 },
  'wave-path': { amount: 20 },
  twist: { angle: 60 },
  'round-corners': { radius: 40 },
}

/** These need sound, files, pins or settings of the user, and are tested where those are. */
const NEEDS_MORE = new Set(['pseudo-effect', 'audio-spectrum', 'puppet', 'mesh-warp', 'lut'])

/** Every effect that shows what it does with no more than other layers. */
export const TELLING_EFFECTS = BUILTIN_EFFECTS.filter(
  ({ id, audioOnly }) => !audioOnly && !NEEDS_MORE.has(id) && !id.startsWith('ocio-'),
)

/** For effects that need them, layers with these ids show what they do. */
export const MAP_LAYER_ID = 'map'
export const PATH_LAYER_ID = 'path'

export function tellingValue({ id }: EffectDefinition, param: EffectParamDefinition): PropertyValue {
  // Comes before the table, so a setting listed there for a layer parameter would have no effect.
  if (param.type === 'layer') return param.layerFilter === 'path' ? PATH_LAYER_ID : MAP_LAYER_ID
  // `??` and not `||`, because 0 is a real setting: `takeBlue: 0` of `swap-channels` must not fall
  // back to the default. Parameters that an entry leaves out, and effects without an entry, take
  // the default too.
  return TELLING_SETTINGS[id]?.[param.id] ?? param.default
}

/**
 * Every parameter of the definition gets a static value, so the settings are the same at any time.
 * The instance id is the same for all effects; two of them on one layer need different ones.
 */
export function tellingEffect(definition: EffectDefinition): EffectInstance {
  const values = definition.params.map((param) => [param.id, staticProperty(tellingValue(definition, param))])
  return { id: 'sample', effectId: definition.id, enabled: true, params: Object.fromEntries(values) }
}
