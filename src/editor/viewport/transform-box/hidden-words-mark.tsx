import { useMemo } from 'react'
import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { TextCarets } from '../drawing/text-carets.ts'
import { boxAxes, handlePoint } from './shown-boxes.ts'

const COLOR = '#ef4444'
// Screen pixels.
const RADIUS = 7
const DISTANCE = 16

/** A plus below the box of a text that has more words than the box has room for: these aren't in the picture. */
export function HiddenWordsMark({ box, scale }: { box: LayerBox; scale: number }) {
  const { layer } = box
  const { props, effects } = layer
  // Nobody reads marks while the picture plays.
  const time = useEditor(({ isPlaying, currentTime }) => (isPlaying ? null : currentTime))
  const isCut = useMemo(() => {
    if (time === null || props.type !== 'text' || !props.text.boxSize) return false
    const comp = getActiveComp(editorStore.getState().project)
    return Boolean(comp && TextCarets.of(comp, layer, time)?.hasHiddenWords)
    // Where the layer lies doesn't matter, so that the mark costs nothing while it is moved.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [props, effects, time])
  const edge = isCut ? handlePoint(box, { x: 0, y: 1 }) : null
  if (!edge) return null
  const { y: down } = boxAxes(box)
  const [x, y] = [edge.x + (down.x * DISTANCE) / scale, edge.y + (down.y * DISTANCE) / scale]
  const arm = (0.6 * RADIUS) / scale
  return (
    <g role="img" aria-label="Words without room in their box" pointerEvents="none">
      <circle cx={x} cy={y} r={RADIUS / scale} fill={COLOR} />
      <path
        d={`M${x - arm} ${y}h${2 * arm}M${x} ${y - arm}v${2 * arm}`}
        stroke="#fff"
        strokeWidth={2 / scale}
        fill="none"
      />
    </g>
  )
}
