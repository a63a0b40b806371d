import { memo, useState, type PointerEvent } from 'react'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { useEditor } from '../../kit/use-editor.ts'
import type { Guide } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { ViewOverlayProps } from '../overlay-types.ts'
import { RULER_BAND } from '../view-scale.ts'
import { guidePosition, Guides, isInView } from './guides.tsx'
import { Ruler } from './ruler.tsx'
import styles from './rulers.module.css'
import { useViewGeometry } from './use-view-geometry.ts'

const NO_GUIDES: readonly Guide[] = []
const ORIGIN: Vec2 = { x: 0, y: 0 }

/** Two rulers, whose zero can be moved, and the lines that are pulled out of them. */
export const RulersAndGuides = memo(function RulersAndGuides(props: ViewOverlayProps) {
  const hasRulers = useEditor(({ showRulers }) => showRulers)
  const guides = useEditor((state) => state.guides[props.compId] ?? NO_GUIDES)
  const [origin, setOrigin] = useState(ORIGIN)
  if (!hasRulers && guides.length === 0) return null
  return <ViewAids {...props} {...{ hasRulers, guides, origin, setOrigin }} />
})

interface ViewAidsProps extends ViewOverlayProps {
  hasRulers: boolean
  guides: readonly Guide[]
  origin: Vec2
  setOrigin: (origin: Vec2) => void
}

/** A guide on its way out of a ruler, in pixels of the visible area. */
interface NewGuide {
  axis: Guide['axis']
  at: number
}

function ViewAids(props: ViewAidsProps) {
  const { containerRef, compId, compWidth, compHeight, scale, suspended, hasRulers, guides, origin, setOrigin } = props
  const geometry = useViewGeometry(containerRef, `${compId} ${compWidth} ${compHeight} ${scale} ${hasRulers}`)
  const [pulled, setPulled] = useState<NewGuide | null>(null)
  const band = hasRulers ? RULER_BAND : 0

  function press(event: PointerEvent, axis: Guide['axis']) {
    if (event.button !== 0) return
    event.currentTarget.setPointerCapture(event.pointerId)
    pull(event, axis)
  }

  function pull(event: PointerEvent, axis: Guide['axis']) {
    const area = containerRef.current!.getBoundingClientRect()
    setPulled({ axis, at: axis === 'x' ? event.clientX - area.left : event.clientY - area.top })
  }

  function release(event: PointerEvent) {
    const container = containerRef.current
    const at = guidePosition(container, scale, event)
    if (pulled && at && isInView(container!, event, pulled.axis, RULER_BAND)) {
      const id = editorStore.getState().addGuide(compId, pulled.axis, at[pulled.axis])
      // Delete then takes back the guide, not the selected layers.
      requestAnimationFrame(() =>
        document.querySelector<HTMLElement>(`[data-guide="${id}"]`)?.focus({ preventScroll: true }),
      )
    }
    setPulled(null)
  }

  function moveOrigin(event: PointerEvent) {
    const at = guidePosition(containerRef.current, scale, event)
    if (at) setOrigin(at)
  }

  return (
    <div className={styles.area}>
      {geometry && <Guides {...{ compId, guides, containerRef, geometry, scale, band, suspended }} />}
      {pulled && (
        <div
          className={styles.guide}
          data-axis={pulled.axis}
          style={pulled.axis === 'x' ? { left: pulled.at, top: 0 } : { top: pulled.at, left: 0 }}
        />
      )}
      {geometry && hasRulers && (
        <div
          onPointerMove={(event) => pulled && pull(event, pulled.axis)}
          onPointerUp={release}
          onPointerCancel={() => setPulled(null)}
        >
          <Ruler
            axis="x"
            length={geometry.width - RULER_BAND}
            offset={geometry.compLeft - RULER_BAND}
            origin={origin.x}
            compSize={compWidth}
            scale={scale}
            onPointerDown={(event) => press(event, 'y')}
          />
          <Ruler
            axis="y"
            length={geometry.height - RULER_BAND}
            offset={geometry.compTop - RULER_BAND}
            origin={origin.y}
            compSize={compHeight}
            scale={scale}
            onPointerDown={(event) => press(event, 'x')}
          />
        </div>
      )}
      {hasRulers && (
        <div
          role="button"
          className={styles.corner}
          aria-label="Ruler origin, drag to move, double-click to reset"
          title="Drag to move the ruler origin · double-click to reset"
          onPointerDown={(event) => event.button === 0 && event.currentTarget.setPointerCapture(event.pointerId)}
          onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && moveOrigin(event)}
          onDoubleClick={() => setOrigin(ORIGIN)}
        />
      )}
    </div>
  )
}
