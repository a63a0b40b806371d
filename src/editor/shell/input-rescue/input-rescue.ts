import { diagnoseInput, inputReportText } from './input-report.ts'

let pointerDownCount = 0
/** In milliseconds since 1970. */
let lastPointerDownAt: number | null = null

/** For when the editor no longer answers the mouse: Ctrl+Alt+Shift+U writes a report and tries to free the page. */
export function installInputRescue(): () => void {
  const watchers = new AbortController()
  const options = { capture: true, signal: watchers.signal }
  window.addEventListener('pointerdown', countPress, options)
  window.addEventListener('keydown', rescueOnKey, options)
  return () => watchers.abort()
}

function countPress() {
  pointerDownCount++
  lastPointerDownAt = Date.now()
}

function rescueOnKey(event: KeyboardEvent) {
  if (!event.ctrlKey || !event.altKey || !event.shiftKey || event.key.toLowerCase() !== 'u') return
  event.preventDefault()
  // Each report opens a window of another program.
  if (event.repeat) return
  const diagnosis = diagnoseInput(pointerDownCount)
  console.error('[input-rescue] diagnostic report', diagnosis, 'lastPointerDownAt:', lastPointerDownAt)
  void saveInputDiagnosticReport(inputReportText(diagnosis))
  unlockPage()
  console.error('[input-rescue] attempted DOM-level rescue; re-run the report to confirm')
}

function unlockPage() {
  const { body, documentElement } = document
  for (const { style } of [body, documentElement]) style.removeProperty('pointer-events')
  body.removeAttribute('data-scroll-locked')
  if (body.ariaHidden === 'true') body.removeAttribute('aria-hidden')
  for (const target of [window, document]) {
    target.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }),
    )
  }
}

async function saveInputDiagnosticReport(report: string) {
  const bridge = globalThis.quorvel
  if (!bridge) return console.error(`[input-rescue] no desktop bridge; the report is in the console only\n${report}`)
  try {
    const { ok, path, error } = await bridge.saveDiagnosticReport(report)
    console.error(
      ok ? `[input-rescue] report saved and opened: ${path}` : `[input-rescue] could not write ${path}: ${error}`,
    )
  } catch (error) {
    console.error('[input-rescue] failed to save report:', error)
  }
}
