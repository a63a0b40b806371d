import { memo } from 'react'
import { polylinesToSvgPath, rectPolyline } from '../../../document/layers/overlay-paths.ts'
import { effectLabelColor } from '../../state/label-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { type AreaGrip, type ColorArea, colorAreas, createAreaDrag } from './average-color-area.ts'
import { type Grab, SelectedEffectItems } from './effect-overlay.tsx'

/** The areas whose colours the selected effects average. */
export const AverageColorAreaControls = memo(function AverageColorAreaControls(props: OverlayProps) {
  return (
    <SelectedEffectItems {...props} label="Average color area controls" list={colorAreas}>
      {(area, grab) => <Area key={area.effect.id} area={area} scale={props.scale} grab={grab} />}
    </SelectedEffectItems>
  )
})

const GRIPS: readonly (readonly [grip: AreaGrip, tooltip: string, cursor: string])[] = [
  [[-1, -1], 'Area size', 'nwse-resize'],
  [[0, -1], 'Area height', 'ns-resize'],
  [[1, -1], 'Area size', 'nesw-resize'],
  [[1, 0], 'Area width', 'ew-resize'],
  [[1, 1], 'Area size', 'nwse-resize'],
  [[0, 1], 'Area height', 'ns-resize'],
  [[-1, 1], 'Area size', 'nesw-resize'],
  [[-1, 0], 'Area width', 'ew-resize'],
]

function Area({ area, scale, grab }: { area: ColorArea; scale: number; grab: Grab }) {
  const { effect, center, size, isDriven, mapper } = area
  const color = effectLabelColor(effect.id, effect)
  const outline = polylinesToSvgPath(mapper.polyline(rectPolyline(center, size)))
  const dashes = `${6 / scale} ${4 / scale}`
  return (
    <>
      <path d={outline} fill="none" stroke="#000" strokeOpacity={0.6} strokeWidth={3 / scale} />
      <path d={outline} fill="none" stroke={color} strokeWidth={1.25 / scale} strokeDasharray={dashes} />
      {!isDriven &&
        GRIPS.map(([grip, tooltip, cursor]) => {
          const at = mapper.toComp({ x: center.x + (grip[0] * size.x) / 2, y: center.y + (grip[1] * size.y) / 2 })
          if (!at) return null
          const square = (side: number) => ({
            x: at.x - side / scale / 2,
            y: at.y - side / scale / 2,
            width: side / scale,
            height: side / scale,
          })
          return (
            <g key={grip.join()} data-area-grip={grip.join()}>
              <rect {...square(9)} fill={color} stroke="#000" strokeOpacity={0.7} strokeWidth={1.5 / scale} />
              <rect
                {...square(18)}
                fill="none"
                pointerEvents="all"
                data-app-tooltip={tooltip}
                style={{ cursor }}
                onPointerDown={(event) => grab(event, () => createAreaDrag(area, grip))}
              />
            </g>
          )
        })}
    </>
  )
}
