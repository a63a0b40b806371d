import { memo } from 'react'
import { polylinesToSvgPath, rectPolyline } from '../../../document/geometry/overlay-paths.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { effectLabelColor } from '../../state/label-colors.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { useActiveComp } from '../use-active-comp.ts'
import { type AreaGrip, type ColorArea, colorAreas, createAreaDrag } from './average-color-area.ts'
import { EffectOverlay, type Grab, useEffectDrags } from './effect-overlay.tsx'

/** The areas whose colours the selected effects average. */
export const AverageColorAreaControls = memo(function AverageColorAreaControls(props: OverlayProps) {
  const hasSelection = useEditor(({ selectedEffectIds }) => selectedEffectIds.length > 0)
  return hasSelection ? <ColorAreas {...props} /> : null
})

function ColorAreas({ scale, suspended, compWidth, compHeight }: OverlayProps) {
  const comp = useActiveComp((active) => active)
  const project = useEditor((state) => state.project)
  const time = useEditor(({ currentTime }) => currentTime)
  const selectedIds = useEditor(({ selectedEffectIds }) => selectedEffectIds)
  const drags = useEffectDrags(scale)
  if (suspended && !drags.isDragging) return null
  return (
    <EffectOverlay label="Average color area controls" {...{ drags, compWidth, compHeight }}>
      {colorAreas(comp, project, selectedIds, time).map((area) => (
        <Area key={area.effect.id} area={area} scale={scale} grab={drags.grab} />
      ))}
    </EffectOverlay>
  )
}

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
