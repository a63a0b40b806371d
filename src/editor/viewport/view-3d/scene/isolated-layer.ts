import { EffectRegistry } from '../../../../document/effects/effect-registry.ts'
import { IDENTITY_AFFINE } from '../../../../document/geometry/affine-2d.ts'
import {
  type Bounds,
  boundsAround,
  growBounds,
  mapBounds,
  sizeOfBounds,
  uniteBounds,
} from '../../../../document/geometry/bounds.ts'
import { evaluateLayerEffects } from '../../../../document/layers/layer-effects.ts'
import { defaultTransform, staticProperty } from '../../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../../document/layers/layer-matrices.ts'
import type { CenteredRect } from '../../../../document/layers/layer-planes.ts'
import { evaluateLayerRenderState, placeLayer } from '../../../../document/layers/layer-render-state.ts'
import type { Composition, Project } from '../../../../document/records/document-types.ts'
import type { EvaluatedEffect } from '../../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../../document/records/geometry-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D } from '../../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { readsLayers, shapesContent } from '../../../../render/compositor/engine/effect-lists.ts'
import { isAnimated, isDynamicEffect } from '../../../../render/compositor/engine/static-content.ts'
import { shownThroughEffects } from '../../../../render/compositor/layer-effects/effect-reach.ts'
import { registerBuiltinFonts } from '../../../../render/content/fonts/builtin-fonts.ts'
import { fontRegistryVersion } from '../../../../render/content/fonts/font-registry.ts'
import { textLayoutInput } from '../../../../render/content/text/layout-input.ts'
import { TextGeometry } from '../../../../render/content/text/text-geometry.ts'
import { findComp } from '../../../state/document-lookups.ts'

/** A picture of one layer by itself. */
export interface PictureRequest {
  project: Project
  comp: Composition
  /** With values in place of its modifiers. */
  layer: Layer
  time: number
  /** Round its content, in its own pixels. */
  box: CenteredRect
}

/** A layer as it is drawn for its picture: flat in the composition, where effects find what they find there. */
interface FlatLayer {
  layer: Layer
  effects: readonly EvaluatedEffect[]
  /** From the layer's pixels to the composition's. */
  matrix: Affine2D
  /** All that it draws on, in the composition's pixels. */
  region: Bounds
}

/** Larger layers are drawn more finely, but not endlessly so. */
const LARGEST_SCALE = 16
/** By which letters may reach beyond their box, of its height. */
const OVERHANG = 0.25

/** By the texts and the fonts that they were measured with. */
const overhangs = new WeakMap<Layer['props'], { fonts: number; overhang: Vec2 }>()

/** How far the lines that find no room in the box of a text stand out of it. */
function boxOverhang(comp: Composition, layer: Layer, time: number): Vec2 {
  registerBuiltinFonts()
  const fonts = fontRegistryVersion()
  const known = overhangs.get(layer.props)
  if (known?.fonts === fonts && !isAnimated(layer.props)) return known.overhang
  const input = textLayoutInput(evaluateLayerRenderState(comp, layer, time), null)
  const { marginX, marginY } = new TextGeometry(new OffscreenCanvas(1, 1).getContext('2d')!, input)
  const overhang = { x: marginX, y: marginY }
  overhangs.set(layer.props, { fonts, overhang })
  return overhang
}

/** Particles fly off, and letters and paths may be moved. */
const drawsAnywhere = (effect: EvaluatedEffect) => effect.effectId === 'particle-emitter' || shapesContent(effect)

