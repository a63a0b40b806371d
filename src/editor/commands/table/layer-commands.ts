import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  Clock,
  FlipHorizontal2,
  FlipVertical2,
  Layers,
  type LucideIcon,
  Maximize,
  MoveHorizontal,
  MoveVertical,
  PenTool,
} from 'lucide-react'
import { frameTimeEpsilon } from '../../../document/evaluation/frame-index.ts'
import { createHistoryGesture } from '../../kit/history-gesture.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { getSelectionScope } from '../../state/selection-scope.ts'
import { alignLayers } from '../align/align-layers.ts'
import { fitLayersToComp, flipLayers } from '../align/fit-layers.ts'
import { activeComp, now, selectedLayers, selectedOrAllLayers } from '../command-targets.ts'
import {
  actions,
  areLayersFree,
  type CommandRecord,
  type ConsoleEntry,
  hasLayers,
  isOneLayerFree,
  stepOf,
} from './command-record.ts'

/** Shows a property of those selected layers that animate it. */
const reveal = (path: string) => () => {
  const animated = selectedLayers().filter((layer) => {
    const property = getPropertyAtPath(layer, path)
    return property && (property.keyframes.length > 0 || (property.modifiers?.length ?? 0) > 0)
  })
  const layerIds = animated.map(({ id }) => id)
  if (animated.length) actions().revealProperties(layerIds, [path])
  return animated.length > 0
}

/** To the first or last frame that shows any of the layers. Sounds and films of other rates begin and end between frames. */
const jumpToLayerEdge = (isStart: boolean) => () => {
  const layers = selectedLayers()
  const comp = activeComp()
  if (!comp || !layers.length) return
  const frameFrom = (time: number) => Math.ceil((time - frameTimeEpsilon(1 / comp.fps)) * comp.fps)
  const start = Math.min(...layers.map(({ inPoint }) => inPoint))
  const end = Math.max(...layers.map(({ outPoint }) => outPoint))
  actions().setTime((isStart ? frameFrom(start) : frameFrom(end) - 1) / comp.fps)
}

/** All steps of a held arrow key are one undo step. */
const nudging = createHistoryGesture({ onBlur: true, onKeyUp: true })
const nudge = (x: number, y: number) => (event: KeyboardEvent) => {
  nudging.open()
  actions().nudgeLayers(actions().selectedLayerIds, x * stepOf(event), y * stepOf(event), now())
}
/** Also with an effect that was just added: it has no use for the arrow keys. */
const canNudge = () => hasLayers() && (getSelectionScope() === 'layers' || getSelectionScope() === 'effects')

const moveInStack = (step: 'forward' | 'backward' | 'front' | 'back') => () =>
  actions().moveLayersInStack(actions().selectedLayerIds, step)

