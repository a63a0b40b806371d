import { Pause, Play, SkipBack, SkipForward, StepBack, StepForward } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import { useForeignModalOpen } from '../../kit/use-modal-window.ts'
import type { ShortcutCommandId } from '../../commands/shortcut-commands.ts'
import { type Overrides, shortcutLabel, useShortcutOverrides } from '../../commands/shortcuts.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isForeignModalOpen } from '../../state/modal-gate.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import styles from './toolbar.module.css'

/** With the keys of its command behind it. */
export function titleWithShortcut(text: string, command: ShortcutCommandId, overrides: Overrides): string {
  return `${text} (${shortcutLabel(command, overrides)})`
}

function goTo(timeOf: (time: number, fps: number, duration: number) => number) {
  const { project, currentTime, setPlaying, setTime } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!comp || isForeignModalOpen()) return
  setPlaying(false)
  setTime(timeOf(currentTime, comp.fps, comp.duration))
}

const stepBy = (direction: 1 | -1) => (event: MouseEvent) =>
  goTo((time, fps) => roundToFrame(time, fps) + (direction * (event.shiftKey ? 10 : 1)) / fps)

function togglePlayback() {
  const { isPlaying, setPlaying } = editorStore.getState()
  if (!isForeignModalOpen()) setPlaying(!isPlaying)
}

export function TransportControls({ compact = false }: { compact?: boolean }) {
  const overrides = useShortcutOverrides()
  const isPlaying = useEditor((state) => state.isPlaying)
  const disabled = useForeignModalOpen()
  const play = (
    <TransportButton
      label={titleWithShortcut(isPlaying ? 'Pause' : 'Play', 'playback.toggle', overrides)}
      glyph={isPlaying ? <Pause fill="currentColor" /> : <Play fill="currentColor" />}
      active={isPlaying}
      disabled={disabled}
      onClick={togglePlayback}
    />
  )
  const button = (text: string, command: ShortcutCommandId, glyph: ReactNode, onClick: (event: MouseEvent) => void) => (
    <TransportButton
      label={titleWithShortcut(text, command, overrides)}
      glyph={glyph}
      disabled={disabled}
      onClick={onClick}
    />
  )
  return (
    <div role="group" aria-label="Playback" aria-disabled={disabled} className={styles.transport}>
      {!compact && (
        <>
          {button('Go to beginning', 'playback.start', <SkipBack fill="currentColor" />, () => goTo(() => 0))}
          {button('Previous frame', 'playback.frameBack', <StepBack />, stepBy(-1))}
        </>
      )}
      {play}
      {!compact && (
        <>
          {button('Next frame', 'playback.frameForward', <StepForward />, stepBy(1))}
          {button('Go to end', 'playback.end', <SkipForward fill="currentColor" />, () =>
            goTo((_, __, duration) => duration),
          )}
        </>
      )}
    </div>
  )
}

interface TransportButtonProps {
  label: string
  glyph: ReactNode
  active?: boolean
  disabled: boolean
  onClick: (event: MouseEvent) => void
}

function TransportButton({ label, glyph, active, disabled, onClick }: TransportButtonProps) {
  return (
    <button
      type="button"
      className={styles.roundButton}
      aria-label={label}
      title={label}
      aria-pressed={active}
      disabled={disabled}
      onClick={onClick}
    >
      {glyph}
    </button>
  )
}
