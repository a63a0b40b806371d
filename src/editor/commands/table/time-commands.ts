import { SquareSplitHorizontal } from 'lucide-react'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { listLayerKeyframeTimes } from '../../state/properties/property-access.ts'
import { frameEndTime, roundToFrame, snapToCompFrame } from '../../state/time-functions.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { activeComp, keyframeTargets, now, selectedOrAllLayers, unlockedSelectedIds } from '../command-targets.ts'
import { actions, areLayersFree, type CommandRecord, hasLayers, stepOf } from './command-record.ts'

const onComp = (run: (comp: Composition, state: EditorState) => void) => () => {
  const comp = activeComp()
  if (comp) run(comp, actions())
}

/** Onto a frame, also from a keyframe or the end of a sound between two. */
const stepFrames = (direction: 1 | -1) => (event: KeyboardEvent) =>
  onComp(({ fps }, { setTime }) => setTime(roundToFrame(now() + (direction * stepOf(event)) / fps, fps)))()

/** The nearest of the times before or after the playhead, more than half a frame away. */
const jumpToNeighbour = (listTimes: () => readonly number[], isForward: boolean) =>
  onComp((comp, { setTime }) => {
    const margin = 0.5 / comp.fps
    const present = now()
    let nearest = isForward ? Infinity : -Infinity
    for (const time of listTimes()) {
      if (isForward ? time > present + margin && time < nearest : time < present - margin && time > nearest)
        nearest = time
    }
    if (Number.isFinite(nearest)) setTime(Math.min(Math.max(0, nearest), comp.duration))
  })

const keyframeTimes = () => selectedOrAllLayers().flatMap(listLayerKeyframeTimes)
const markerTimes = () =>
  [activeComp(), ...selectedOrAllLayers()].flatMap((owner) => owner?.markers?.map(({ time }) => time) ?? [])

const addMarkers = (isForComp: boolean) => (event: KeyboardEvent) => {
  // Held while the film plays, the key would mark every frame.
  if (event.repeat) return
  const { addMarker } = actions()
  const owners = isForComp ? [] : unlockedSelectedIds()
  const comp = activeComp()
  if (!comp) return
  const time = snapToCompFrame(comp, now())
  if (owners.length) runInUndoBatch(() => owners.forEach((layerId) => addMarker({ kind: 'layer', layerId }, time)))
  else addMarker({ kind: 'comp', compId: comp.id }, time)
}

/** Layers are trimmed and moved so that the frame at the playhead is their first or last one. */
const changeLayerBounds = (change: 'trimLayersToTime' | 'moveLayerBoundsToTime', edge: 'in' | 'out') => () => {
  const state = actions()
  const time = edge === 'in' ? now() : frameEndTime(now(), activeComp()?.fps ?? 1)
  state[change](state.selectedLayerIds, edge, time)
}

const splitLayers = () => {
  if (hasLayers()) actions().splitLayers(actions().selectedLayerIds, now())
}

const hasKeyframes = () => keyframeTargets().length > 0
const ease = (preset: 'easy-ease' | 'ease-in' | 'ease-out') => () =>
  actions().applyEasingPreset(keyframeTargets(), preset)

export const PLAYBACK_COMMANDS = [
  // The viewport plays, as a held key pans the view instead.
  {
    id: 'playback.toggle',
    name: 'Play / pause',
    keys: 'Space',
    description: 'Toggle preview playback (hold to pan)',
    run: null,
  },
  {
    id: 'playback.frameBack',
    name: 'Previous frame',
    keys: 'PageUp',
    description: 'Move back one frame (Shift for 10 frames)',
    isStep: true,
    run: stepFrames(-1),
  },
  {
    id: 'playback.frameForward',
    name: 'Next frame',
    keys: 'PageDown',
    description: 'Move forward one frame (Shift for 10 frames)',
    isStep: true,
    run: stepFrames(1),
  },
  {
    id: 'playback.start',
    name: 'Go to beginning',
    keys: 'Home',
    description: 'Jump to composition start',
    run: onComp((_, { setTime }) => setTime(0)),
  },
  {
    id: 'playback.end',
    name: 'Go to end',
    keys: 'End',
    description: 'Jump to composition end',
    run: onComp(({ duration }, { setTime }) => setTime(duration)),
  },
  {
    id: 'playback.prevKeyframe',
    name: 'Previous keyframe',
    keys: 'KeyJ',
    description: 'Jump to the previous visible keyframe',
    run: jumpToNeighbour(keyframeTimes, false),
  },
  {
    id: 'playback.nextKeyframe',
    name: 'Next keyframe',
    keys: 'KeyK',
    description: 'Jump to the next visible keyframe',
    run: jumpToNeighbour(keyframeTimes, true),
  },
] as const satisfies readonly CommandRecord[]

