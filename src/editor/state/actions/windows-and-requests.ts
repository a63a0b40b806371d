import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { StylePatch } from '../../../document/text/style-runs.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { isRigidBodyParticipant } from '../../../rigid-bodies/rigid-body-settings.ts'
import { findActiveLayer, findComp, findLayer } from '../document-lookups.ts'
import type { EditorStoreState, PaintSlot } from '../editor-store-types.ts'
import { rememberTextStyleChoice } from '../new-layer-styles.ts'
import { parseEffectPath } from '../properties/property-paths.ts'
import { getState, setState } from '../store-state.ts'

/** What one panel asks of another. The one that serves a request clears it. */
interface WindowActions {
  openColorEditor: (layerId: string, prop: PaintSlot, solidOnly?: boolean, autoDismiss?: boolean) => void
  /** `paintFx` is the effect whose whole paint is edited. */
  openEffectColorEditor: (
    layerId: string,
    effectPath: string,
    label: string,
    stopIndex?: number,
    paintFx?: string,
  ) => void
  openBrushColorEditor: (brush: string, autoDismiss?: boolean) => void
  closeColorEditor: () => void
  enterTextEdit: (layerId: string, selection?: TextSelection) => void
  exitTextEdit: () => void
  setTextEditSelection: (selection: TextSelection | null) => void
  rememberTextStyleChoice: (choice: StylePatch) => void
  requestRename: (layerId: string) => void
  clearRenameRequest: () => void
  requestEffectRename: (effectId: string) => void
  clearEffectRenameRequest: () => void
  beginBatchRename: (kind: 'layer' | 'effect', ids: readonly string[], draft: string) => void
  setBatchRenameDraft: (name: string) => void
  cancelBatchRename: () => void
  requestLockBlink: (layerId: string) => void
  openTrackingWindow: (layerId: string) => void
  closeTrackingWindow: () => void
  openRigidBodyWindow: (compId?: string) => void
  closeRigidBodyWindow: () => void
  setRigidBodySelection: (layerIds: readonly string[]) => void
  openPrecomposeDialog: (layerIds: readonly string[]) => void
  closePrecomposeDialog: () => void
}

function openEffectColorEditor(
  layerId: string,
  effectPath: string,
  label: string,
  stopIndex?: number,
  paintFx?: string,
) {
  const wholePaint = paintFx ?? effectWithPaintAt(layerId, effectPath)
  setState({
    colorEditor: {
      layerId,
      effectPath,
      label,
      ...(stopIndex !== undefined && { stopIndex }),
      ...(wholePaint !== undefined && { paintFx: wholePaint }),
    },
  })
}

/** The effect's id when the colour has companions, such as a gradient, and is edited with them. */
function effectWithPaintAt(layerId: string, effectPath: string): string | undefined {
  const path = parseEffectPath(effectPath)
  const effect = findActiveLayer(getState().project, layerId)?.effects.find(({ id }) => id === path?.fxId)
  const params = effect ? (getEffectDefinition(effect)?.params ?? []) : []
  const isColor = params.some(({ id, type }) => id === path?.paramId && type === 'color')
  return isColor && params.some(({ auxOf }) => auxOf === path?.paramId) ? path?.fxId : undefined
}

function enterTextEdit(layerId: string, selection?: TextSelection) {
  const { project, currentTime } = getState()
  const props = findActiveLayer(project, layerId)?.props
  const length = props?.type === 'text' ? interpolateKeyframes(props.text.content, currentTime).length : 0
  const within = (index: number) => Math.min(length, Math.max(0, index))
  setState({
    textEditLayerId: layerId,
    selectedLayerIds: [layerId],
    textEditSelection: selection
      ? { start: within(selection.start), end: within(selection.end) }
      : { start: 0, end: length },
  })
}

function participantsAmong(compId: string | null, layerIds: readonly string[]): string[] {
  const comp = compId === null ? null : findComp(getState().project, compId)
  return [...new Set(layerIds)].filter((id) => {
    const layer = findLayer(comp, id)
    return layer !== null && isRigidBodyParticipant(layer)
  })
}

function openRigidBodyWindow(compId: string = getState().project.activeCompId) {
  const { project, selectedLayerIds } = getState()
  if (!findComp(project, compId)) return
  setState({
    isPlaying: false,
    rigidBodyWindowCompId: compId,
    rigidBodySelection: participantsAmong(compId, selectedLayerIds),
  })
}

function openTrackingWindow(layerId: string) {
  const layer = findActiveLayer(getState().project, layerId)
  if (layer?.type === 'video') setState({ isPlaying: false, trackingWindowLayerId: layerId })
}

function clears(...keys: (keyof EditorStoreState)[]) {
  const change = Object.fromEntries(keys.map((key) => [key, null]))
  return () => setState(change)
}

export const windowActions: WindowActions = {
  openColorEditor: (layerId, prop, solidOnly, autoDismiss) =>
    setState({
      colorEditor: { layerId, prop, ...(solidOnly && { solidOnly }), ...(autoDismiss && { autoDismiss }) },
    }),
  openEffectColorEditor,
  openBrushColorEditor: (brush, autoDismiss) =>
    setState({ colorEditor: { brush, ...(autoDismiss && { autoDismiss }) } }),
  closeColorEditor: clears('colorEditor'),
  enterTextEdit,
  exitTextEdit: clears('textEditLayerId', 'textEditSelection'),
  setTextEditSelection: (textEditSelection) => setState({ textEditSelection }),
  rememberTextStyleChoice,
  requestRename: (renameRequestLayerId) => setState({ renameRequestLayerId }),
  clearRenameRequest: clears('renameRequestLayerId'),
  requestEffectRename: (renameRequestEffectId) => setState({ renameRequestEffectId }),
  clearEffectRenameRequest: clears('renameRequestEffectId'),
  beginBatchRename: (kind, ids, draft) =>
    setState({ batchRename: ids.length > 0 ? { kind, ids: [...ids], draft } : null }),
  setBatchRenameDraft(name) {
    const { batchRename } = getState()
    if (batchRename) setState({ batchRename: { ...batchRename, draft: name } })
  },
  cancelBatchRename: clears('batchRename'),
  requestLockBlink: (layerId) =>
    setState({ lockBlinkRequest: { layerId, nonce: (getState().lockBlinkRequest?.nonce ?? 0) + 1 } }),
  openTrackingWindow,
  closeTrackingWindow: clears('trackingWindowLayerId'),
  openRigidBodyWindow,
  closeRigidBodyWindow: () => setState({ rigidBodyWindowCompId: null, rigidBodySelection: [] }),
  setRigidBodySelection: (layerIds) =>
    setState({ rigidBodySelection: participantsAmong(getState().rigidBodyWindowCompId, layerIds) }),
  openPrecomposeDialog(layerIds) {
    if (layerIds.length > 0) setState({ isPlaying: false, precomposeDialogLayerIds: [...layerIds] })
  },
  closePrecomposeDialog: clears('precomposeDialogLayerIds'),
}
