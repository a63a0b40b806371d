import { editorStore } from '../../state/editor-store.ts'
import { isPreviewActive } from '../../state/previews.ts'
import { saveAutosavedSession } from '../project-file/autosave.ts'

const REST_MS = 800
/** However busy the user is, a change is written after so long. */
const LONGEST_MS = 5000

/** Writes the open project shortly after each change. Answers what ends it, which writes what still waits. */
export function startSessionAutosave(): () => void {
  let savedVersion = editorStore.getState().docVersion
  let seenVersion = savedVersion
  let changedAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function save() {
    timer = undefined
    const { docVersion, project } = editorStore.getState()
    savedVersion = docVersion
    changedAt = 0
    saveAutosavedSession(project).catch((error: unknown) => console.error('[persistence] save failed:', error))
  }

  function follow() {
    const { docVersion } = editorStore.getState()
    if (docVersion === savedVersion) return
    if (isPreviewActive()) {
      clearTimeout(timer)
      timer = undefined
      return
    }
    // Other changes, such as the playhead's, must not put it off.
    if (timer !== undefined && docVersion === seenVersion) return
    seenVersion = docVersion
    changedAt ||= performance.now()
    clearTimeout(timer)
    timer = setTimeout(save, Math.max(0, Math.min(REST_MS, changedAt + LONGEST_MS - performance.now())))
  }

  const stopFollowing = editorStore.subscribe(follow)
  return () => {
    stopFollowing()
    if (timer === undefined) return
    clearTimeout(timer)
    save()
  }
}
