import { memo } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import { effectLabelColor } from '../../state/label-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { useActiveComp } from '../use-active-comp.ts'
import { EffectOverlay, HIT_RADIUS, type Grab, useEffectDrags } from './effect-overlay.tsx'
import { createEffectPointDrag, type EffectPoint, effectPoints } from './effect-points.ts'

/** A crosshair for every point of the selected effects. */
export const EffectPointControls = memo(function EffectPointControls(props: OverlayProps) {
  const hasSelection = useEditor(({ selectedEffectIds }) => selectedEffectIds.length > 0)
  return hasSelection ? <EffectPoints {...props} /> : null
})

function EffectPoints({ scale, suspended, compWidth, compHeight }: OverlayProps) {
  const comp = useActiveComp((active) => active)
  const project = useEditor((state) => state.project)
  const time = useEditor(({ currentTime }) => currentTime)
  const selectedIds = useEditor(({ selectedEffectIds }) => selectedEffectIds)
  const drags = useEffectDrags(scale)
  if (suspended && !drags.isDragging) return null
  return (
    <EffectOverlay label="Effect point controls" {...{ drags, compWidth, compHeight }}>
      {effectPoints(comp, project, selectedIds, time).map((point) => (
        <Crosshair key={point.path} point={point} scale={scale} grab={drags.grab} />
      ))}
    </EffectOverlay>
  )
}

// Screen pixels.
const ARM = 9
const RING = 5

function Crosshair({ point, scale, grab }: { point: EffectPoint; scale: number; grab: Grab }) {
  const { at, effect, name, isDriven } = point
  const arm = ARM / scale
  const cross = `M${at.x - arm} ${at.y}H${at.x + arm}M${at.x} ${at.y - arm}V${at.y + arm}`
  const strokes = [
    { stroke: '#000', strokeOpacity: 0.7, strokeWidth: 3 / scale },
    { stroke: effectLabelColor(effect.id, effect), strokeWidth: 1.5 / scale },
  ]
  return (
    <g fill="none" data-effect-point={point.path} data-driven={isDriven}>
      {strokes.map((stroke, index) => (
        <g key={index} {...stroke}>
          <path d={cross} />
          <circle
            cx={at.x}
            cy={at.y}
            r={RING / scale}
            strokeDasharray={isDriven ? `${2 / scale} ${2 / scale}` : undefined}
          />
        </g>
      ))}
      <circle
        cx={at.x}
        cy={at.y}
        r={HIT_RADIUS / scale}
        pointerEvents="all"
        data-app-tooltip={isDriven ? `${name} (driven by modifier)` : name}
        style={{ cursor: isDriven ? 'default' : 'move' }}
        onPointerDown={
          isDriven ? undefined : (event) => grab(event, (start) => createEffectPointDrag(point, start), at)
        }
      />
    </g>
  )
}
