/*
 * Gives a section header two toggles, one that switches the section on or off and one that locks
 * it, for depth of field on a camera and optical flow on a video. A table keyed by section name
 * holds how each state is read from a layer and how a click changes it. The hook reads that state
 * from the editor store, adds whether the layer as a whole is blocked, and returns the buttons
 * together with flags for dimming and freezing the body.
 */
import { Eye, Lock } from 'lucide-react'
import { isSameValue } from '../../../base/same-value.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { heldValueAt } from '../../../document/records/discrete-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLockedOrSoloMuted } from '../../../document/records/solo-and-lock.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ToggleIconButton } from '../../kit/panel/toggle-icon-button.tsx'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { toggleEffectLockOnSelection, toggleEffectOnSelection } from '../../state/multi-edit/effect-edits.ts'
import { pinnedGroupId } from '../../state/properties/pinned-groups.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { cameraOf, updateCamera } from './camera-rows.tsx'

interface SwitchState {
  isOn: boolean
  isLocked: boolean
}

interface SwitchedSection {
  /**
   * Null means that the layer has no such section, and then the hook returns null as well.
   */
  read: (layer: Layer, time: number) => SwitchState | null
  toggle: (layerId: string) => void
  toggleLock: (layerId: string) => void
  /** Its rows take no input while it is locked; other sections see to that themselves. */
  hasInertBody?: boolean
}

const OPTICAL_FLOW = pinnedGroupId('optical-flow')

/** Sections that are switched on and off, and locked, in their headers, like effects. */
const SWITCHED_SECTIONS = {
  depthOfField: {
    read(layer) {
      const camera = cameraOf(layer)
      // A lock flag that was never set counts as unlocked.
      return camera && { isOn: camera.depthOfField, isLocked: camera.depthOfFieldLocked === true }
    },
    toggle: (id) => updateCamera(id, (camera) => (camera.depthOfField = !camera.depthOfField)),
    toggleLock: (id) => updateCamera(id, (camera) => (camera.depthOfFieldLocked = !camera.depthOfFieldLocked)),
    hasInertBody: true,
  },
  opticalFlow: {
    read({ props }, time) {
      const flow = props.type === 'video' ? props.video.opticalFlow : undefined
      // The switch is a number held over time, so it is read at the panel's time: 0.5 counts as
      // on, 0.4 as off.
      return flow ? { isOn: heldValueAt(flow.enabled, time) >= 0.5, isLocked: flow.locked === true } : null
    },
    toggle: (id) => toggleEffectOnSelection(id, OPTICAL_FLOW),
    toggleLock: (id) => toggleEffectLockOnSelection(id, OPTICAL_FLOW),
  },
} satisfies Record<string, SwitchedSection>

export type SwitchedSectionName = keyof typeof SWITCHED_SECTIONS

function isBlocked(comp: Composition, layer: Layer): boolean {
  return isLockedOrSoloMuted(layer, comp.layers)
}

/** What the header of such a section holds, and how the section looks. Null for all others. */
export function useSectionSwitches(layerId: string, title: string, name: SwitchedSectionName | undefined) {
  // Without a name the store is still read below, so the hooks run in the same order on every
  // render.
  const section: SwitchedSection | undefined = name && SWITCHED_SECTIONS[name]
  const state = useStoreWhenOnScreen(
    (editor) => {
      const comp = getActiveComp(editor.project)
      const layer = findLayer(comp, layerId)
      const switches = layer && section?.read(layer, panelTime(editor))
      // Switches exist only when a layer was found, which the two assertions rely on.
      return switches ? { ...switches, isBlocked: isBlocked(comp!, layer!) } : null
    },
    false,
    isSameValue,
  )
  if (!section || !state) return null
  const { isOn, isLocked } = state
  // The section's own lock disables the eye but not the lock button, or it could never be undone
  // here. A blocked layer disables both.
  const isFrozen = isLocked || state.isBlocked
  return {
    isDimmed: !isOn,
    isInert: isFrozen && section.hasInertBody === true,
    header: (
      <>
        <ToggleIconButton
          on={isOn}
          label={`${isOn ? 'Disable' : 'Enable'} ${title}`}
          disabled={isFrozen}
          onClick={() => section.toggle(layerId)}
        >
          <Eye aria-hidden />
        </ToggleIconButton>
        <ToggleIconButton
          on={isLocked}
          label={`${isLocked ? 'Unlock' : 'Lock'} ${title}`}
          disabled={state.isBlocked}
          onClick={() => section.toggleLock(layerId)}
        >
          <Lock aria-hidden />
        </ToggleIconButton>
      </>
    ),
  }
}
