import { cameraTrackSceneActions } from './actions/camera-track-scene.ts'
import { clipboardActions } from './actions/clipboard.ts'
import { colorSettingActions } from './actions/color-settings.ts'
import { compItemActions } from './actions/comp-items.ts'
import { cornerPinActions } from './actions/corner-pin.ts'
import { effectPointActions } from './actions/effect-points.ts'
import { effectResetActions } from './actions/effect-reset.ts'
import { effectStackActions } from './actions/effect-stack.ts'
import { effectActions } from './actions/effects.ts'
import { guideActions } from './actions/guides.ts'
import { historyActions } from './actions/history.ts'
import { keyframeCopyActions } from './actions/keyframe-copies.ts'
import { keyframeDetailActions } from './actions/keyframe-details.ts'
import { keyframeEasingActions } from './actions/keyframe-easing.ts'
import { keyframePasteActions } from './actions/keyframe-paste.ts'
import { keyframeTimeActions } from './actions/keyframe-times.ts'
import { keyframeActions } from './actions/keyframes.ts'
import { layerAttributeActions } from './actions/layer-attributes.ts'
import { layerCreationActions } from './actions/layer-creation.ts'
import { layerMoveActions } from './actions/layer-moves.ts'
import { layerPasteActions } from './actions/layer-paste.ts'
import { layerSourceActions } from './actions/layer-sources.ts'
import { layerStackActions } from './actions/layer-stack.ts'
import { layerTimingActions } from './actions/layer-timing.ts'
import { layerUpdateActions } from './actions/layer-update.ts'
import { markerActions } from './actions/markers.ts'
import { maskActions } from './actions/masks.ts'
import { modifierActions } from './actions/modifiers.ts'
import { paintActions } from './actions/paint.ts'
import { parentingActions } from './actions/parenting.ts'
import { pathConversionActions } from './actions/path-conversion.ts'
import { pickerActions } from './actions/pickers.ts'
import { playbackActions } from './actions/playback.ts'
import { precomposeActions } from './actions/precompose.ts'
import { projectItemActions } from './actions/project-items.ts'
import { projectRecordActions } from './actions/project-records.ts'
import { projectSessionActions } from './actions/project-session.ts'
import { propertyValueActions } from './actions/property-values.ts'
import { pseudoParamActions } from './actions/pseudo-params.ts'
import { puppetPinActions } from './actions/puppet-pins.ts'
import { renamingActions } from './actions/renaming.ts'
import { rigidBodyBakeActions } from './actions/rigid-body-bake.ts'
import { rigidBodySettingActions } from './actions/rigid-body-settings.ts'
import { rowExpansionActions } from './actions/row-expansion.ts'
import { selectionActions } from './actions/selection.ts'
import { shapeAnchorActions } from './actions/shape-anchor.ts'
import { textStyleActions } from './actions/text-styles.ts'
import { toolActions } from './actions/tools.ts'
import { trackerSampleActions } from './actions/tracker-samples.ts'
import { trackingActions } from './actions/tracking.ts'
import { viewOptionActions } from './actions/view-options.ts'
import { windowActions } from './actions/windows-and-requests.ts'
import { workAreaActions } from './actions/work-areas.ts'
import { previewActions } from './previews.ts'

// How to add a family of actions: one file in actions/ exports an interface and the object that implements it,
//
//   export interface MarkerActions { addMarker: (target: MarkerTarget, time: number) => string }
//   export const markerActions: MarkerActions = { addMarker }
//
// and gets one line in the list below, in alphabetical order. Its functions read with `getState` of store-state.ts
// and change the document with `changeDocument` of document-commit.ts, which also takes the undo step; everything
// else changes with `setState`. Inside an updater, find the record in the working copy (document-lookups.ts), change
// it in place, and call no other action. What you put into the working copy must be a copy (`copyRecord`): from then on
// it is changed directly. An action made of others calls them inside `runInUndoBatch`; a family that
// needs an action of another one imports that function from its file.
//
// What most actions need: layers/ (references between layers, source range, order of effects, folders), properties/
// (property by path, keyframes that keep the curve, reset values, shifting in time, turning under another parent) and
// working-copy.ts. Long lists are read and copied through `plainRecord`, not key by key.
const families = [
  // One a line, so that parallel work merges.
  cameraTrackSceneActions,
  clipboardActions,
  colorSettingActions,
  compItemActions,
  cornerPinActions,
  effectActions,
  effectPointActions,
  effectResetActions,
  effectStackActions,
  guideActions,
  historyActions,
  keyframeActions,
  keyframeCopyActions,
  keyframeDetailActions,
  keyframeEasingActions,
  keyframePasteActions,
  keyframeTimeActions,
  layerAttributeActions,
  layerCreationActions,
  layerMoveActions,
  layerPasteActions,
  layerSourceActions,
  layerStackActions,
  layerTimingActions,
  layerUpdateActions,
  markerActions,
  maskActions,
  modifierActions,
  paintActions,
  parentingActions,
  pathConversionActions,
  pickerActions,
  playbackActions,
  precomposeActions,
  previewActions,
  projectItemActions,
  projectRecordActions,
  projectSessionActions,
  propertyValueActions,
  pseudoParamActions,
  puppetPinActions,
  renamingActions,
  rigidBodyBakeActions,
  rigidBodySettingActions,
  rowExpansionActions,
  selectionActions,
  shapeAnchorActions,
  textStyleActions,
  toolActions,
  trackerSampleActions,
  trackingActions,
  viewOptionActions,
  windowActions,
  workAreaActions,
] as const

type Joined<Members> = (Members extends unknown ? (member: Members) => void : never) extends (all: infer All) => void
  ? All
  : never

export type EditorActions = Joined<(typeof families)[number]>

function joinFamilies(): EditorActions {
  const joined = {}
  for (const family of families) {
    const twice = Object.keys(family).find((name) => Object.hasOwn(joined, name))
    if (twice) throw new Error(`Two families of actions have a ${twice}`)
    Object.assign(joined, family)
  }
  return joined as EditorActions
}

export const editorActions = joinFamilies()
