import { useMemo, type PointerEvent } from 'react'
import { activeCameraLayer } from '../../../document/layers/camera-settings.ts'
import { gizmoFrame3D, sharedGizmoFrame } from '../../../document/layers/gizmo-frame.ts'
import { gizmoHandles3D } from '../../../document/layers/gizmo-handles.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { useEditor } from '../../kit/use-editor.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import type { GizmoConstraint, GizmoDragFeedback, GizmoOperation } from '../gizmo/gizmo-types.ts'
import { TransformGizmo } from '../gizmo/transform-gizmo.tsx'
import type { OverlayProps } from '../overlay-types.ts'
import { useActiveComp } from '../use-active-comp.ts'
import type { GizmoPress } from './gizmo-box-drag.ts'
import { handleAreas } from './grabbed-part.ts'
import { useBoxes } from './selected-boxes.tsx'
import { hasBox } from './shown-boxes.ts'

const NONE: readonly string[] = []

interface BoxGizmoProps extends Pick<OverlayProps, 'scale' | 'compWidth' | 'compHeight'> {
  feedback: GizmoDragFeedback | null
  onPress: (event: PointerEvent, press: Omit<GizmoPress, 'start' | 'shiftKey'>) => void
}

function isGizmoShown({ gizmoEnabled, gizmoOnlyIn3DView, gizmoComponents }: EditorStoreState): boolean {
  return gizmoEnabled && !gizmoOnlyIn3DView && Object.values(gizmoComponents).some(Boolean)
}

/** The layers that a gizmo stands for: the selected ones in space that can be changed. */
function gizmoLayers(comp: Composition, selectedIds: readonly string[], t: number): Layer[] {
  const selected = new Set(selectedIds)
  const camera = activeCameraLayer(comp)
  return comp.layers.filter(
    (layer) =>
      selected.has(layer.id) &&
      isLayer3D(layer) &&
      layer !== camera &&
      !isLayerLockedInComp(layer, comp) &&
      hasBox(layer, comp, t),
  )
}

/** The layer that has a gizmo of its own, in place of its anchor point. */
export function useGizmoLayerId(): string | null {
  const comp = useActiveComp((active) => active)
  return useEditor((state) => {
    if (!isGizmoShown(state) || !state.showBoxControls || state.activeTool !== 'select') return null
    const layers = gizmoLayers(comp, state.selectedLayerIds, state.currentTime)
    return layers.length === 1 ? layers[0]!.id : null
  })
}

/** One gizmo for all selected layers in space. That of a single layer goes with its box. */
export function BoxGizmo(props: BoxGizmoProps) {
  const isShown = useEditor(isGizmoShown)
  return isShown ? <Gizmo {...props} /> : null
}

function Gizmo({ scale, compWidth, compHeight, feedback, onPress }: BoxGizmoProps) {
  const comp = useActiveComp((active) => active)
  const time = useEditor(({ currentTime }) => currentTime)
  const selectedIds = useEditor(({ selectedLayerIds }) => selectedLayerIds)
  const space = useEditor(({ gizmoSpace }) => gizmoSpace)
  const components = useEditor(({ gizmoComponents }) => gizmoComponents)
  const planeHandles = useEditor(({ gizmoPlaneHandles }) => gizmoPlaneHandles)
  const showsBoxes = useEditor(({ showBoxControls }) => showBoxControls)
  const shown = useMemo(() => {
    const layers = gizmoLayers(comp, selectedIds, time)
    const last = layers.at(-1)
    if (!last || (layers.length === 1 && !showsBoxes)) return null
    const frame =
      layers.length > 1
        ? sharedGizmoFrame(comp, layers, time, undefined, 'global')
        : gizmoFrame3D(comp, last, time, undefined, space)
    return frame && { layerId: last.id, handles: gizmoHandles3D(frame, scale) }
  }, [comp, time, selectedIds, space, scale, showsBoxes])
  const boxes = useBoxes(showsBoxes ? selectedIds : NONE)
  if (!shown) return null
  const pressFor = (operation: GizmoOperation) => (constraint: GizmoConstraint, event: PointerEvent) =>
    onPress(event, { layerId: shown.layerId, operation, constraint })
  return (
    <g pointerEvents="auto">
      <TransformGizmo
        handles={shown.handles}
        scale={scale}
        components={components}
        planeHandles={planeHandles}
        keptFree={handleAreas(
          boxes.filter(({ layer }) => !isLayerLockedInComp(layer, comp)),
          scale,
        )}
        feedback={feedback}
        guideExtent={(compWidth + compHeight) * 4}
        onMoveDown={pressFor('move')}
        onRotateDown={pressFor('rotate')}
        onScaleDown={pressFor('scale')}
      />
    </g>
  )
}
