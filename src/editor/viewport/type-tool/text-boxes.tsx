import type { PointerEvent } from 'react'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { HiddenWordsMark } from '../transform-box/hidden-words-mark.tsx'
import { useBoxes } from '../transform-box/selected-boxes.tsx'
import { BOX_HANDLES, type BoxHandle, handlePoint } from '../transform-box/shown-boxes.ts'
import { useActiveComp } from '../use-active-comp.ts'

const COLOR = '#ef4444'

function cursorOf({ x, y }: BoxHandle): string {
  if (x === 0) return 'ns-resize'
  if (y === 0) return 'ew-resize'
  return x === y ? 'nwse-resize' : 'nesw-resize'
}

interface TextBoxesProps {
  scale: number
  onPress: (event: PointerEvent<SVGCircleElement>, layer: Layer, handle: BoxHandle) => void
}

/** The boxes of the selected texts; those of box text can be resized. */
export function TextBoxes({ scale, onPress }: TextBoxesProps) {
  const comp = useActiveComp((active) => active)
  const boxes = useBoxes(useEditor(({ selectedLayerIds }) => selectedLayerIds))
  const texts = boxes.filter(
    ({ layer, outline }) =>
      layer.type === 'text' && layer.visible && !isLayerLockedInComp(layer, comp) && outline?.length !== 0,
  )
  return texts.map((box) => {
    const { layer, outline, corners } = box
    const { props } = layer
    const handles = props.type === 'text' && props.text.boxSize ? BOX_HANDLES : []
    return (
      <g key={layer.id}>
        <polygon
          points={(outline ?? corners).map(({ x, y }) => `${x},${y}`).join(' ')}
          fill="none"
          stroke={COLOR}
          strokeWidth={1.5 / scale}
          pointerEvents="none"
        />
        {handles.map((handle) => {
          const at = handlePoint(box, handle)
          return (
            at && (
              <circle
                key={`${handle.x},${handle.y}`}
                cx={at.x}
                cy={at.y}
                r={4.5 / scale}
                fill={COLOR}
                pointerEvents="all"
                style={{ cursor: cursorOf(handle) }}
                onPointerDown={(event) => onPress(event, layer, handle)}
              />
            )
          )
        })}
        <HiddenWordsMark box={box} scale={scale} />
      </g>
    )
  })
}