export function flatLayer({ comp, layer, time, box }: PictureRequest): FlatLayer {
  const effects = evaluateLayerEffects(layer, time, comp)
  const isHull = isConnectorOrHull(layer)
  const placed: Layer = {
    ...layer,
    visible: true,
    solo: false,
    threeD: false,
    motionBlur: false,
    blendMode: 'normal',
    continuousRaster: false,
    // The mattes of layers in space cover the screen.
    matteLayerId: isLayer3D(layer) ? null : layer.matteLayerId,
    // The surface has the opacity.
    transform: { ...layer.transform, opacity: staticProperty(100) },
  }
  const isPlain = effects.length === 0 && !placed.matteLayerId && !isHull
  const alone = isPlain ? uprightLayer(comp, placed, time) : placed
  const content = boundsAround(box.center, box.size.x, box.size.y)
  const letters = layer.type === 'text' ? OVERHANG * box.size.y : 0
  const hasBox = layer.props.type === 'text' && layer.props.text.boxSize
  const lines = hasBox ? boxOverhang(comp, layer, time) : { x: 0, y: 0 }
  const { matrix } = placeLayer(comp, alone, time)
  const drawn = mapBounds(matrix, growBounds(content, Math.max(letters, lines.x), Math.max(letters, lines.y)))
  const { width, height } = comp
  const near = uniteBounds(growBounds(drawn, width / 2, height / 2), { minX: 0, minY: 0, maxX: width, maxY: height })
  const source = effects.some(drawsAnywhere) ? near : drawn
  const region = shownThroughEffects(source, { matrix, scale: 1, content, effects }, near)
  return {
    layer: alone,
    effects,
    matrix: isHull ? IDENTITY_AFFINE : composeLayerMatrix2D(comp, alone, time, null, true),
    region: isPlain ? region : growBounds(region, 1, 1),
  }
}

/** Nothing but its scale tells where the layer lies, so moving and turning it doesn't change its picture. */
function uprightLayer(comp: Composition, layer: Layer, time: number): Layer {
  const [a, b, c, d] = composeLayerMatrix2D(comp, layer, time, null, true)
  const needed = Math.min(LARGEST_SCALE, Math.max(1, Math.hypot(a, b), Math.hypot(c, d)))
  const percent = 100 * 2 ** Math.ceil(Math.log2(needed) - 0.01)
  const transform = { ...defaultTransform({ x: 0, y: 0 }), scale: staticProperty({ x: percent, y: percent }) }
  return { ...layer, parentId: null, parentTrackerId: null, parentTrackerId2: null, transform }
}

function nestedComps(project: Project, layers: readonly Layer[], found = new Set<Composition>()): Set<Composition> {
  for (const { props } of layers) {
    const comp = props.type === 'precomp' ? findComp(project, props.precomp.compId) : null
    if (!comp || found.has(comp)) continue
    found.add(comp)
    nestedComps(project, comp.layers, found)
  }
  return found
}

/** A pattern that stays where it is while the layer moves. */
const standsStill = ({ params }: EvaluatedEffect) => 'moveWithLayer' in params && !params['moveWithLayer']

/** All that the picture depends on. Records are replaced when they change, so their identity is enough. */
export function pictureKey(request: PictureRequest): unknown[] {
  const { project, comp, layer, time } = request
  const { effects, matrix, region, layer: alone } = flatLayer(request)
  const isHull = isConnectorOrHull(layer)
  const isFilm = layer.type === 'video' || layer.type === 'precomp'
  const hasAnimation = isAnimated(layer.props) || layer.effects.some((each) => each.enabled && isDynamicEffect(each))
  const followsOthers = isHull || Boolean(alone.matteLayerId) || effects.some(readsLayers)
  const [a, b, c, d, x, y] = matrix
  const { x: width, y: height } = sizeOfBounds(region)
  const place = [a, b, c, d].map((part) => part * 100)
  // Some effects count the time without saying so; what their passes are given tells.
  const passes = effects.flatMap(({ effectId, params }) =>
    (EffectRegistry.get(effectId)?.passes ?? []).map(({ uniforms }) => uniforms(params, 1, 1, time).join()),
  )
  return [
    (followsOthers || isFilm || hasAnimation) && `${Math.round(time * comp.fps)} ${comp.fps} ${layer.inPoint}`,
    [...place, region.minX - x, region.minY - y, width, height].map((length) => Math.round(length * 100)).join(),
    (followsOthers || effects.some(standsStill)) && `${x} ${y}`,
    passes.join(),
    layer.props,
    layer.effects,
    layer.rasterize,
    project.assets,
    project.colorManagement,
    project.lutFiles,
    (layer.type === 'text' || layer.type === 'precomp') && fontRegistryVersion(),
    followsOthers && comp.layers,
    ...nestedComps(project, followsOthers ? comp.layers : [layer]),
  ]
}

/** The composition with nothing to be seen but one layer. The others remain, to be referred to. */
export function isolated(comp: Composition, alone: Layer): Composition {
  // A hull goes round 3D layers as the camera sees them.
  const unseen = (other: Layer) => ({ ...other, visible: isCameraLayer(other) && other.visible, solo: false })
  return { ...comp, layers: comp.layers.map((other) => (other.id === alone.id ? alone : unseen(other))) }
}
