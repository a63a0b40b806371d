/*
 * Turns a property of the document into the plain record that a row draws, and redraws the row
 * only when that record differs. Each row owns a small reader that keeps its last result and
 * compares the layer, the panel's time and, with modifiers, the project by identity. The store
 * selector calls the reader, and a comparison by value then drops results that are new objects
 * with equal content. Finished audio analysis is followed separately, since it isn't among the
 * inputs that the reader compares.
 */
import { useEffect, useEffectEvent, useReducer, useState } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { discretePropertyOptions, type DiscreteOptions } from '../../../document/effects/discrete-options.ts'
import { canKeyframePath, findEffectParam } from '../../../document/effects/parameter-rules.ts'
import { propertyRange } from '../../../document/effects/property-ranges.ts'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { ValueRange } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isColor, isGradientPaint } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { onAudioAnalysisReady } from '../../../sound/audio-analysis.ts'
import { useOnScreen, useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { paintOfSlot } from '../../state/actions/paint.ts'
import { getActiveComp, findLayer } from '../../state/document-lookups.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { paintSlotOfPath } from '../../state/properties/matching-properties.ts'
import { getPropertyAtPath, isHoldOnlyProperty } from '../../state/properties/property-access.ts'
import { parseModifierPath } from '../../state/properties/property-paths.ts'
import { readEffectPaint } from '../color/paint-editor/effect-paint.ts'
import { panelTime } from './panel-time.ts'
import { propertyHelpText } from './property-help.ts'

/** All that a row shows of a property, at the panel's time. */
export interface PropertyReading {
  /** Of the keyframes alone: what an edit starts from. */
  rawValue: PropertyValue
  /** As modifiers make it. */
  displayedValue: PropertyValue
  /** It can have keyframes. */
  isAnimatable: boolean
  /**
   * Tells whether keyframes are stored, even where `isAnimatable` is false.
   */
  isKeyed: boolean
  /** It steps from key to key. */
  isHoldOnly: boolean
  hasModifiers: boolean
  /**
   * Either end may be undefined, in which case the row has to supply it or goes without a track.
   */
  range: ValueRange
  menu: DiscreteOptions | undefined
  help: string | undefined
}

/**
 * The path of a modifier's setting names the modifier by id, so its kind is looked up on the base
 * property first. Other paths use the help of the layer property, then the tooltip of the effect
 * parameter.
 */
function helpFor(layer: Layer, path: string): string | undefined {
  const setting = parseModifierPath(path)
  if (setting) {
    const modifiers = getPropertyAtPath(layer, setting.basePath)?.modifiers
    return propertyHelpText(path, modifiers?.find(({ id }) => id === setting.modifierId)?.type)
  }
  return propertyHelpText(path) ?? findEffectParam(layer, path)?.param?.tooltip
}

/**
 * Copies the property when the flag has to be added, so the record in the document stays
 * unchanged.
 */
function withHeldKeys(property: AnimatedProperty, isHoldOnly: boolean): AnimatedProperty {
  return isHoldOnly && !property.holdOnly ? { ...property, holdOnly: true } : property
}

function displayedValue(
  { project }: EditorStoreState,
  layer: Layer,
  path: string,
  property: AnimatedProperty,
  time: number,
): PropertyValue {
  // The evaluation gets the whole project's assets and compositions, because a modifier can take
  // its value from elsewhere than this layer.
  const comp = getActiveComp(project) ?? undefined
  const { assets, compositions } = project
  return evaluateProperty(property, time, { comp, assets, compositions, targetLayer: layer, targetPath: path })
}

/** Whether a gradient, which has no keyframes here, shows in place of the colour. */
function isUnderGradient(layer: Layer, path: string, time: number): boolean {
  const slot = paintSlotOfPath(path)
  if (slot) return isGradientPaint(paintOfSlot(layer, slot) ?? undefined)
  const kind = readEffectPaint(layer, path, time)?.kind
  return kind === 'linear' || kind === 'radial'
}

function readProperty(
  state: EditorStoreState,
  layer: Layer,
  path: string,
  mayAnimate: boolean,
  time: number,
): PropertyReading | null {
  // Null here means that the layer exists but lacks this property, for example after an effect was
  // removed.
  const record = getPropertyAtPath(layer, path)
  if (!record) return null
  const isHoldOnly = isHoldOnlyProperty(layer, path)
  const property = withHeldKeys(record, isHoldOnly)
  // Keyframes or modifiers keep a colour from counting as hidden, so its stopwatch stays and the
  // animation can still be removed while a gradient shows.
  const isMoved = property.keyframes.length > 0 || (property.modifiers?.length ?? 0) > 0
  const isHidden = !isMoved && isColor(property.value) && isUnderGradient(layer, path, time)
  const isAnimatable = mayAnimate && canKeyframePath(layer, path) && !isHidden
  // A property that can't be animated reads as its stored value, whatever the time.
  const rawValue = isAnimatable ? interpolateKeyframesForPath(property, time, path) : property.value
  const hasModifiers = (property.modifiers?.length ?? 0) > 0
  return {
    rawValue,
    displayedValue: isAnimatable && hasModifiers ? displayedValue(state, layer, path, property, time) : rawValue,
    isAnimatable,
    isKeyed: property.keyframes.length > 0,
    isHoldOnly,
    hasModifiers,
    range: propertyRange(layer, path, time),
    menu: discretePropertyOptions(layer, path),
    help: helpFor(layer, path),
  }
}

/** Reads again only when something has changed that the property can depend on. */
function createPropertyReader() {
  // Holds one result only, so memory doesn't grow as the playhead moves.
  let seen: { layer: Layer; time: number; project: object; reading: PropertyReading | null } | null = null
  return {
    forget() {
      seen = null
    },
    read(state: EditorStoreState, layerId: string, path: string, mayAnimate: boolean): PropertyReading | null {
      const layer = findLayer(getActiveComp(state.project), layerId)
      if (!layer) return null
      const time = panelTime(state)
      const { project } = state
      // A changed project matters only with modifiers, which may depend on other layers. Without
      // them, an edit to another layer leaves this layer the same object, and the old reading is
      // returned at once.
      const isSameInput =
        seen?.layer === layer && seen.time === time && (seen.project === project || !seen.reading?.hasModifiers)
      if (!isSameInput) seen = { layer, time, project, reading: readProperty(state, layer, path, mayAnimate, time) }
      return seen!.reading
    },
  }
}

/**
 * Null when the layer has no such property. The component is redrawn only when its property reads differently: not
 * when others change, and not while the playhead moves over a value that stays.
 */
export function usePropertyReading(layerId: string, path: string, mayAnimate = true): PropertyReading | null {
  const [reader] = useState(createPropertyReader)
  const reading = useStoreWhenOnScreen((state) => reader.read(state, layerId, path, mayAnimate), false, isSameValue)
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  // Clearing alone would show nothing new, and redrawing alone would get the kept reading back, so
  // both are needed in this order.
  const readAgain = useEffectEvent(() => {
    reader.forget()
    redraw()
  })
  // Rows out of view or without modifiers don't listen. When a row comes back into view the effect
  // runs again, which catches up on any analysis that finished meanwhile.
  const canFollowSound = useOnScreen() && (reading?.hasModifiers ?? false)
  useEffect(() => {
    if (!canFollowSound) return
    // The sound may have been analysed before this listened.
    readAgain()
    return onAudioAnalysisReady(() => readAgain())
  }, [canFollowSound])
  return reading
}
