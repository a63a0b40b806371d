import { DEFAULT_IN_HANDLE, DEFAULT_OUT_HANDLE } from '../../../document/evaluation/ease-curve.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type {
  AnimatedProperty,
  ChannelName,
  Easing,
  HandleMode,
  Keyframe,
} from '../../../document/records/property-types.ts'
import { changeDocument } from '../document-commit.ts'
import { findActiveLayer } from '../document-lookups.ts'
import type { KeyframeRef } from '../editor-store-types.ts'
import { changeLayer } from '../layer-change.ts'
import {
  applyEasingPresetToKeyframe,
  applyEasingToKeyframe,
  type EaseHandles,
  type EaseSides,
  type EasingPreset,
  runEasingSides,
  selectedKeyframeRuns,
} from '../properties/easing-presets.ts'
import { limitCurve } from '../properties/keyframe-limits.ts'
import { groupByProperty } from '../properties/keyframe-refs.ts'
import { editablePropertyAtPath, isHoldOnlyProperty } from '../properties/property-access.ts'
import { isScaleLinked } from '../scale-links.ts'
import { plainRecord } from '../working-copy.ts'

interface EasingOptions {
  /** Shapes only what lies between selected neighbours, as the easing editor does. */
  limitToRange?: boolean
  /** The handles were shaped by hand. */
  custom?: boolean
  channel?: ChannelName
  handleMode?: HandleMode
}

interface KeyframeEasingActions {
  setKeyframeEasing: (
    layerId: string,
    path: string,
    ids: readonly string[],
    easing: Easing,
    handles?: Partial<EaseHandles>,
    options?: EasingOptions,
  ) => void
  applyEasingPreset: (refs: readonly KeyframeRef[], preset: EasingPreset) => void
}

/** Calls `ease` with the keyframes and the sides on which each may change. */
function easeRuns(
  property: AnimatedProperty,
  ids: ReadonlySet<string>,
  ease: (key: Keyframe, sides: EaseSides) => void,
) {
  // Runs shape what lies between their keyframes. Behind the last one a step would wait for the keyframe added next.
  const last = property.keyframes.at(-1)
  if (last?.easing === 'hold' && ids.has(last.id)) last.easing = 'linear'
  for (const run of selectedKeyframeRuns(plainRecord(property.keyframes), ids)) {
    run.forEach((index, position) => ease(property.keyframes[index]!, runEasingSides(position, run.length)))
  }
}

function setChannelEasing(key: Keyframe, channel: ChannelName, handles: EaseHandles, options: EasingOptions) {
  const { inHandle, outHandle } = handles
  key.channelHandles = { ...key.channelHandles, [channel]: { inHandle: { ...inHandle }, outHandle: { ...outHandle } } }
  if (options.handleMode) key.channelHandleModes = { ...key.channelHandleModes, [channel]: options.handleMode }
  else if (!options.custom) delete key.channelHandleModes?.[channel]
  key.customEase = true
}

function setWholeEasing(key: Keyframe, easing: Easing, handles: EaseHandles, { custom, handleMode }: EasingOptions) {
  delete key.channelHandles
  delete key.channelHandleModes
  key.easing = easing
  if (easing === 'bezier' && handleMode) key.handleMode = handleMode
  else if (easing !== 'bezier' || !custom) delete key.handleMode
  if (easing === 'bezier') {
    key.inHandle = { ...handles.inHandle }
    key.outHandle = { ...handles.outHandle }
  } else {
    delete key.inHandle
    delete key.outHandle
  }
  if (easing === 'bezier' && custom) key.customEase = true
  else delete key.customEase
}

function setKeyframeEasing(
  layerId: string,
  path: string,
  ids: readonly string[],
  easing: Easing,
  { inHandle = DEFAULT_IN_HANDLE, outHandle = DEFAULT_OUT_HANDLE }: Partial<EaseHandles> = {},
  options: EasingOptions = {},
) {
  const handles = { inHandle, outHandle }
  const idSet = new Set(ids)
  const { channel, custom, limitToRange } = options
  changeLayer(layerId, (layer, _, draft) => {
    // Steps stay steps: that is all there is to do for a property that holds.
    const property = editablePropertyAtPath(layer, path)
    if (!property || isHoldOnlyProperty(layer, path)) return
    if (limitToRange && easing === 'bezier') {
      easeRuns(property, idSet, (key, sides) => applyEasingToKeyframe(key, sides, handles, custom))
      return limitCurve(layer, path, property)
    }
    const isChannelEdit = channel !== undefined && easing === 'bezier' && !isScaleLinked(draft, layerId, path)
    plainRecord(property.keyframes).forEach(({ id }, index) => {
      if (!idSet.has(id)) return
      const key = property.keyframes[index]!
      if (isChannelEdit && key.easing !== 'hold') setChannelEasing(key, channel, handles, options)
      else setWholeEasing(key, easing, handles, options)
    })
    limitCurve(layer, path, property)
  })
}

function presetProperty(layer: Layer, path: string, ids: ReadonlySet<string>, preset: EasingPreset) {
  const property = editablePropertyAtPath(layer, path)
  if (!property || isHoldOnlyProperty(layer, path)) return
  easeRuns(property, ids, (key, sides) => applyEasingPresetToKeyframe(key, preset, sides))
  limitCurve(layer, path, property)
}

function applyEasingPreset(refs: readonly KeyframeRef[], preset: EasingPreset) {
  changeDocument(({ project }) => {
    for (const { layerId, path, ids } of groupByProperty(refs)) {
      const layer = findActiveLayer(project, layerId)
      if (layer) presetProperty(layer, path, ids, preset)
    }
  })
}

export const keyframeEasingActions: KeyframeEasingActions = { setKeyframeEasing, applyEasingPreset }
