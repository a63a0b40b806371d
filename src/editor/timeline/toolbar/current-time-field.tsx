/*
 * Shows the playhead's time as an editable timecode and, where there is room, as a frame number,
 * followed by the project tree menu. Frame rate and duration are read once from the active
 * composition and handed down. The parts that show the time subscribe to it themselves, so a
 * moving playhead doesn't render the whole field again.
 */
import { frameCountOf } from '../../../document/evaluation/frame-index.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { clampToCompDuration, roundToFrame } from '../../state/time-functions.ts'
import { ProjectTreeMenu } from './project-tree-menu.tsx'
import styles from './toolbar.module.css'

/** The playhead's time and frame, and the way to the compositions around the open one. */
export function CurrentTimeField({ showFrame = true }: { showFrame?: boolean }) {
  // Without an active composition, 30 fps and a duration of 0 stand in, which keeps `1 / fps`
  // finite.
  const fps = useEditor(({ project }) => getActiveComp(project)?.fps ?? 30)
  const duration = useEditor(({ project }) => getActiveComp(project)?.duration ?? 0)
  return (
    <>
      <Timecode fps={fps} duration={duration} />
      {showFrame && <FrameCounter fps={fps} duration={duration} />}
      <span className={styles.divider} aria-hidden />
      <ProjectTreeMenu />
    </>
  )
}

function Timecode({ fps, duration }: { fps: number; duration: number }) {
  const currentTime = useEditor((state) => state.currentTime)
  return (
    <ScrubField
      label="Current time (h:mm:ss:ff)"
      className={styles.timecode}
      value={currentTime}
      min={0}
      max={duration}
      timecodeFps={fps}
      perPixel={1 / fps}
      step={1 / fps}
      snapDrag={10 / fps}
      onChange={(time) => editorStore.getState().setTime(roundToFrame(clampToCompDuration({ duration }, time), fps))}
    />
  )
}

function FrameCounter({ fps, duration }: { fps: number; duration: number }) {
  // Rounded inside the selector, so that the value changes only from frame to frame: 5 s at 30 fps
  // gives 150, shown as [00150].
  const frame = useEditor((state) => Math.round(state.currentTime * fps))
  // Padding to the width of the frame count keeps the text equally long during playback.
  const digits = Math.max(5, String(frameCountOf({ duration, fps })).length)
  return (
    <span
      className={styles.frameCounter}
      role="status"
      aria-live="off"
      aria-label="Current frame"
      data-frame-counter=""
    >
      [{String(frame).padStart(digits, '0')}]
    </span>
  )
}
