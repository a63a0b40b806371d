import type { PointerEvent } from 'react'
import { type GizmoFrame, sharedGizmoFrame } from '../../../document/layers/gizmo-frame.ts'
import { gizmoHandles3D } from '../../../document/layers/gizmo-handles.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D } from '../../../document/records/three-d-switch.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { useInteractionLocked } from '../../services/interaction-lock.ts'
import { useHoveredLayer } from '../../services/viewport-input-state.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { CornerBrackets } from '../corner-brackets.tsx'
import { PointMarquee } from '../drawing/point-marquee.tsx'
import { GizmoDragGuides, linesPath } from '../gizmo/gizmo-drag-guides.tsx'
import type { GizmoConstraint, GizmoOperation } from '../gizmo/gizmo-types.ts'
import { TransformGizmo } from '../gizmo/transform-gizmo.tsx'
import { OverlayDrawing } from '../overlay-drawing.tsx'
import { anchorPath } from '../transform-box/box-drawing.tsx'
import { handleAreas } from '../transform-box/grabbed-part.ts'
import { handlePoint, shownHandles } from '../transform-box/shown-boxes.ts'
import type { View3DInput } from './input/view-3d-input.ts'
import { boxesOnCanvas, cameraFor, layerOverlayOutline, type ViewedScene } from './layer-outlines.ts'
import { isShownIn3DView, transformableLayers3D } from './shown-layers.ts'

// Screen pixels.
const ANCHOR_MARKER_SIZE = 7.2
const HANDLE_SIZE = 7
const GUIDE_EXTENT = 100_000

const COMPONENT_OF = { move: 'location', rotate: 'rotation', scale: 'scale' } as const

interface View3DOverlayProps {
  input: View3DInput
  viewed: ViewedScene
  /** Of the camera that the view looks through. */
  viewedCameraId: string | undefined
}

/** What is drawn over the scene for the hovered and the selected layers. */
export function View3DOverlay({ input, viewed, viewedCameraId }: View3DOverlayProps) {
  const { hud, display, isWalking, marquee, transform } = useStore(input.view.state)
  const selectedIds = useEditor(({ selectedLayerIds }) => selectedLayerIds)
  const showsBoxes = useEditor(({ showBoxControls }) => showBoxControls)
  const isLocked = useInteractionLocked()
  const canEdit = useEditor(({ activeTool }) => activeTool === 'select') && showsBoxes && !isLocked
  const wantsGizmo = useEditor(
    ({ gizmoEnabled, gizmoComponents }) => gizmoEnabled && Object.values(gizmoComponents).some(Boolean),
  )
  const chosenSpace = useEditor(({ gizmoSpace }) => gizmoSpace)
  const colors = useStore(LabelColorOverrides, (state) => state.colors)
  const { comp, time } = viewed
  const shownLayer = (id: string | null) => {
    const layer = id === viewedCameraId ? null : findLayer(comp, id)
    return layer && isShownIn3DView(comp, layer, time, display) ? layer : null
  }
  const hovered = shownLayer(useHoveredLayer())
  const brackets = hovered && showsBoxes && !selectedIds.includes(hovered.id) && layerOverlayOutline(viewed, hovered)
  const selected = selectedIds.flatMap((id) => shownLayer(id) ?? [])
  const free = transformableLayers3D(
    comp,
    selected.map(({ id }) => id),
    display,
  )
  const space = free.length > 1 ? 'global' : chosenSpace
  const hasGizmo = transform ? transform.status === null : canEdit && wantsGizmo && !isWalking
  const frame = hasGizmo ? sharedGizmoFrame(comp, free, time, (layer) => cameraFor(viewed, layer), space) : null

  const pressFor = (operation: GizmoOperation) => (constraint: GizmoConstraint, event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const { shiftKey: planeLock, pointerId } = event
    input.startTransform({
      operation,
      constraint,
      planeLock,
      space,
      layers: free,
      start: input.view.pointOf(event),
      pointerId,
    })
  }

  return (
    <OverlayDrawing compWidth={hud.size.width} compHeight={hud.size.height}>
      {brackets && brackets.isQuad && (
        <CornerBrackets corners={brackets.outline} color={layerLabelColor(hovered, colors)} scale={1} />
      )}
      {showsBoxes &&
        selected.map((layer) => (
          <SelectedBox
            key={layer.id}
            {...{ viewed, layer }}
            color={layerLabelColor(layer, colors)}
            hasHandles={canEdit && free.includes(layer)}
            hasAnchor={!transform && !(frame && free.length === 1 && free[0] === layer)}
          />
        ))}
      {frame && (
        <LayerGizmo
          {...{ input, frame, pressFor }}
          layer={free.at(-1)!}
          keptFree={canEdit ? handleAreas(boxesOnCanvas(viewed, free), 1) : ''}
        />
      )}
      {transform?.status && <GizmoDragGuides feedback={transform.feedback} scale={1} guideExtent={GUIDE_EXTENT} />}
      {marquee && <PointMarquee marquee={marquee} scale={1} />}
    </OverlayDrawing>
  )
}

