import { enableArrayMethods, Immer } from 'immer'
import { createStore } from '../../base/observable-store.ts'
import { createProject } from '../../document/layers/layer-factory.ts'
import type { EditorStoreState } from './editor-store-types.ts'

// Searching a list of a working copy then copies only the record that is found. The callbacks of find, filter
// and sort get records that must not be changed; change what the call returns.
enableArrayMethods()

// While developing, whoever changes a record outside of an updater gets an error.
const { produce } = new Immer({ autoFreeze: import.meta.env?.DEV === true })
const applyTo = produce as <State extends object>(state: State, change: (draft: State) => void) => State

function createInitialState(): EditorStoreState {
  const project = createProject()
  const detailTargets = {
    compCenter: false,
    compBounds: false,
    guides: true,
    layerBounds: true,
    paths: true,
  }
  return {
    project,
    docVersion: 0,
    currentTime: 0,
    isPlaying: false,
    selectedLayerIds: [],
    selectedKeyframes: [],
    selectedPropertyRows: [],
    expandedLayerIds: [],
    openCompIds: [project.activeCompId],
    compTimes: {},
    activeTool: 'select',
    shapeToolKind: 'rectangle',
    shapeToolPoints: { polygon: 5, star: 5 },
    textEditLayerId: null,
    textEditSelection: null,
    colorEditor: null,
    paintTarget: 'fill',
    currentColor: { r: 0.55, g: 0.36, b: 1, a: 1 },
    currentStroke: { r: 1, g: 1, b: 1, a: 1 },
    armedNone: { fill: false, stroke: false },
    showRulers: false,
    showMotionPaths: true,
    showBoxControls: true,
    idleCaching: true,
    previewResolution: 1,
    directCanvasSelection: true,
    snappingEnabled: false,
    gizmoEnabled: false,
    gizmoOnlyIn3DView: false,
    gizmoSpace: 'local',
    gizmoComponents: { location: true, rotation: false, scale: false },
    gizmoPlaneHandles: false,
    puppetShowMesh: false,
    snapSources: { boundingBoxes: true, paths: false, anchorPoints: true },
    snapTargets: { compCenter: true, compBounds: true, guides: true, layerBounds: false, paths: false },
    anchorSnapTargets: { ...detailTargets },
    penSnapTargets: { ...detailTargets },
    anchorKfMode: 'insert',
    guidesLocked: false,
    compOverlay: 'none',
    compOverlayVariant: 0,
    compCrop: null,
    guides: {},
    penTarget: null,
    penDrawing: false,
    maskEditPrevTool: null,
    parentPickLayerId: null,
    parentPickKind: 'parent',
    focusDepthPickLayerId: null,
    connectorPick: null,
    renameRequestLayerId: null,
    renameRequestEffectId: null,
    batchRename: null,
    lockBlinkRequest: null,
    workAreas: {},
    trackingWindowLayerId: null,
    rigidBodyWindowCompId: null,
    rigidBodySelection: [],
    modifierClipboard: null,
    audioPickTarget: null,
    propPickTarget: null,
    selectedEffectIds: [],
    precomposeDialogLayerIds: null,
    revealFilters: {},
    scaleUnlinkedIds: [],
  }
}

/** The state that all actions work on. Panels use the store with its actions, in editor-store.ts. */
const store = createStore<EditorStoreState>(createInitialState())
let isUpdating = false

export const getState = store.get
export const subscribe = store.subscribe

/** What the state would become. Records that `change` leaves alone stay the same objects; so does the whole state. */
export function applyUpdater<State extends object>(state: State, change: (draft: State) => void): State {
  if (isUpdating) throw new Error('An updater changes its working copy only and calls no actions')
  isUpdating = true
  try {
    return applyTo(state, (draft) => {
      change(draft)
    })
  } finally {
    isUpdating = false
  }
}

/** For state that is no part of the document; the document changes through `changeDocument`. */
export function setState(change: Partial<EditorStoreState> | ((draft: EditorStoreState) => void)): void {
  const state = getState()
  const next = typeof change === 'function' ? applyUpdater(state, change) : change
  if (next !== state) store.set(next)
}
