import type { LayerSlotBase } from '../../document/effects/layer-slots.ts'
import type { Project, WorkArea } from '../../document/records/document-types.ts'
import type { Modifier } from '../../document/records/property-types.ts'
import type { Color, Rect } from '../../document/records/value-types.ts'
import type { TextSelection } from '../../document/text/text-selection.ts'

export type ToolId = 'select' | 'hand' | 'anchor' | 'shape' | 'pen' | 'text' | 'puppet'
export type PaintSlot = 'fill' | 'stroke' | 'color' | 'textFill' | 'textStroke'
export type CompOverlay =
  | 'none'
  | 'grid'
  | 'action-safe'
  | 'title-safe'
  | 'thirds'
  | 'golden-ratio'
  | 'golden-spiral'
  | 'diagonal'
  | 'crosshair'

export interface KeyframeRef {
  layerId: string
  path: string
  kfId: string
}

export interface PropertyRowRef {
  layerId: string
  path: string
}

/** Whose markers are meant. A layer is one of the active composition. */
export type MarkerTarget = { kind: 'comp'; compId: string } | { kind: 'layer'; layerId: string }

export interface ModifierRef extends PropertyRowRef {
  modifierId: string
}

/** A line across the viewport, in pixels of the composition. */
export interface Guide {
  id: string
  axis: 'x' | 'y'
  pos: number
}

export interface SnapSourceSet {
  boundingBoxes: boolean
  paths: boolean
  anchorPoints: boolean
}

export interface SnapTargetSet {
  compCenter: boolean
  compBounds: boolean
  guides: boolean
  layerBounds: boolean
  paths: boolean
}

/** Where the open paint editor writes: a layer's paint, an effect's colour or a brush. */
export type ColorEditorTarget =
  | { layerId: string; prop: PaintSlot; solidOnly?: boolean; autoDismiss?: boolean }
  | { layerId: string; effectPath: string; label: string; stopIndex?: number; paintFx?: string }
  | { brush: string; autoDismiss?: boolean }

export interface PropPickTarget extends ModifierRef {
  kind?: 'formula'
  /** What was selected in the formula when the pick began. */
  insertAt?: { start: number; end: number }
  /** Read only this component of a point. */
  component?: 'x' | 'y' | 'z'
}

/** What panels share. Nothing here is saved but the project. */
export interface EditorStoreState {
  project: Project
  /** Grows with every change of the document. */
  docVersion: number
  currentTime: number
  isPlaying: boolean
  selectedLayerIds: string[]
  selectedKeyframes: KeyframeRef[]
  selectedPropertyRows: PropertyRowRef[]
  expandedLayerIds: string[]
  /** The composition tabs; never empty. */
  openCompIds: string[]
  compTimes: Record<string, number>
  activeTool: ToolId
  shapeToolKind: 'rectangle' | 'ellipse' | 'polygon' | 'star'
  shapeToolPoints: { polygon: number; star: number }
  textEditLayerId: string | null
  textEditSelection: TextSelection | null
  colorEditor: ColorEditorTarget | null
  paintTarget: 'fill' | 'stroke'
  currentColor: Color
  currentStroke: Color
  armedNone: { fill: boolean; stroke: boolean }
  showRulers: boolean
  showMotionPaths: boolean
  showBoxControls: boolean
  idleCaching: boolean
  previewResolution: number
  directCanvasSelection: boolean
  snappingEnabled: boolean
  gizmoEnabled: boolean
  gizmoOnlyIn3DView: boolean
  gizmoSpace: 'global' | 'local' | 'view'
  gizmoComponents: { location: boolean; rotation: boolean; scale: boolean }
  gizmoPlaneHandles: boolean
  puppetShowMesh: boolean
  snapSources: SnapSourceSet
  snapTargets: SnapTargetSet
  anchorSnapTargets: SnapTargetSet
  penSnapTargets: SnapTargetSet
  anchorKfMode: 'insert' | 'modify'
  guidesLocked: boolean
  compOverlay: CompOverlay
  /** Orientation of the golden spiral: 0 to 3 landscape, 4 to 7 portrait. */
  compOverlayVariant: number
  compCrop: Rect | null
  guides: Record<string, Guide[]>
  penTarget: PropertyRowRef | null
  penDrawing: boolean
  maskEditPrevTool: ToolId | null
  parentPickLayerId: string | null
  parentPickKind: 'parent' | 'focus' | 'matte'
  focusDepthPickLayerId: string | null
  connectorPick: { layerId: string; slot: number; effectId?: string; slotBase?: LayerSlotBase } | null
  renameRequestLayerId: string | null
  renameRequestEffectId: string | null
  batchRename: { kind: 'layer' | 'effect'; ids: string[]; draft: string } | null
  lockBlinkRequest: { layerId: string; nonce: number } | null
  workAreas: Record<string, WorkArea | null>
  trackingWindowLayerId: string | null
  rigidBodyWindowCompId: string | null
  rigidBodySelection: string[]
  modifierClipboard: Modifier | null
  audioPickTarget: ModifierRef | null
  propPickTarget: PropPickTarget | null
  selectedEffectIds: string[]
  precomposeDialogLayerIds: string[] | null
  /** The property paths that an expanded layer is filtered to. */
  revealFilters: Record<string, string[]>
  /** Scales whose axes are edited apart: a layer id, or a layer id, ":" and a path. */
  scaleUnlinkedIds: string[]
}

/**
 * The editor's one store. Actions are members of the state. An updater changes a working copy in place;
 * the store then replaces what changed, and all above it, and leaves every other record as it is.
 */
export interface EditorStoreContract<State extends EditorStoreState = EditorStoreState> {
  readonly getState: () => State
  readonly setState: (change: Partial<State> | ((draft: State) => void)) => void
  readonly subscribe: (listener: (state: State, previous: State) => void) => () => void
  readonly getInitialState: () => State
}
