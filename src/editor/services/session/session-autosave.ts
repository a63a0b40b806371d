import type { Project } from '../../../document/records/document-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isPreviewActive } from '../../state/previews.ts'
import { isUndoBatchOpen } from '../../state/undo-history.ts'
import { showStatusMessage } from '../feedback/status-message.ts'
import { saveAutosavedSession, saveAutosavedSessionAtOnce } from '../project-file/autosave.ts'

const REST_MS = 800
/** However busy the user is, a change is written after so long. */
const LONGEST_MS = 5000
/** A drag is left in peace, but an edit that stays open, such as typing a text, isn't left unwritten. */
const LONGEST_IN_BATCH_MS = 30_000

/** The newest project that is still to be written, and since when one has waited. */
let waiting: { project: Project; since: number } | null = null
let timer: ReturnType<typeof setTimeout> | undefined
/** The newest project whose write has begun and not ended. */
let unsettled: Project | null = null
let lastWrite: Promise<void> = Promise.resolve()

const TELL_AGAIN_MS = 5 * 60_000
/** When the user was last told that nothing can be stored; null once it could. */
let toldAt: number | null = null

/** Other messages take the place of this one, so it comes back now and then. */
function tellFailure(error: unknown) {
  console.error('[persistence] save failed:', error)
  const now = performance.now()
  if (toldAt !== null && now - toldAt < TELL_AGAIN_MS) return
  toldAt = now
  showStatusMessage('Autosave failed: is the disk full? Save the project yourself.', 'error', 20_000)
}

function startWrite(project: Project, save: (project: Project) => Promise<void>) {
  waiting = null
  unsettled = project
  lastWrite = save(project)
    .then(() => void (toldAt = null), tellFailure)
    .finally(() => unsettled === project && (unsettled = null))
  return lastWrite
}

/** Writes what waits at once. Settles when all is stored, or has failed. */
export function flushSessionAutosave(): Promise<void> {
  clearTimeout(timer)
  return waiting ? startWrite(waiting.project, saveAutosavedSession) : lastWrite
}

/** For an editor that must end. Asked again when its script was broken off, it doesn't rely on what that had begun. */
export function storeLastEdit(): Promise<void> {
  clearTimeout(timer)
  const project = waiting?.project ?? unsettled
  return project ? startWrite(project, saveAutosavedSessionAtOnce) : lastWrite
}

function writeUnlessDragging() {
  const isHeld = isUndoBatchOpen() && waiting && performance.now() - waiting.since < LONGEST_IN_BATCH_MS
  if (isHeld) timer = setTimeout(writeUnlessDragging, REST_MS)
  else void flushSessionAutosave()
}

/** Writes the open project shortly after each change. Answers what ends it, which writes what still waits. */
export function startSessionAutosave(): () => void {
  let seenVersion = editorStore.getState().docVersion
  const stopFollowing = editorStore.subscribe(() => {
    const { docVersion, project } = editorStore.getState()
    // Other changes, such as the playhead's, must not put it off; what is only tried out is no work yet.
    if (docVersion === seenVersion || isPreviewActive()) return
    seenVersion = docVersion
    const now = performance.now()
    waiting = { project, since: waiting?.since ?? now }
    clearTimeout(timer)
    timer = setTimeout(writeUnlessDragging, Math.max(0, Math.min(REST_MS, waiting.since + LONGEST_MS - now)))
  })
  // Who logs out or shuts down leaves the window first, and the browser may then be ended before the host can ask.
  const flush = () => void flushSessionAutosave()
  window.addEventListener('blur', flush)
  return () => {
    stopFollowing()
    window.removeEventListener('blur', flush)
    flush()
  }
}
