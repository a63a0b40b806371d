import { memo } from 'react'
import { effectLabelColor } from '../../state/label-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { HIT_RADIUS, type Grab, SelectedEffectItems } from './effect-overlay.tsx'
import { createEffectPointDrag, type EffectPoint, effectPoints } from './effect-points.ts'

/** A crosshair for every point of the selected effects. */
export const EffectPointControls = memo(function EffectPointControls(props: OverlayProps) {
  return (
    <SelectedEffectItems {...props} label="Effect point controls" list={effectPoints}>
      {(point, grab) => <Crosshair key={point.path} point={point} scale={props.scale} grab={grab} />}
    </SelectedEffectItems>
  )
})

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
