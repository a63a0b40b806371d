import { Grid3x3, Lock, LockOpen, RectangleHorizontal, Spline, SquareDashedMousePointer } from 'lucide-react'
import { activeCameraLayer } from '../../../document/layers/camera-settings.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { formatTimecode } from '../../state/time-functions.ts'
import { BarButton } from '../bar-button.tsx'
import { useActiveComp } from '../use-active-comp.ts'
import bar from '../viewport-footer.module.css'
import type { View3DInput } from './input/view-3d-input.ts'
import styles from './view-3d-footer.module.css'
import { VIEW3D_DISPLAY_MODES, View3DMenu } from './view-3d-menu.tsx'
import type { View3D } from './view-3d.ts'

export function View3DFooter({ input }: { input: View3DInput }) {
  const { view } = input
  const mode = useStore(view.state, ({ display }) => display.mode)
  return (
    <div className={bar.frame}>
      <div className={bar.bar} role="toolbar" aria-label="3D view controls">
        <View3DMenu input={input} />
        <span className={bar.divider} />
        <OverlaySwitches view={view} />
        <CompositionFacts />
        <div className={styles.mode}>
          <span className={bar.divider} />
          <SelectMenu
            ariaLabel="Viewport display mode"
            title="Viewport display mode"
            className={styles.select}
            value={mode}
            options={VIEW3D_DISPLAY_MODES}
            onChange={(chosen) => view.setDisplay({ mode: chosen })}
          />
        </div>
      </div>
    </div>
  )
}

function OverlaySwitches({ view }: { view: View3D }) {
  const { overlays, showCompAnd2DLayers } = useStore(view.state, ({ display }) => display)
  const showsPaths = useEditor(({ showMotionPaths }) => showMotionPaths)
  const showsBoxes = useEditor(({ showBoxControls }) => showBoxControls)
  return (
    <div className={styles.group} role="group" aria-label="Viewport overlays">
      <BarButton
        label="Show composition and 2D layers"
        title="Show composition background, frame, and 2D layers"
        pressed={showCompAnd2DLayers}
        onClick={() => view.setDisplay({ showCompAnd2DLayers: !showCompAnd2DLayers })}
      >
        <RectangleHorizontal />
      </BarButton>
      <BarButton
        label="Show overlays"
        title="Show overlays: grid and cameras (Shift+Alt+Z)"
        pressed={overlays}
        onClick={() => view.setDisplay({ overlays: !overlays })}
      >
        <Grid3x3 />
      </BarButton>
      <span className={bar.divider} />
      <BarButton
        label="Show motion paths"
        pressed={showsPaths}
        onClick={() => editorStore.getState().toggleMotionPaths()}
      >
        <Spline />
      </BarButton>
      <BarButton
        label="Show bounding boxes"
        title="Show bounding boxes (handles and hover outlines)"
        pressed={showsBoxes}
        onClick={() => editorStore.getState().toggleBoxControls()}
      >
        <SquareDashedMousePointer />
      </BarButton>
      <CameraLock view={view} />
    </div>
  )
}

function lockHint(isOn: boolean, hasCamera: boolean, isCameraView: boolean): string {
  if (!hasCamera) return 'add a camera layer to use it'
  if (isCameraView) return isOn ? 'on, navigating moves the camera' : 'off'
  return `${isOn ? 'on' : 'off'} · works in Camera View (Numpad 0)`
}

function CameraLock({ view }: { view: View3D }) {
  const isOn = useStore(view.state, ({ lockCameraToView }) => lockCameraToView)
  const isCameraView = useStore(view.state, ({ framing }) => framing !== null)
  const hasCamera = useEditor(({ project }) => {
    const comp = getActiveComp(project)
    return comp !== null && activeCameraLayer(comp) !== null
  })
  return (
    <BarButton
      label="Lock camera to view"
      title={`Lock camera to view: ${lockHint(isOn, hasCamera, isCameraView)}`}
      pressed={isOn}
      isDimmed={!hasCamera || !isCameraView}
      onClick={() => view.state.set({ lockCameraToView: !isOn })}
    >
      {isOn ? <Lock /> : <LockOpen />}
    </BarButton>
  )
}

function CompositionFacts() {
  const name = useActiveComp((comp) => comp.name)
  const size = useActiveComp(({ width, height }) => `${width} × ${height}`)
  const duration = useActiveComp((comp) => formatTimecode(comp.duration, comp.fps))
  return (
    <div
      className={styles.facts}
      role="group"
      aria-label="Composition information"
      title={`${name} · ${size} · ${duration}`}
    >
      <span className={bar.divider} />
      <span className={bar.name} title={name}>
        {name}
      </span>
      <span className={styles.sizes}>
        <span aria-hidden>·</span>
        <span className={bar.number}>{size}</span>
        <span aria-hidden>·</span>
        <output className={bar.number} aria-label="Composition duration" title="Composition duration">
          {duration}
        </output>
      </span>
    </div>
  )
}
