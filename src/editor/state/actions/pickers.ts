import type { LayerSlotBase } from '../../../document/effects/layer-slots.ts'
import type { EditorStoreState, ModifierRef, PropPickTarget } from '../editor-store-types.ts'
import { setState } from '../store-state.ts'

interface PickerActions {
  /** The next layer that is clicked becomes the parent, focus or matte. */
  startParentPick: (layerId: string, kind?: EditorStoreState['parentPickKind']) => void
  cancelParentPick: () => void
  startFocusDepthPick: (cameraId: string) => void
  cancelFocusDepthPick: () => void
  startConnectorPick: (layerId: string, slot: number, effectId?: string, slotBase?: LayerSlotBase) => void
  cancelConnectorPick: () => void
  startAudioPick: (layerId: string, path: string, modifierId: string) => void
  cancelAudioPick: () => void
  startPropPick: (layerId: string, path: string, modifierId: string, extra?: PropertyPickFields) => void
  cancelPropPick: () => void
}

type PropertyPickFields = Omit<PropPickTarget, keyof ModifierRef>

/** No click of the user is waited for. */
export const NO_PICK = {
  parentPickLayerId: null,
  focusDepthPickLayerId: null,
  connectorPick: null,
  audioPickTarget: null,
  propPickTarget: null,
} as const satisfies Partial<EditorStoreState>

export const pickerActions: PickerActions = {
  startParentPick: (layerId, kind = 'parent') =>
    setState({ ...NO_PICK, parentPickLayerId: layerId, parentPickKind: kind }),
  cancelParentPick: () => setState({ parentPickLayerId: null }),
  startFocusDepthPick: (cameraId) => setState({ ...NO_PICK, focusDepthPickLayerId: cameraId }),
  cancelFocusDepthPick: () => setState({ focusDepthPickLayerId: null }),
  startConnectorPick: (layerId, slot, effectId, slotBase) =>
    setState({
      ...NO_PICK,
      connectorPick: {
        layerId,
        slot,
        ...(effectId && { effectId, ...(slotBase !== undefined && { slotBase }) }),
      },
    }),
  cancelConnectorPick: () => setState({ connectorPick: null }),
  startAudioPick: (layerId, path, modifierId) =>
    setState({ ...NO_PICK, audioPickTarget: { layerId, path, modifierId } }),
  cancelAudioPick: () => setState({ audioPickTarget: null }),
  startPropPick: (layerId, path, modifierId, extra) =>
    setState({ ...NO_PICK, propPickTarget: { ...extra, layerId, path, modifierId } }),
  cancelPropPick: () => setState({ propPickTarget: null }),
}
