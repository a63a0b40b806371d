import { clampToRange, COLOR_CHANNEL_RANGE, propertyRange } from '../../../document/effects/property-ranges.ts'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Project } from '../../../document/records/document-types.ts'
import type { ValueRange } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { isColor, isVec2, isVec3 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { assignColorSlots, graphChannelColor } from '../../kit/theme/graph-colors.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import type { PropertyRowRef } from '../../state/editor-store-types.ts'
import { type GraphChannel, graphChannelsOf, hasGraph } from '../../state/graph/graph-channels.ts'
import type { GraphTarget } from '../../state/graph/graph-types.ts'
import { setLinkedAxis2D, setLinkedAxis3D } from '../../state/properties/linked-axes.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { isScaleLinked } from '../../state/scale-links.ts'
import { propertyRowKey } from '../../state/selection-records.ts'

/** A channel that knows which values its property takes; `set` keeps to them. */
export interface GraphSeriesChannel extends GraphChannel, ValueRange {
  /** An axis that the others follow. */
  linked: boolean
  /** The component, held to the range. */
  sample: (value: PropertyValue) => number
}

/** A plotted property. */
export interface GraphSeries {
  /** That of its property row. */
  key: string
  target: PropertyRowRef
  label: string
  prop: AnimatedProperty
  kfs: readonly Keyframe[]
  channels: readonly GraphSeriesChannel[]
  /** By the key of the channel. */
  colors: Readonly<Record<string, string>>
  inPoint: number
  outPoint: number
  /** The value with its modifiers when they are shown, or that of an orientation; others follow their keyframes. */
  evaluate?: (time: number) => PropertyValue
}

/** The key of a curve among all series. */
export function channelKey(seriesKey: string, channel: string): string {
  return `${seriesKey}\0${channel}`
}

function setLinked(key: string, component: number, value: PropertyValue): PropertyValue | null {
  if (isVec3(value) && (key === 'x' || key === 'y' || key === 'z')) return setLinkedAxis3D(key, component, value).value
  if (isVec2(value) && (key === 'x' || key === 'y')) return setLinkedAxis2D(key, component, value).value
  return null
}

function seriesChannel(base: GraphChannel, range: ValueRange, linked: boolean): GraphSeriesChannel {
  return {
    ...range,
    ...base,
    linked,
    sample: (value) => clampToRange(base.get(value), range),
    set(value, component) {
      const clamped = clampToRange(component, range)
      return (linked ? setLinked(base.key, clamped, value) : null) ?? base.set(value, clamped)
    },
  }
}

interface SeriesOptions {
  project: Project
  scaleUnlinkedIds: string[]
  showModifiers: boolean
}

function modifiedValue(layer: Layer, path: string, prop: AnimatedProperty, { project }: SeriesOptions) {
  const { compositions, assets } = project
  const comp = getActiveComp(project) ?? undefined
  const context = { ...makeEvaluationContext(comp, layer, path), compositions, assets }
  return (time: number) => evaluateProperty(prop, time, context)
}

/** For what isn't drawn from the keyframes alone. */
function shownValue(
  layer: Layer,
  path: string,
  prop: AnimatedProperty,
  options: SeriesOptions,
): Pick<GraphSeries, 'evaluate'> {
  if (options.showModifiers && prop.modifiers?.length) return { evaluate: modifiedValue(layer, path, prop, options) }
  // All its angles together turn the shortest way.
  const turns = path === 'transform.orientation' && prop.keyframes.length > 1
  return turns ? { evaluate: (time) => interpolateKeyframesForPath(prop, time, path) } : {}
}

function buildSeries({ target, label }: GraphTarget, options: SeriesOptions): GraphSeries | null {
  const { layerId, path } = target
  const layer = findLayer(getActiveComp(options.project), layerId)
  const prop = layer && getPropertyAtPath(layer, path)
  if (!layer || !prop || !hasGraph(layer, path, prop)) return null
  const isColorValue = isColor(prop.keyframes[0]?.value ?? prop.value)
  const range = isColorValue ? COLOR_CHANNEL_RANGE : propertyRange(layer, path)
  const linked = isScaleLinked(options, layerId, path)
  return {
    key: propertyRowKey(layerId, path),
    target,
    label,
    prop,
    kfs: prop.keyframes,
    channels: (graphChannelsOf(prop) ?? []).map((channel) => seriesChannel(channel, range, linked)),
    colors: {},
    inPoint: layer.inPoint,
    outPoint: layer.outPoint,
    ...shownValue(layer, path, prop, options),
  }
}

/** `slots` belongs to the caller, who hands it in every time: by it, curves keep their colours. */
export function buildGraphSeries(
  targets: readonly GraphTarget[],
  project: Project,
  scaleUnlinkedIds: string[],
  accentHue: number | null,
  showModifiers: boolean,
  slots: Map<string, number>,
): GraphSeries[] {
  const options = { project, scaleUnlinkedIds, showModifiers }
  const all = targets.map((target) => buildSeries(target, options)).filter((series) => series !== null)
  assignColorSlots(
    slots,
    all.map(({ key }) => key),
  )
  return all.map((series) => {
    const palette = { accentHue, channelCount: series.channels.length }
    const slot = slots.get(series.key) ?? 0
    const colors = series.channels.map(({ key }, index) => [key, graphChannelColor(slot, index, palette)])
    return { ...series, colors: Object.fromEntries(colors) as Record<string, string> }
  })
}

type Evaluate = NonNullable<GraphSeries['evaluate']>

/** Modifiers may be slow, and their values are asked for at every drawing. */
const shownValues = new WeakMap<Evaluate, WeakMap<Keyframe, PropertyValue>>()

/** Where a keyframe's point stands: on the curve that is drawn. */
export function shownKeyframeValue({ evaluate }: Pick<GraphSeries, 'evaluate'>, key: Keyframe): PropertyValue {
  if (!evaluate) return key.value
  const known = shownValues.get(evaluate) ?? new WeakMap<Keyframe, PropertyValue>()
  shownValues.set(evaluate, known)
  const value = known.get(key) ?? evaluate(key.time)
  known.set(key, value)
  return value
}

/** By how much modifiers lift a keyframe's point, and its handles with it. */
export function modifierOffset(
  series: Pick<GraphSeries, 'evaluate'>,
  key: Keyframe,
  channel: Pick<GraphChannel, 'get'>,
): number {
  if (!series.evaluate) return 0
  const offset = channel.get(shownKeyframeValue(series, key)) - channel.get(key.value)
  return Number.isFinite(offset) ? offset : 0
}