interface SelectedBoxProps {
  viewed: ViewedScene
  layer: Layer
  color: string
  hasHandles: boolean
  hasAnchor: boolean
}

function SelectedBox({ viewed, layer, color, hasHandles, hasAnchor }: SelectedBoxProps) {
  const box = layerOverlayOutline(viewed, layer)
  if (!box || box.outline.length < 3) return null
  const squares = boxesOnCanvas(viewed, [layer])
    .flatMap((shown) => shownHandles(shown, 1).flatMap((handle) => handlePoint(shown, handle) ?? []))
    .map(({ x, y }) => `M${x - HANDLE_SIZE / 2} ${y - HANDLE_SIZE / 2}h${HANDLE_SIZE}v${HANDLE_SIZE}h${-HANDLE_SIZE}Z`)
  return (
    <g data-layer-box={layer.id} stroke={color} strokeWidth={1.5} fill="none">
      <path d={linesPath([box.outline], true)} strokeLinejoin="round" />
      {hasHandles && <path data-box-handles d={squares.join('')} fill={color} stroke="none" />}
      {hasAnchor && box.anchor && <path data-layer-anchor d={anchorPath(box.anchor, ANCHOR_MARKER_SIZE)} />}
    </g>
  )
}

/** A 2D layer can't leave its plane. */
function handlesFor(layer: Layer, frame: GizmoFrame): ReturnType<typeof gizmoHandles3D> {
  const handles = gizmoHandles3D(frame, 1)

  if (isLayer3D(layer)) return handles
  const { move, rings, planes, scale } = handles
  const noRing = { runs: [], frontRuns: [] }
  return {
    ...handles,
    move: [move[0], move[1], { ...move[2], degenerate: true }],
    rings: [{ ...rings[0], ...noRing }, { ...rings[1], ...noRing }, rings[2]],
    planes: planes.filter(({ axis }) => axis === 2),
    scale: scale.filter(({ axis }) => axis !== 2),
  }
}

interface LayerGizmoProps {
  input: View3DInput
  layer: Layer
  frame: GizmoFrame
  keptFree: string
  pressFor: (operation: GizmoOperation) => (constraint: GizmoConstraint, event: PointerEvent) => void
}

function LayerGizmo({ input, layer, frame, keptFree, pressFor }: LayerGizmoProps) {
  const feedback = useStore(input.view.state, ({ transform }) => transform?.feedback)
  const chosen = useEditor(({ gizmoComponents }) => gizmoComponents)
  const planeHandles = useEditor(({ gizmoPlaneHandles }) => gizmoPlaneHandles)
  const components = { ...chosen, scale: chosen.scale && !isCameraLayer(layer) }
  return (
    <g pointerEvents="auto">
      <TransformGizmo
        handles={handlesFor(layer, frame)}
        scale={1}
        components={feedback ? { ...components, [COMPONENT_OF[feedback.operation]]: true } : components}
        planeHandles={planeHandles}
        keptFree={keptFree}
        feedback={feedback ?? null}
        guideExtent={GUIDE_EXTENT}
        onMoveDown={pressFor('move')}
        onRotateDown={pressFor('rotate')}
        onScaleDown={pressFor('scale')}
      />
    </g>
  )
}
