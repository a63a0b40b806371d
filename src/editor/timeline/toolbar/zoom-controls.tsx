import { ZoomIn, ZoomOut } from 'lucide-react'
import { useStore } from '../../kit/use-store.ts'
import type { TimelineView } from '../timeline-view.ts'
import styles from './toolbar.module.css'

const STEP = 1.4
const SLIDER_END = 1000

interface ZoomControlsProps {
  view: TimelineView
  /** Null hides the slider. */
  sliderWidth: number | null
}

export function ZoomControls({ view, sliderWidth }: ZoomControlsProps) {
  const zoomBy = (factor: number) => () => view.zoomAtPlayhead(view.store.get().pxPerSec * factor)
  return (
    <div className={styles.zoomGroup} data-zoom-group="">
      <span className={styles.divider} aria-hidden />
      <button
        type="button"
        className={styles.roundButton}
        aria-label="Zoom out timeline"
        title="Zoom out timeline"
        onClick={zoomBy(1 / STEP)}
      >
        <ZoomOut />
      </button>
      {sliderWidth !== null && <ZoomSlider view={view} width={sliderWidth} />}
      <button
        type="button"
        className={styles.roundButton}
        aria-label="Zoom in timeline"
        title="Zoom in timeline"
        onClick={zoomBy(STEP)}
      >
        <ZoomIn />
      </button>
    </div>
  )
}

/** Even steps zoom by even factors. */
function ZoomSlider({ view, width }: { view: TimelineView; width: number }) {
  const pxPerSec = useStore(view.store, (state) => state.pxPerSec)
  const minZoom = useStore(view.store, (state) => state.minZoom)
  const maxZoom = useStore(view.store, (state) => state.maxZoom)
  const range = Math.log(maxZoom / minZoom)
  const fraction = range <= 1e-6 ? 1 : Math.min(1, Math.max(0, Math.log(pxPerSec / minZoom) / range))
  return (
    <input
      type="range"
      className={styles.slider}
      style={{ width, '--filled': `${fraction * 100}%` } as React.CSSProperties}
      min={0}
      max={SLIDER_END}
      value={Math.round(fraction * SLIDER_END)}
      aria-label="Timeline zoom"
      title="Timeline zoom, full right is one tick per frame (Ctrl+scroll zooms at the playhead)"
      // After a press the keys stay with the panels.
      onPointerUp={({ currentTarget }) => currentTarget.blur()}
      onChange={({ target }) => view.zoomAtPlayhead(minZoom * Math.exp((target.valueAsNumber / SLIDER_END) * range))}
    />
  )
}
