/*
 * Tells the page where the diagnostics log lies and appends its reports there; a failed write is
 * answered with `ok: false`.
 */
import type { HostServices } from './host-services.ts'
import { nothing, text } from './bridge/payload-checks.ts'
import { openOrReveal } from './files/file-channels.ts'

export function registerDiagnosticsChannels({ channels, platform, log }: HostServices) {
  channels.answer('diag:log-path', nothing, () => log.filePath)
  channels.answer('diag:save-report', text, async (report) => {
    try {
      await log.appendReport(report)
    } catch (error) {
      return { ok: false, path: log.filePath, error: (error as Error).message }
    }
    // Not waited for: the answer tells only that the report was written.
    void openOrReveal(platform, log.filePath)
    return { ok: true, path: log.filePath }
  })
}
