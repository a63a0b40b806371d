import { Lock, Magnet, MousePointer2, Ruler, Scan, Spline } from 'lucide-react'
import type { CommandRecord } from './command-record.ts'

/** Tools are chosen in viewport-keys.ts, where a text being typed keeps its letters. */
export const TOOL_COMMANDS = [
  {
    id: 'tools.selection',
    name: 'Selection tool',
    keys: 'KeyV',
    description: 'Activate the selection tool',
    run: null,
  },
  { id: 'tools.hand', name: 'Hand tool', keys: 'KeyH', description: 'Activate the hand (pan) tool', run: null },
  {
    id: 'tools.anchor',
    name: 'Anchor point tool',
    keys: 'KeyY',
    description: 'Activate the pan-behind anchor tool',
    run: null,
  },
  { id: 'tools.pen', name: 'Pen tool', keys: 'KeyG', description: 'Activate the pen and mask tool', run: null },
  {
    id: 'tools.puppet',
    name: 'Puppet tool',
    keys: 'KeyP',
    description: 'Activate the puppet pin tool (with no layers selected)',
    run: null,
  },
] as const satisfies readonly CommandRecord[]

/** The panels that show these take their keys. */
export const VIEW_COMMANDS = [
  {
    id: 'view.rulers',
    name: 'Toggle rulers',
    keys: 'Mod+KeyR',
    description: 'Show or hide rulers',
    run: null,
    console: {
      name: 'Rulers',
      category: 'View',
      icon: Ruler,
      isChecked: (state) => state.showRulers,
      run: (state) => state.toggleRulers(),
    },
  },
  {
    id: 'view.linkColumn',
    name: 'Toggle Parent / Stencil',
    keys: 'KeyX',
    description: "Switch the timeline's link column between Parent and Stencil",
    run: null,
  },
  {
    id: 'view.fxConsole',
    name: 'FX Console',
    keys: 'Mod+Space',
    description: 'Search and apply effects or presets from a popup at the pointer',
    run: null,
  },
  {
    id: 'view.graphEditor',
    name: 'Toggle Graph Editor',
    keys: 'Shift+F3',
    description: 'Swap the timeline strips for a value graph of the one selected animated property',
    run: null,
  },
] as const satisfies readonly CommandRecord[]

const SWITCHES = [
  ['view.snapping', 'Snapping', Magnet, 'snappingEnabled', 'toggleSnapping'],
  ['view.guidesLocked', 'Lock Guides', Lock, 'guidesLocked', 'toggleGuidesLocked'],
  ['view.motionPaths', 'Motion Paths', Spline, 'showMotionPaths', 'toggleMotionPaths'],
  ['view.boxControls', 'Box Controls', Scan, 'showBoxControls', 'toggleBoxControls'],
  [
    'view.directSelection',
    'Direct Canvas Selection',
    MousePointer2,
    'directCanvasSelection',
    'toggleDirectCanvasSelection',
  ],
] as const

export const VIEW_CONSOLE_COMMANDS: readonly CommandRecord[] = SWITCHES.map(([id, name, icon, isOn, toggle]) => ({
  ...{ id, name },
  console: { category: 'View', icon, isChecked: (state) => state[isOn], run: (state) => state[toggle]() },
}))
