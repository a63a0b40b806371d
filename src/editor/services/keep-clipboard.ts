import { packClipboard, unpackClipboard } from '../state/editor-clipboard.ts'

const KEY = 'quorvel:copied'

/** Another project opens in a new page of the window. What was copied in this one can be pasted there. */
export function keepClipboard(): () => void {
  const watchers = new AbortController()
  const copied = sessionStorage.getItem(KEY)
  sessionStorage.removeItem(KEY)
  if (copied) unpackClipboard(copied)
  function leave() {
    try {
      sessionStorage.setItem(KEY, packClipboard())
    } catch {
      // More than the browser keeps, as with whole films of tracked points.
    }
  }
  window.addEventListener('pagehide', leave, { signal: watchers.signal })
  return () => watchers.abort()
}