export const TIMELINE_COMMANDS = [
  {
    id: 'timeline.inPoint',
    name: 'Trim in point to playhead',
    keys: 'Alt+BracketLeft',
    description: "Trim selected layers' start to the playhead",
    isMeant: hasLayers,
    run: changeLayerBounds('trimLayersToTime', 'in'),
  },
  {
    id: 'timeline.outPoint',
    name: 'Trim out point to playhead',
    keys: 'Alt+BracketRight',
    description: "Trim selected layers' end to the playhead",
    isMeant: hasLayers,
    run: changeLayerBounds('trimLayersToTime', 'out'),
  },
  {
    id: 'timeline.moveIn',
    name: 'Move in point to playhead',
    keys: 'BracketLeft',
    description: 'Slide selected layers so they start at the playhead',
    isMeant: hasLayers,
    run: changeLayerBounds('moveLayerBoundsToTime', 'in'),
  },
  {
    id: 'timeline.moveOut',
    name: 'Move out point to playhead',
    keys: 'BracketRight',
    description: 'Slide selected layers so they end at the playhead',
    isMeant: hasLayers,
    run: changeLayerBounds('moveLayerBoundsToTime', 'out'),
  },
  {
    id: 'timeline.split',
    name: 'Split layer',
    keys: 'Mod+Shift+KeyD',
    description: 'Split selected layers at the playhead',
    run: splitLayers,
    console: {
      id: 'layer.split',
      name: 'Split Layer',
      category: 'Layer',
      icon: SquareSplitHorizontal,
      isEnabled: areLayersFree,
      run: splitLayers,
      hidesKeys: true,
    },
  },
  {
    id: 'timeline.workStart',
    name: 'Set work area start',
    keys: 'KeyB',
    description: 'Set work area start at playhead',
    run: onComp(({ id }, { setWorkAreaStart }) => setWorkAreaStart(id, now())),
  },
  {
    id: 'timeline.workEnd',
    name: 'Set work area end',
    keys: 'KeyN',
    description: 'Set work area end at playhead',
    run: onComp(({ id, fps }, { setWorkAreaEnd }) => setWorkAreaEnd(id, frameEndTime(now(), fps))),
  },
  {
    id: 'timeline.workClear',
    name: 'Clear work area',
    keys: 'Mod+Alt+KeyB',
    description: 'Reset the work area to the full composition',
    run: onComp(({ id }, { setWorkArea }) => setWorkArea(id, null)),
  },
  {
    id: 'timeline.trimComp',
    name: 'Trim comp to work area',
    keys: 'Mod+Shift+KeyX',
    description:
      'Shrink the composition to the work area, sliding layers to match and trimming any that extend past the new bounds',
    run: onComp(({ id }, { trimCompToWorkArea }) => trimCompToWorkArea(id)),
  },
] as const satisfies readonly CommandRecord[]

export const MARKER_COMMANDS = [
  {
    id: 'markers.add',
    name: 'Add marker',
    keys: 'NumpadMultiply Shift+Digit8',
    description: 'Add a marker at the playhead to the selected layers, or to the composition when no layer is selected',
    // So that beats are marked as they are heard.
    worksInPlayback: true,
    run: addMarkers(false),
  },
  {
    id: 'markers.addComp',
    name: 'Add composition marker',
    keys: 'Alt+NumpadMultiply Alt+Shift+Digit8',
    description: 'Add a composition marker at the playhead, even with layers selected',
    worksInPlayback: true,
    run: addMarkers(true),
  },
  {
    id: 'markers.prev',
    name: 'Previous marker',
    keys: 'Alt+KeyJ',
    description: 'Jump to the previous composition or layer marker',
    run: jumpToNeighbour(markerTimes, false),
  },
  {
    id: 'markers.next',
    name: 'Next marker',
    keys: 'Alt+KeyK',
    description: 'Jump to the next composition or layer marker',
    run: jumpToNeighbour(markerTimes, true),
  },
] as const satisfies readonly CommandRecord[]

export const KEYFRAME_COMMANDS = [
  {
    id: 'keyframes.easyEase',
    name: 'Easy ease',
    keys: 'F9',
    description: 'Apply Easy Ease to selected keyframes',
    isMeant: hasKeyframes,
    run: ease('easy-ease'),
  },
  {
    id: 'keyframes.easeIn',
    name: 'Ease in',
    keys: 'Shift+F9',
    description: 'Apply Ease In to selected keyframes',
    isMeant: hasKeyframes,
    run: ease('ease-in'),
  },
  {
    id: 'keyframes.easeOut',
    name: 'Ease out',
    keys: 'Mod+Shift+F9',
    description: 'Apply Ease Out to selected keyframes',
    isMeant: hasKeyframes,
    run: ease('ease-out'),
  },
] as const satisfies readonly CommandRecord[]
