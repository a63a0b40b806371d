import { memo, useEffect, useRef, useState, type PointerEvent } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import type { ToolId } from '../../state/editor-store-types.ts'
import { OverlayDrawing } from '../overlay-drawing.tsx'
import { compPointOf, consumePress } from '../overlay-geometry.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { PressArea } from '../press-area.tsx'
import { SnapIndicators } from '../snapping/snap-indicators.tsx'
import { currentScene } from '../drawing/box-drag.ts'
import { BoxGizmo, useGizmoLayerId } from './box-gizmo.tsx'
import { ClickCounter } from '../drawing/click-counter.ts'
import { createGizmoBoxDrag, type GizmoPress } from './gizmo-box-drag.ts'
import { HoverFollowing } from './hover-following.ts'
import { pressWithAnchorTool, pressWithSelectTool } from './press.ts'
import { HoveredBox, SelectedBoxes } from './selected-boxes.tsx'
import { useBoxDrags } from '../drawing/use-box-drags.ts'

const HIDDEN_FOR: readonly ToolId[] = ['pen', 'shape', 'puppet']

/** Outlines and handles of the selected layers, and everything that is done to layers in the picture itself. */
export const TransformBox = memo(function TransformBox(props: OverlayProps) {
  const isHidden = useEditor(({ activeTool }) => HIDDEN_FOR.includes(activeTool))
  return isHidden ? null : <LayerBoxes {...props} />
})

function LayerBoxes({ scale, suspended, compWidth, compHeight }: OverlayProps) {
  const tool = useEditor(({ activeTool }) => activeTool)
  const showsBoxes = useEditor(({ showBoxControls }) => showBoxControls)
  const isInteractive = !suspended && (tool === 'select' || tool === 'anchor')
  const drags = useBoxDrags()
  const { look, isDragging } = drags
  const [clicks] = useState(() => new ClickCounter())
  const surfaceRef = useRef<SVGSVGElement>(null)
  const [hover] = useState(() => new HoverFollowing())
  useEffect(() => (isInteractive ? hover.leave : undefined), [isInteractive, hover])
  const gizmoLayerId = useGizmoLayerId()

  function press(event: PointerEvent<SVGSVGElement>) {
    const scene = currentScene(scale)
    if (event.button !== 0 || !scene) return
    const { shiftKey, altKey, currentTarget } = event
    const point = compPointOf(currentTarget, scale, event)
    const isDoubleClick = clicks.isDoubleClick(event.nativeEvent)
    const answer = (tool === 'anchor' ? pressWithAnchorTool : pressWithSelectTool)(scene, {
      point,
      shiftKey,
      altKey,
      isDoubleClick,
    })
    if (answer) consumePress(event.nativeEvent)
    if (answer && answer !== 'taken') drags.begin(answer, event, currentTarget, scale)
  }

  function pressGizmo(event: PointerEvent, gizmoPress: Omit<GizmoPress, 'start' | 'shiftKey'>) {
    const surface = surfaceRef.current
    const scene = currentScene(scale)
    if (event.button !== 0 || !scene || !surface || !isInteractive) return
    const start = compPointOf(surface, scale, event)
    const drag = createGizmoBoxDrag(scene, { ...gizmoPress, start, shiftKey: event.shiftKey })
    if (!drag) return
    event.stopPropagation()
    consumePress(event.nativeEvent)
    drags.begin(drag, event, surface, scale)
  }

  return (
    <OverlayDrawing
      ref={surfaceRef}
      compWidth={compWidth}
      compHeight={compHeight}
      role="group"
      aria-label="Layer box controls"
      style={{ cursor: look.cursor ?? (tool === 'anchor' ? 'move' : undefined) }}
      onPointerDown={isInteractive ? press : undefined}
      {...drags.handlers}
      onPointerMove={(event) => {
        const { clientX, clientY, currentTarget: surface } = event
        if (!drags.move(event) && isInteractive) hover.follow({ surface, scale, clientX, clientY })
      }}
      onPointerLeave={hover.leave}
    >
      {isInteractive && <PressArea {...{ scale, compWidth, compHeight }} />}
      {showsBoxes && (
        <SelectedBoxes {...{ scale, tool, gizmoLayerId, isDragging }} isGizmoDragged={Boolean(look.gizmo)} />
      )}
      {showsBoxes && !isDragging && <HoveredBox scale={scale} />}
      {tool === 'select' && isInteractive && (
        <BoxGizmo {...{ scale, compWidth, compHeight }} feedback={look.gizmo ?? null} onPress={pressGizmo} />
      )}
      {look.snap && (
        <SnapIndicators lines={look.snap.lines} point={look.snap.point} {...{ scale, compWidth, compHeight }} />
      )}
      {look.marquee && (
        <rect
          x={look.marquee.x}
          y={look.marquee.y}
          width={look.marquee.w}
          height={look.marquee.h}
          fill="var(--primary)"
          fillOpacity={0.12}
          stroke="var(--primary)"
          strokeWidth={1 / scale}
          pointerEvents="none"
        />
      )}
    </OverlayDrawing>
  )
}
