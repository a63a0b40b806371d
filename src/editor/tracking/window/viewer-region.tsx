import { Spline } from 'lucide-react'
import { classNames } from '../../kit/class-names.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { VIEWER_FRAME_CLASS } from '../../kit/tool-windows/overlay-style.ts'
import { CameraAnalysisProgress } from '../camera/analysis-step.tsx'
import { OriginBar } from '../camera/origin-controls.tsx'
import { useSession, useTracking } from '../session/session-context.ts'
import { shownSolveOf, type ViewerZoom } from '../session/tracking-state.ts'
import { TrackerViewer } from '../viewer/tracker-viewer.tsx'
import { IconButton, RunProgress } from './panel-pieces.tsx'
import { timeLeftText } from './progress-texts.ts'
import styles from './tracking-window.module.css'

const VIEWER_ZOOM_STEPS = [0.125, 0.25, 0.5, 0.75, 1, 1.5, 2, 4]

const percentText = (scale: number) => `${Math.round(100 * scale)}%`
const useFitLabel = () => useTracking(({ fitScale }) => `Fit (${percentText(fitScale)})`)

/** The viewer, or why there is none, and what floats above it. */
export function ViewerRegion({ assetError }: { assetError: string | null }) {
  const session = useSession()
  const error = useTracking((state) => assetError ?? state.sourceError ?? state.passError)
  const isAnalyzing = useTracking((state) => state.cameraRun !== null)
  const hasSolve = useTracking((state) => shownSolveOf(state) !== null)
  const fit = { label: useFitLabel(), onSelect: () => session.chooseZoom('fit') }
  return (
    <div
      className={classNames(VIEWER_FRAME_CLASS, styles.region)}
      onContextMenu={(event) => openContextMenu(event, [fit])}
    >
      {error ? <p role="alert">{error}</p> : <TrackerViewer />}
      {isAnalyzing && (
        <div className={styles.progressBox}>
          <CameraAnalysisProgress />
        </div>
      )}
      {hasSolve && <OriginBar />}
      <PassProgress />
    </div>
  )
}

function PassProgress() {
  const progress = useTracking((state) => state.progress)
  if (!progress) return null
  const { frame, processed, total, etaSeconds } = progress
  const label = `Analyzing… frame ${frame} · ${processed}/${total}`
  return (
    <div className={styles.progressBox}>
      <RunProgress
        name="Tracking progress"
        label={label}
        detail={timeLeftText(etaSeconds)}
        value={processed}
        max={total}
      />
    </div>
  )
}

export function ZoomBar() {
  const session = useSession()
  const zoom = useTracking((state) => state.zoom)
  const isPathVisible = useTracking((state) => state.isPathVisible)
  const pathWindow = useTracking((state) => state.pathWindow)
  const scales = new Set(typeof zoom === 'number' ? [...VIEWER_ZOOM_STEPS, zoom] : VIEWER_ZOOM_STEPS)
  const options: { value: ViewerZoom; label: string }[] = [
    { value: 'fit', label: useFitLabel() },
    { value: 'fit100', label: 'Fit ≤ 100%' },
    ...[...scales].sort((a, b) => a - b).map((value) => ({ value, label: percentText(value) })),
  ]
  return (
    <div className={styles.bar}>
      <SelectMenu
        ariaLabel="Preview zoom level"
        className={styles.zoomMenu}
        value={zoom}
        options={options}
        onChange={(chosen) => session.chooseZoom(chosen)}
      />
      <IconButton
        icon={Spline}
        label="Show motion path of the selected tracker"
        aria-pressed={isPathVisible}
        onClick={() => session.store.set({ isPathVisible: !isPathVisible })}
      />
      <span className={styles.pathWindow} inert={!isPathVisible}>
        ±
        <ScrubField
          label="Motion path window (frames before and after the current frame)"
          value={pathWindow}
          min={1}
          max={500}
          step={1}
          integer
          unit="f"
          onChange={(frames) => session.store.set({ pathWindow: frames })}
        />
      </span>
    </div>
  )
}