export const LAYER_COMMANDS = [
  {
    id: 'layers.position',
    name: 'Reveal position',
    keys: 'KeyP',
    description: 'Show Position property',
    isMeant: hasLayers,
    run: reveal('transform.position'),
  },
  {
    id: 'layers.scale',
    name: 'Reveal scale',
    keys: 'KeyS',
    description: 'Show Scale property',
    isMeant: hasLayers,
    run: reveal('transform.scale'),
  },
  {
    id: 'layers.rotation',
    name: 'Reveal rotation',
    keys: 'KeyR',
    description: 'Show Rotation property',
    isMeant: hasLayers,
    run: reveal('transform.rotation'),
  },
  {
    id: 'layers.anchor',
    name: 'Reveal anchor point',
    keys: 'KeyA',
    description: 'Show Anchor Point property',
    isMeant: hasLayers,
    run: reveal('transform.anchor'),
  },
  {
    id: 'layers.opacity',
    name: 'Reveal opacity',
    keys: 'KeyT',
    description: 'Show Opacity property',
    isMeant: hasLayers,
    run: reveal('transform.opacity'),
  },
  {
    id: 'layers.keyframes',
    name: 'Reveal animated properties',
    keys: 'KeyU',
    description: 'Show properties with keyframes (every layer when nothing is selected)',
    run: () => actions().revealAnimated(selectedOrAllLayers().map(({ id }) => id)),
  },
  {
    id: 'layers.collapse',
    name: 'Collapse layer properties',
    keys: 'KeyL',
    description: 'Collapse expanded properties (every layer when nothing is selected)',
    run: () => actions().collapseLayers(selectedOrAllLayers().map(({ id }) => id)),
  },
  {
    id: 'layers.precompose',
    name: 'Pre-compose',
    keys: 'Mod+Shift+KeyC',
    description: 'Move selected layers into a new composition',
    run: () => {
      if (hasLayers()) actions().openPrecomposeDialog(actions().selectedLayerIds)
    },
    console: {
      id: 'layer.precompose',
      name: 'Pre-compose…',
      category: 'Layer',
      icon: Layers,
      isEnabled: areLayersFree,
      // Clients can't answer a dialog.
      run: (state, ids) => state.precompose(ids),
    },
  },
  {
    id: 'layers.jumpIn',
    name: 'Go to layer in point',
    keys: 'KeyI',
    description: "Jump the playhead to the selected layers' start",
    isMeant: hasLayers,
    run: jumpToLayerEdge(true),
  },
  {
    id: 'layers.jumpOut',
    name: 'Go to layer out point',
    keys: 'KeyO',
    description: "Jump the playhead to the selected layers' end",
    isMeant: hasLayers,
    run: jumpToLayerEdge(false),
  },
  {
    id: 'layers.nudgeLeft',
    name: 'Nudge left',
    keys: 'ArrowLeft',
    description: 'Move selected layers 1px left (Shift for 10px)',
    isStep: true,
    isMeant: canNudge,
    run: nudge(-1, 0),
  },
  {
    id: 'layers.nudgeRight',
    name: 'Nudge right',
    keys: 'ArrowRight',
    description: 'Move selected layers 1px right (Shift for 10px)',
    isStep: true,
    isMeant: canNudge,
    run: nudge(1, 0),
  },
  {
    id: 'layers.nudgeUp',
    name: 'Nudge up',
    keys: 'ArrowUp',
    description: 'Move selected layers 1px up (Shift for 10px)',
    isStep: true,
    isMeant: canNudge,
    run: nudge(0, -1),
  },
  {
    id: 'layers.nudgeDown',
    name: 'Nudge down',
    keys: 'ArrowDown',
    description: 'Move selected layers 1px down (Shift for 10px)',
    isStep: true,
    isMeant: canNudge,
    run: nudge(0, 1),
  },
  {
    id: 'layers.bringForward',
    name: 'Bring layer forward',
    keys: 'Mod+BracketRight',
    description: 'Move selected layers one step up the layer stack',
    isMeant: hasLayers,
    run: moveInStack('forward'),
  },
  {
    id: 'layers.sendBackward',
    name: 'Send layer backward',
    keys: 'Mod+BracketLeft',
    description: 'Move selected layers one step down the layer stack',
    isMeant: hasLayers,
    run: moveInStack('backward'),
  },
  {
    id: 'layers.bringToFront',
    name: 'Bring layer to front',
    keys: 'Mod+Shift+BracketRight',
    description: 'Move selected layers to the top of the layer stack',
    isMeant: hasLayers,
    run: moveInStack('front'),
  },
  {
    id: 'layers.sendToBack',
    name: 'Send layer to back',
    keys: 'Mod+Shift+BracketLeft',
    description: 'Move selected layers to the bottom of the layer stack',
    isMeant: hasLayers,
    run: moveInStack('back'),
  },
] as const satisfies readonly CommandRecord[]

/** A command without keys, for selected layers of which none is locked. */
const inConsole = (
  id: string,
  name: string,
  icon: LucideIcon,
  run: ConsoleEntry['run'],
  isEnabled = areLayersFree,
): CommandRecord => ({ id, name, console: { category: 'Layer', icon, isEnabled, run } })

export const LAYER_CONSOLE_COMMANDS: readonly CommandRecord[] = [
  inConsole('layer.timeRemap', 'Enable Time Remapping', Clock, (state, ids) => state.toggleTimeRemap(ids)),
  inConsole('layer.mask', 'Add Mask', PenTool, (state, [id]) => id && state.addMaskAndDraw(id), isOneLayerFree),
  inConsole('layer.alignLeft', 'Align Left', AlignStartVertical, () => alignLayers('left')),
  inConsole('layer.alignHCenter', 'Align Horizontal Center', AlignCenterVertical, () => alignLayers('center-h')),
  inConsole('layer.alignRight', 'Align Right', AlignEndVertical, () => alignLayers('right')),
  inConsole('layer.alignTop', 'Align Top', AlignStartHorizontal, () => alignLayers('top')),
  inConsole('layer.alignVCenter', 'Align Vertical Center', AlignCenterHorizontal, () => alignLayers('center-v')),
  inConsole('layer.alignBottom', 'Align Bottom', AlignEndHorizontal, () => alignLayers('bottom')),
  inConsole('layer.fitToComp', 'Fit to Composition', Maximize, () => fitLayersToComp('both')),
  inConsole('layer.fitWidth', 'Fit to Comp Width', MoveHorizontal, () => fitLayersToComp('width')),
  inConsole('layer.fitHeight', 'Fit to Comp Height', MoveVertical, () => fitLayersToComp('height')),
  inConsole('layer.flipH', 'Flip Horizontal', FlipHorizontal2, () => flipLayers('horizontal')),
  inConsole('layer.flipV', 'Flip Vertical', FlipVertical2, () => flipLayers('vertical')),
]
