import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { layerContentCenter, layerContentSize } from '../../../document/geometry/content-box.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import {
  createComposition,
  createLayer,
  defaultTransform,
  mediaAudioProps,
} from '../../../document/records/layer-factory.ts'
import type { EffectInstance, Layer, LayerProps, PrecompProps } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { listLayerKeyframeTimes } from '../properties/property-access.ts'
import { copyRecord } from '../working-copy.ts'
import { mapLayerReferences } from './layer-references.ts'
import { layerSourceDuration, layerSourceOffset } from './source-range.ts'

export const TRANSPARENT = { r: 0, g: 0, b: 0, a: 0 }

/** Whether a layer has a picture or a sound of its own, which can move into a composition. */
export function hasOwnSource({ type, isNull }: Layer): boolean {
  return type !== 'camera' && type !== 'connector' && type !== 'convexHull' && !isNull
}

/** Effects on outlines and letters work on the source itself and go with it. */
function belongsToSource({ effectId }: EffectInstance): boolean {
  const definition = EffectRegistry.get(effectId)
  return definition?.pathOnly === true || definition?.textOnly === true
}

const GROWING_TYPES: ReadonlySet<Layer['type']> = new Set(['shape', 'text'])

/** Shapes and text may grow and lie beside their origin: what is drawn must fit in at all times, centred. */
function sourceSize(layer: Layer, comp: Composition, project: Project): Vec2 {
  if (!GROWING_TYPES.has(layer.type)) {
    const size =
      layer.type === 'audio' ? { x: comp.width, y: comp.height } : layerContentSize(layer, comp, project, layer.inPoint)
    return { x: Math.max(1, Math.round(size.x)), y: Math.max(1, Math.round(size.y)) }
  }
  const extent = { x: comp.width, y: comp.height }
  for (const time of new Set([layer.inPoint, ...listLayerKeyframeTimes(layer)])) {
    const size = layerContentSize(layer, comp, project, time)
    const center = layerContentCenter(layer, time, comp)
    extent.x = Math.max(extent.x, Math.ceil(size.x / 2 + Math.abs(center.x)) * 2)
    extent.y = Math.max(extent.y, Math.ceil(size.y / 2 + Math.abs(center.y)) * 2)
  }
  return extent
}

/** The source as it is, without what the layer does with it: its timing and its sound's level. */
function bareSource({ props }: Layer): LayerProps {
  const source = copyRecord(props)
  const medium =
    source.type === 'video'
      ? source.video
      : source.type === 'audio'
        ? source.audio
        : source.type === 'precomp'
          ? source.precomp
          : null
  if (!medium) return source
  Object.assign(medium, mediaAudioProps(), 'timeOffset' in medium ? { timeOffset: 0 } : { startTime: 0 })
  delete medium.timeRemap
  return source
}

function precompProps({ props, inPoint }: Layer, offset: number, compId: string): PrecompProps {
  const medium =
    props.type === 'video'
      ? props.video
      : props.type === 'audio'
        ? props.audio
        : props.type === 'precomp'
          ? props.precomp
          : null
  // A still source runs along with the layer's own composition, so that its keyframes keep their times.
  if (!medium) return { compId, timeOffset: inPoint, ...mediaAudioProps() }
  const { volume, bass, treble, timeRemap } = copyRecord(medium)
  return { compId, timeOffset: offset, volume, bass, treble, ...(timeRemap && { timeRemap }) }
}

export interface SourceComp {
  comp: Composition
  /** What the layer becomes; everything else of it stays. */
  changes: Pick<Layer, 'type' | 'props' | 'effects' | 'continuousRaster'>
}

/** A composition that holds nothing but the source of a layer, which then shows the composition in its place. */
export function wrapLayerSource(layer: Layer, outer: Composition, project: Project, name: string): SourceComp {
  const size = sourceSize(layer, outer, project)
  const comp = createComposition({
    name,
    width: size.x,
    height: size.y,
    fps: outer.fps,
    duration: layerSourceDuration(layer, project) ?? outer.duration,
    bgColor: TRANSPARENT,
    motionBlur: copyRecord(outer.motionBlur),
  })
  const inner = createLayer(layer.type, comp, { name: layer.name })
  inner.transform = defaultTransform({ x: size.x / 2, y: size.y / 2 })
  inner.props = bareSource(layer)
  if (layer.continuousRaster) inner.continuousRaster = true
  inner.effects = copyRecord(layer.effects.filter(belongsToSource))
  const outerIds = new Set(outer.layers.map(({ id }) => id))
  mapLayerReferences(inner, (id, target) => (target === 'layer' && outerIds.has(id) ? null : id))
  comp.layers = [inner]
  return {
    comp,
    changes: {
      type: 'precomp',
      props: { type: 'precomp', precomp: precompProps(layer, layerSourceOffset(layer), comp.id) },
      effects: layer.effects.filter((effect) => !belongsToSource(effect)),
      // Outlines and letters stay sharp when the layer is scaled up.
      ...(GROWING_TYPES.has(layer.type) && { continuousRaster: true }),
    },
  }
}
