import type { Color, Rect } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../document-lookups.ts'
import type {
  CompOverlay,
  EditorStoreState,
  PropertyRowRef,
  SnapSourceSet,
  SnapTargetSet,
} from '../editor-store-types.ts'
import { leaveMaskEditing } from '../selection-cleanup.ts'
import { getState, setState } from '../store-state.ts'

interface ViewOptionActions {
  toggleRulers: () => void
  toggleMotionPaths: () => void
  toggleBoxControls: () => void
  toggleIdleCaching: () => void
  toggleDirectCanvasSelection: () => void
  toggleSnapping: () => void
  toggleGizmo: () => void
  togglePuppetShowMesh: () => void
  toggleGuidesLocked: () => void
  setShapeToolKind: (kind: EditorStoreState['shapeToolKind']) => void
  setShapeToolPoints: (kind: 'polygon' | 'star', count: number) => void
  setPaintTarget: (target: EditorStoreState['paintTarget']) => void
  setCurrentColor: (color: Color) => void
  setCurrentStroke: (color: Color) => void
  setArmedNone: (target: 'fill' | 'stroke', isArmed: boolean) => void
  setPreviewResolution: (scale: number) => void
  setGizmoOnlyIn3DView: (isOnly: boolean) => void
  setGizmoSpace: (space: EditorStoreState['gizmoSpace']) => void
  setGizmoPlaneHandles: (isShown: boolean) => void
  setGizmoComponent: (component: keyof EditorStoreState['gizmoComponents']) => void
  setSnapSource: (source: keyof SnapSourceSet, isOn: boolean) => void
  /** Changes the set of the active tool. */
  setSnapTarget: (target: keyof SnapTargetSet, isOn: boolean) => void
  setAnchorKfMode: (mode: EditorStoreState['anchorKfMode']) => void
  setCompCrop: (crop: Rect | null) => void
  setCompOverlay: (overlay: CompOverlay) => void
  /** Turns the golden spiral to its next orientation that suits the composition. */
  cycleCompOverlayVariant: () => void
  setPenTarget: (target: PropertyRowRef | null) => void
  setPenDrawing: (isDrawing: boolean) => void
  enterMaskEditMode: (layerId: string, path: string) => void
  exitMaskEditMode: () => void
}

type FlagKey = {
  [Key in keyof EditorStoreState]: EditorStoreState[Key] extends boolean ? Key : never
}[keyof EditorStoreState]

function flips(key: FlagKey) {
  return () => setState({ [key]: !getState()[key] })
}

function stores<Key extends keyof EditorStoreState>(key: Key) {
  return (value: EditorStoreState[Key]) => setState({ [key]: value } as Pick<EditorStoreState, Key>)
}

type SnapSetKey = 'snapTargets' | 'anchorSnapTargets' | 'penSnapTargets'

function activeSnapSet({ activeTool }: Pick<EditorStoreState, 'activeTool'>): SnapSetKey {
  if (activeTool === 'anchor') return 'anchorSnapTargets'
  return activeTool === 'pen' ? 'penSnapTargets' : 'snapTargets'
}

/** What the active tool snaps to. */
export function activeSnapTargets(state: Pick<EditorStoreState, SnapSetKey | 'activeTool'>): SnapTargetSet {
  return state[activeSnapSet(state)]
}

/** Width against height of the active composition: 1 wide, -1 high, 0 square. */
function orientationOfComp(): number {
  const comp = getActiveComp(getState().project)
  return comp ? Math.sign(comp.width - comp.height) : 0
}

function setCompOverlay(compOverlay: CompOverlay) {
  const variant = getState().compOverlayVariant
  const orientation = compOverlay === 'golden-spiral' ? orientationOfComp() : 0
  const shift = orientation > 0 && variant >= 4 ? -4 : orientation < 0 && variant < 4 ? 4 : 0
  setState({ compOverlay, compOverlayVariant: variant + shift })
}

function cycleCompOverlayVariant() {
  const variant = getState().compOverlayVariant
  const orientation = orientationOfComp()
  const [first, count] = orientation > 0 ? [0, 4] : orientation < 0 ? [4, 4] : [0, 8]
  const isSuited = variant >= first && variant < first + count
  setState({ compOverlayVariant: isSuited ? first + ((variant - first + 1) % count) : first })
}

function enterMaskEditMode(layerId: string, path: string) {
  setState((draft) => {
    draft.maskEditPrevTool ??= draft.activeTool
    draft.activeTool = 'pen'
    draft.penTarget = { layerId, path }
    draft.penDrawing = false
    const effectId = path.startsWith('effects.') ? path.split('.')[1] : undefined
    if (effectId) draft.selectedEffectIds = [effectId]
  })
}

export const viewOptionActions: ViewOptionActions = {
  toggleRulers: flips('showRulers'),
  toggleMotionPaths: flips('showMotionPaths'),
  toggleBoxControls: flips('showBoxControls'),
  toggleIdleCaching: flips('idleCaching'),
  toggleDirectCanvasSelection: flips('directCanvasSelection'),
  toggleSnapping: flips('snappingEnabled'),
  toggleGizmo: flips('gizmoEnabled'),
  togglePuppetShowMesh: flips('puppetShowMesh'),
  toggleGuidesLocked: flips('guidesLocked'),
  setShapeToolKind: stores('shapeToolKind'),
  setShapeToolPoints(kind, count) {
    if (!Number.isFinite(count)) return
    setState({ shapeToolPoints: { ...getState().shapeToolPoints, [kind]: Math.max(3, Math.round(count)) } })
  },
  setPaintTarget: stores('paintTarget'),
  setCurrentColor: (color) => setState({ currentColor: { ...color } }),
  setCurrentStroke: (color) => setState({ currentStroke: { ...color } }),
  setArmedNone: (target, isArmed) => setState({ armedNone: { ...getState().armedNone, [target]: isArmed } }),
  setPreviewResolution: stores('previewResolution'),
  setGizmoOnlyIn3DView: stores('gizmoOnlyIn3DView'),
  setGizmoSpace: stores('gizmoSpace'),
  setGizmoPlaneHandles: stores('gizmoPlaneHandles'),
  setGizmoComponent: (component) =>
    setState({ gizmoComponents: { location: false, rotation: false, scale: false, [component]: true } }),
  setSnapSource: (source, isOn) => setState({ snapSources: { ...getState().snapSources, [source]: isOn } }),
  setSnapTarget(target, isOn) {
    const key = activeSnapSet(getState())
    setState({ [key]: { ...getState()[key], [target]: isOn } })
  },
  setAnchorKfMode: stores('anchorKfMode'),
  setCompCrop: stores('compCrop'),
  setCompOverlay,
  cycleCompOverlayVariant,
  setPenTarget: stores('penTarget'),
  setPenDrawing: stores('penDrawing'),
  enterMaskEditMode,
  exitMaskEditMode() {
    if (getState().maskEditPrevTool) setState(leaveMaskEditing)
  },
}
