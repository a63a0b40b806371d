/*
 * Ties the snapping switches, the inspector setting and the label colors to persistent storage.
 * Each keeper hands `keepPreference` a key and the functions that read, watch, restore and apply
 * its part of the state, and returns a function for its caller to end it. Stored values count as
 * unknown: they pass through `restore`, which falls back to usable values, before they reach a
 * store.
 */
import { keepPreference } from '../../kit/kept-preference.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { LabelColorOverrides, normalizeLabelColorOverrides } from '../../state/label-colors.ts'
import { InspectorMultipleStore } from './inspector-multiple-store.ts'

type Snapping = Pick<
  EditorStoreState,
  'snappingEnabled' | 'snapSources' | 'snapTargets' | 'anchorSnapTargets' | 'penSnapTargets'
>

/**
 * The editor state holds much else, such as the time, so just the fields to be kept are picked
 * out.
 */
function snappingOf(state: EditorStoreState): Snapping {
  const { snappingEnabled, snapSources, snapTargets, anchorSnapTargets, penSnapTargets } = state
  return { snappingEnabled, snapSources, snapTargets, anchorSnapTargets, penSnapTargets }
}

/**
 * Null, texts and numbers give an empty map, so lookups in damaged data find nothing instead of
 * throwing. A map also doesn't find inherited names such as "constructor".
 */
const recordOf = (value: unknown) =>
  new Map<string, unknown>(Object.entries(value && typeof value === 'object' ? value : {}))

/** The initial switches, each replaced by the stored one if that is a switch too. */
function restoreSwitches<Switches extends object>(initial: Switches, stored: unknown): Switches {
  const found = recordOf(stored)
  // Going through the initial names drops stored names that are unknown and fills in missing ones.
  // With `{ a: true, b: true }` and a stored `{ a: false, b: 1, c: true }`, the result is `{ a:
  // false, b: true }`.
  const entries = Object.entries(initial).map(([name, isOn]) => {
    const value = found.get(name)
    return [name, typeof value === 'boolean' ? value : isOn]
  })
  return Object.fromEntries(entries) as Switches
}

function restoreSnapping(stored: unknown): Snapping {
  const initial = snappingOf(editorStore.getInitialState())
  const found = recordOf(stored)
  const isEnabled = found.get('snappingEnabled')
  // Testing the type rather than the truth lets a stored `false` count.
  return {
    snappingEnabled: typeof isEnabled === 'boolean' ? isEnabled : initial.snappingEnabled,
    snapSources: restoreSwitches(initial.snapSources, found.get('snapSources')),
    snapTargets: restoreSwitches(initial.snapTargets, found.get('snapTargets')),
    anchorSnapTargets: restoreSwitches(initial.anchorSnapTargets, found.get('anchorSnapTargets')),
    penSnapTargets: restoreSwitches(initial.penSnapTargets, found.get('penSnapTargets')),
  }
}

export function keepSnapping(): () => void {
  return keepPreference<Snapping>({
    key: 'quorvel-snapping-v1',
    read: () => snappingOf(editorStore.getState()),
    subscribe: editorStore.subscribe,
    restore: restoreSnapping,
    apply: editorStore.setState,
  })
}

export function keepInspectorMultiple(): () => void {
  return keepPreference({
    key: 'quorvel-inspector-multiple-v1',
    read: InspectorMultipleStore.get,
    subscribe: InspectorMultipleStore.subscribe,
    // Anything but the boolean itself, such as the text "true" or nothing stored, means one
    // section at a time.
    restore: (stored) => ({ multiple: stored === true }),
    apply: ({ multiple = false }) => InspectorMultipleStore.setMultiple(multiple),
    // Stores the bare boolean without its object, which is the form that `restore` compares with
    // `true`.
    encode: ({ multiple }) => multiple,
  })
}

export function keepLabelColors(): () => void {
  return keepPreference({
    key: 'quorvel-layer-tag-colors-v1',
    read: LabelColorOverrides.get,
    subscribe: LabelColorOverrides.subscribe,
    restore: (stored) => ({ colors: normalizeLabelColorOverrides(stored) }),
    apply: ({ colors }) => LabelColorOverrides.restore(colors),
    // The colors are stored without their wrapper too, so `restore` has to put it back around
    // them.
    encode: ({ colors }) => colors,
  })
}
