import type { KeyBinding } from './key-bindings.ts'

export const SHORTCUT_CATEGORIES = [
  'File',
  'Edit',
  'Playback',
  'Timeline',
  'Markers',
  'Layers',
  'Keyframes',
  'Tools',
  'View',
] as const

export type ShortcutCategory = (typeof SHORTCUT_CATEGORIES)[number]

export interface ShortcutCommand {
  id: string
  name: string
  category: ShortcutCategory
  defaultBindings: readonly KeyBinding[]
  description: string
}

type Row = readonly [id: string, name: string, bindings: string, description: string]

/** One command a line. Two bindings are parted by a blank. */
const TABLE = {
  File: [
    ['file.new', 'New project', 'Mod+Alt+KeyN', 'Create a new project'],
    ['file.newComp', 'New composition', 'Mod+KeyN', 'Create a new composition'],
    ['file.compSettings', 'Composition settings', 'Mod+KeyK', 'Edit the settings of the composition on screen'],
    ['file.open', 'Open project', 'Mod+KeyO', 'Open a project file'],
    ['file.save', 'Save project', 'Mod+KeyS', 'Save the current project'],
    ['file.saveAs', 'Save as', 'Mod+Shift+KeyS', 'Save the project to a new file'],
    ['file.saveIncrement', 'Save increment', 'Mod+Alt+KeyS', 'Save a numbered copy'],
    ['file.export', 'Export', 'Mod+KeyM', 'Open render and export'],
  ],
  Edit: [
    ['edit.undo', 'Undo', 'Mod+KeyZ', 'Undo the last change'],
    ['edit.redo', 'Redo', 'Mod+Shift+KeyZ', 'Redo the last undone change'],
    ['edit.copy', 'Copy', 'Mod+KeyC', 'Copy selected layers, effects, or keyframes'],
    ['edit.cut', 'Cut', 'Mod+KeyX', 'Cut selected items'],
    ['edit.paste', 'Paste', 'Mod+KeyV', 'Paste copied items'],
    ['edit.duplicate', 'Duplicate', 'Mod+KeyD', 'Duplicate selected layers or effects'],
    ['edit.delete', 'Delete', 'Backspace Delete', 'Delete selected items'],
    ['edit.selectAll', 'Select all', 'Mod+KeyA', 'Select all items in context'],
    ['edit.selectInverse', 'Select Inverse', 'Mod+KeyI', 'Invert the selection of items in the active context'],
    ['edit.rename', 'Rename', 'Enter F2', 'Rename the selected layer or effect'],
  ],
  Playback: [
    ['playback.toggle', 'Play / pause', 'Space', 'Toggle preview playback (hold to pan)'],
    ['playback.frameBack', 'Previous frame', 'PageUp', 'Move back one frame (Shift for 10 frames)'],
    ['playback.frameForward', 'Next frame', 'PageDown', 'Move forward one frame (Shift for 10 frames)'],
    ['playback.start', 'Go to beginning', 'Home', 'Jump to composition start'],
    ['playback.end', 'Go to end', 'End', 'Jump to composition end'],
    ['playback.prevKeyframe', 'Previous keyframe', 'KeyJ', 'Jump to the previous visible keyframe'],
    ['playback.nextKeyframe', 'Next keyframe', 'KeyK', 'Jump to the next visible keyframe'],
  ],
  Timeline: [
    ['timeline.inPoint', 'Trim in point to playhead', 'Alt+BracketLeft', "Trim selected layers' start to the playhead"],
    [
      'timeline.outPoint',
      'Trim out point to playhead',
      'Alt+BracketRight',
      "Trim selected layers' end to the playhead",
    ],
    [
      'timeline.moveIn',
      'Move in point to playhead',
      'BracketLeft',
      'Slide selected layers so they start at the playhead',
    ],
    [
      'timeline.moveOut',
      'Move out point to playhead',
      'BracketRight',
      'Slide selected layers so they end at the playhead',
    ],
    ['timeline.split', 'Split layer', 'Mod+Shift+KeyD', 'Split selected layers at the playhead'],
    ['timeline.workStart', 'Set work area start', 'KeyB', 'Set work area start at playhead'],
    ['timeline.workEnd', 'Set work area end', 'KeyN', 'Set work area end at playhead'],
    ['timeline.workClear', 'Clear work area', 'Mod+Alt+KeyB', 'Reset the work area to the full composition'],
    [
      'timeline.trimComp',
      'Trim comp to work area',
      'Mod+Shift+KeyX',
      'Shrink the composition to the work area, sliding layers to match and trimming any that extend past the new bounds',
    ],
  ],
  Markers: [
    [
      'markers.add',
      'Add marker',
      'NumpadMultiply Shift+Digit8',
      'Add a marker at the playhead to the selected layers, or to the composition when no layer is selected',
    ],
    [
      'markers.addComp',
      'Add composition marker',
      'Alt+NumpadMultiply Alt+Shift+Digit8',
      'Add a composition marker at the playhead, even with layers selected',
    ],
    ['markers.prev', 'Previous marker', 'Alt+KeyJ', 'Jump to the previous composition or layer marker'],
    ['markers.next', 'Next marker', 'Alt+KeyK', 'Jump to the next composition or layer marker'],
  ],
  Layers: [
    ['layers.position', 'Reveal position', 'KeyP', 'Show Position property'],
    ['layers.scale', 'Reveal scale', 'KeyS', 'Show Scale property'],
    ['layers.rotation', 'Reveal rotation', 'KeyR', 'Show Rotation property'],
    ['layers.anchor', 'Reveal anchor point', 'KeyA', 'Show Anchor Point property'],
    ['layers.opacity', 'Reveal opacity', 'KeyT', 'Show Opacity property'],
    [
      'layers.keyframes',
      'Reveal animated properties',
      'KeyU',
      'Show properties with keyframes (every layer when nothing is selected)',
    ],
    [
      'layers.collapse',
      'Collapse layer properties',
      'KeyL',
      'Collapse expanded properties (every layer when nothing is selected)',
    ],
    ['layers.precompose', 'Pre-compose', 'Mod+Shift+KeyC', 'Move selected layers into a new composition'],
    ['layers.jumpIn', 'Go to layer in point', 'KeyI', "Jump the playhead to the selected layers' start"],
    ['layers.jumpOut', 'Go to layer out point', 'KeyO', "Jump the playhead to the selected layers' end"],
    ['layers.nudgeLeft', 'Nudge left', 'ArrowLeft', 'Move selected layers 1px left (Shift for 10px)'],
    ['layers.nudgeRight', 'Nudge right', 'ArrowRight', 'Move selected layers 1px right (Shift for 10px)'],
    ['layers.nudgeUp', 'Nudge up', 'ArrowUp', 'Move selected layers 1px up (Shift for 10px)'],
    ['layers.nudgeDown', 'Nudge down', 'ArrowDown', 'Move selected layers 1px down (Shift for 10px)'],
    [
      'layers.bringForward',
      'Bring layer forward',
      'Mod+BracketRight',
      'Move selected layers one step up the layer stack',
    ],
    [
      'layers.sendBackward',
      'Send layer backward',
      'Mod+BracketLeft',
      'Move selected layers one step down the layer stack',
    ],
    [
      'layers.bringToFront',
      'Bring layer to front',
      'Mod+Shift+BracketRight',
      'Move selected layers to the top of the layer stack',
    ],
    [
      'layers.sendToBack',
      'Send layer to back',
      'Mod+Shift+BracketLeft',
      'Move selected layers to the bottom of the layer stack',
    ],
  ],
  Keyframes: [
    ['keyframes.easyEase', 'Easy ease', 'F9', 'Apply Easy Ease to selected keyframes'],
    ['keyframes.easeIn', 'Ease in', 'Shift+F9', 'Apply Ease In to selected keyframes'],
    ['keyframes.easeOut', 'Ease out', 'Mod+Shift+F9', 'Apply Ease Out to selected keyframes'],
  ],
  Tools: [
    ['tools.selection', 'Selection tool', 'KeyV', 'Activate the selection tool'],
    ['tools.hand', 'Hand tool', 'KeyH', 'Activate the hand (pan) tool'],
    ['tools.anchor', 'Anchor point tool', 'KeyY', 'Activate the pan-behind anchor tool'],
    ['tools.pen', 'Pen tool', 'KeyG', 'Activate the pen and mask tool'],
    ['tools.puppet', 'Puppet tool', 'KeyP', 'Activate the puppet pin tool (with no layers selected)'],
  ],
  View: [
    ['view.rulers', 'Toggle rulers', 'Mod+KeyR', 'Show or hide rulers'],
    [
      'view.linkColumn',
      'Toggle Parent / Stencil',
      'KeyX',
      "Switch the timeline's link column between Parent and Stencil",
    ],
    ['view.fxConsole', 'FX Console', 'Mod+Space', 'Search and apply effects or presets from a popup at the pointer'],
    [
      'view.graphEditor',
      'Toggle Graph Editor',
      'Shift+F3',
      'Swap the timeline strips for a value graph of the one selected animated property',
    ],
  ],
} as const satisfies Record<ShortcutCategory, readonly Row[]>

export type ShortcutCommandId = (typeof TABLE)[ShortcutCategory][number][0]

/** Everything that keys can do in the editor. What a command does stands with whoever handles it. */
export const SHORTCUT_COMMANDS: readonly ShortcutCommand[] = SHORTCUT_CATEGORIES.flatMap((category) =>
  (TABLE[category] as readonly Row[]).map(([id, name, bindings, description]) => ({
    id,
    name,
    category,
    defaultBindings: bindings.split(' '),
    description,
  })),
)

/** With Shift these do the same ten times as far. */
export const isStepCommand = (id: string) => /^(playback\.frame(Back|Forward)|layers\.nudge\w+)$/.test(id)
