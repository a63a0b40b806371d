import { getEffectDefinition } from '../../../../document/effects/effect-definitions.ts'
import type { CenteredRect } from '../../../../document/geometry/layer-planes.ts'
import { isCameraLayer } from '../../../../document/geometry/three-d-switch.ts'
import type { Composition, Project } from '../../../../document/records/document-types.ts'
import { defaultTransform } from '../../../../document/records/layer-factory.ts'
import type { EffectInstance, Layer } from '../../../../document/records/layer-types.ts'
import { isConnectorOrHull } from '../../../../document/records/value-predicates.ts'
import { isAnimated, isDynamicEffect } from '../../../../render/compositor/engine/static-content.ts'
import { fontRegistryVersion } from '../../../../render/content/fonts/font-registry.ts'
import { findComp } from '../../../state/document-lookups.ts'
import { animatedPropertiesOf } from '../../../state/properties/animated-properties.ts'

/** A picture of what one layer shows within its content rectangle. */
export interface PictureRequest {
  project: Project
  comp: Composition
  layer: Layer
  time: number
  box: CenteredRect
}

/** Left out are effects that need the layer's place among others, or a simulation of their own. */
function keptForTexture(effect: EffectInstance): boolean {
  if (!effect.enabled || effect.effectId === 'particle-emitter') return false
  const takesLayer = getEffectDefinition(effect)?.params.some(
    ({ id, type }) => type === 'layer' && effect.params[id]?.value,
  )
  return !takesLayer
}

function nestedComps(project: Project, { props }: Layer, found = new Set<Composition>()): Set<Composition> {
  const comp = props.type === 'precomp' ? findComp(project, props.precomp.compId) : null
  if (!comp || found.has(comp)) return found
  found.add(comp)
  for (const layer of comp.layers) nestedComps(project, layer, found)
  return found
}

/** Links and formulas may read any other layer. */
function readsOtherLayers(layer: Layer): boolean {
  for (const { path, property } of animatedPropertiesOf(layer)) {
    if (path.startsWith('transform.')) continue
    if (property.modifiers?.some(({ type }) => type === 'parent' || type === 'formula')) return true
  }
  return false
}

/** All that the picture depends on. Records are replaced when they change, so their identity is enough. */
export function pictureKey({ project, comp, layer, time, box: { center, size } }: PictureRequest): unknown[] {
  const isHull = isConnectorOrHull(layer)
  const isFilm = layer.type === 'video' || layer.type === 'precomp'
  const hasAnimation =
    isAnimated(layer.props) || layer.effects.some((effect) => keptForTexture(effect) && isDynamicEffect(effect))
  const changesWithTime = isHull || isFilm || hasAnimation
  return [
    changesWithTime && `${Math.round(time * comp.fps)} ${comp.fps} ${layer.inPoint}`,
    ...[size.x, size.y, center.x, center.y].map((length) => Math.round(length * 100)),
    layer.props,
    layer.effects,
    layer.rasterize,
    project.assets,
    project.colorManagement,
    project.lutFiles,
    (layer.type === 'text' || layer.type === 'precomp') && fontRegistryVersion(),
    (isHull || (hasAnimation && readsOtherLayers(layer))) && comp.layers,
    ...nestedComps(project, layer),
  ]
}

/**
 * A composition that shows the layer alone, with its content rectangle in the upper left corner. Connectors and hulls
 * are made in the composition itself, and stay where they are. The other layers remain, unseen, to be referred to.
 */
export function isolateLayer({ comp, layer, box: { center, size } }: PictureRequest): Composition {
  const isHull = isConnectorOrHull(layer)
  const alone: Layer = {
    ...layer,
    visible: true,
    solo: false,
    matteLayerId: null,
    motionBlur: false,
    blendMode: 'normal',
    continuousRaster: false,
    effects: layer.effects.filter(keptForTexture),
    // The surface has the opacity.
    transform: { ...layer.transform, opacity: defaultTransform(center).opacity },
    ...(!isHull && {
      parentId: null,
      parentTrackerId: null,
      parentTrackerId2: null,
      threeD: false,
      transform: defaultTransform({ x: size.x / 2 - center.x, y: size.y / 2 - center.y }),
    }),
  }
  // A hull goes round 3D layers as the camera sees them.
  const unseen = (other: Layer) => ({ ...other, visible: isHull && isCameraLayer(other) && other.visible, solo: false })
  return {
    ...comp,
    ...(!isHull && { width: Math.ceil(size.x), height: Math.ceil(size.y) }),
    layers: comp.layers.map((other) => (other.id === layer.id ? alone : unseen(other))),
  }
}
