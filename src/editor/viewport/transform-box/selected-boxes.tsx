import { Fragment, useMemo, useSyncExternalStore } from 'react'
import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { fontRegistryVersion, subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { useHoveredLayer } from '../../services/viewport-input-state.ts'
import type { ToolId } from '../../state/editor-store-types.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { CornerBrackets } from '../corner-brackets.tsx'
import { useIsPointerDragging } from '../drawing/use-is-pointer-dragging.ts'
import { useActiveComp } from '../use-active-comp.ts'
import { BoxDrawing, ManyBoxes } from './box-drawing.tsx'
import { HiddenWordsMark } from './hidden-words-mark.tsx'
import { findBoxes } from './shown-boxes.ts'

/** Boxes of layers as they are at the playhead; they follow every change of the composition. */
export function useBoxes(layerIds: readonly string[]): LayerBox[] {
  const comp = useActiveComp((active) => active)
  const project = useEditor((state) => state.project)
  const time = useEditor(({ currentTime }) => currentTime)
  // Texts change their size when their fonts arrive.
  const fonts = useSyncExternalStore(subscribeFontRegistry, fontRegistryVersion)
  return useMemo(() => {
    const ids = new Set(layerIds)
    const layers = comp.layers.filter(({ id }) => ids.has(id))
    return findBoxes(comp, project, layers, time)
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [comp, project, time, layerIds, fonts])
}

/** More boxes than this are drawn together, and as outlines only while anything is dragged. */
const MOST_WHOLE_BOXES = 50

interface SelectedBoxesProps {
  scale: number
  isDragging: boolean
  tool: ToolId
  /** Only the gizmo is shown then. */
  isGizmoDragged: boolean
  /** The layer whose anchor point lies under its own gizmo. */
  gizmoLayerId: string | null
}

export function SelectedBoxes({ scale, isDragging, tool, isGizmoDragged, gizmoLayerId }: SelectedBoxesProps) {
  const comp = useActiveComp((active) => active)
  const boxes = useBoxes(useEditor(({ selectedLayerIds }) => selectedLayerIds))
  const { colors: labelColors } = useStore(LabelColorOverrides)
  const hasTool = tool === 'select' || tool === 'anchor'
  const isMany = boxes.length > MOST_WHOLE_BOXES
  const isDraggingElsewhere = useIsPointerDragging(isMany)
  if (isMany) {
    const isPlain = isDragging || isDraggingElsewhere || isGizmoDragged
    const colors = [...new Set(boxes.map(({ layer }) => layerLabelColor(layer, labelColors)))]
    return colors.map((color) => (
      <ManyBoxes
        key={color}
        boxes={boxes.filter(({ layer }) => layerLabelColor(layer, labelColors) === color)}
        color={color}
        scale={scale}
        hasHandles={({ layer }) => !isPlain && tool === 'select' && !isLayerLockedInComp(layer, comp)}
        anchorOf={({ layer }) => (!isPlain && hasTool && layer.id !== gizmoLayerId ? tool : null)}
      />
    ))
  }
  return boxes.map((box) => (
    <Fragment key={box.layer.id}>
      <BoxDrawing
        box={box}
        color={layerLabelColor(box.layer, labelColors)}
        scale={scale}
        hasHandles={tool === 'select' && !isGizmoDragged && !isLayerLockedInComp(box.layer, comp)}
        anchor={hasTool && !isGizmoDragged && box.layer.id !== gizmoLayerId ? tool : null}
      />
      {box.layer.type === 'text' && <HiddenWordsMark box={box} scale={scale} />}
    </Fragment>
  ))
}

const NONE: readonly string[] = []

/** Marks the layer under the pointer, wherever that is, unless it is selected. */
export function HoveredBox({ scale }: { scale: number }) {
  const hoveredId = useHoveredLayer()
  const isSelected = useEditor(({ selectedLayerIds }) => hoveredId !== null && selectedLayerIds.includes(hoveredId))
  const shownIds = useMemo(() => (hoveredId === null || isSelected ? NONE : [hoveredId]), [hoveredId, isSelected])
  const [box] = useBoxes(shownIds)
  const { colors: labelColors } = useStore(LabelColorOverrides)
  if (!box) return null
  return (
    <CornerBrackets
      corners={box.outline ?? box.corners}
      color={layerLabelColor(box.layer, labelColors)}
      scale={scale}
    />
  )
}
