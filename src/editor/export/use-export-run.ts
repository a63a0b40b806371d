import { useEffect, useRef, useState } from 'react'
import { RenderCanceled } from '../../preview/export/export-frames.ts'
import { runExport, type ExportJob, type ExportReporter } from '../../preview/export/export-run.ts'
import { downloadFile, type DeliveredOutput } from '../../preview/export/output-destinations.ts'
import { registerExportJob } from '../services/export-jobs.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'

type ExportRunState = 'idle' | 'rendering' | 'done' | 'error'

interface RunStatus {
  state: ExportRunState
  text: string
  fraction: number
  startedAt: number
  /** When the part of the render began that `fraction` tells of. */
  countedFrom: number
  output: DeliveredOutput | null
  outputName: string
}

const IDLE: RunStatus = {
  state: 'idle',
  text: '',
  fraction: 0,
  startedAt: 0,
  countedFrom: 0,
  output: null,
  outputName: '',
}

export interface ExportRun extends RunStatus {
  start: (job: ExportJob, outputName: string) => Promise<void>
  cancel: () => void
  /** Forgets a finished render. */
  reset: () => void
  openResult: () => void
}

/** One render at a time. `showFrame` draws the preview. */
export function useExportRun(showFrame: ExportReporter['showFrame']): ExportRun {
  const [status, setStatus] = useState(IDLE)
  const stop = useRef<AbortController | null>(null)
  const change = (part: Partial<RunStatus>) => setStatus((before) => ({ ...before, ...part }))
  useEffect(() => () => stop.current?.abort(), [])

  async function start(job: ExportJob, outputName: string) {
    if (stop.current) return
    const controller = new AbortController()
    stop.current = controller
    setStatus({ ...IDLE, state: 'rendering', text: 'Preparing render', startedAt: Date.now(), outputName })
    const unregister = registerExportJob(() => controller.abort())
    const report = {
      progress: (fraction: number) => change(fraction === 0 ? { fraction, countedFrom: Date.now() } : { fraction }),
      // Once canceled, the render only ends.
      status: (text: string) => !controller.signal.aborted && change({ text }),
      showFrame,
    }
    try {
      const output = await runExport(job, report, controller.signal)
      change({ state: 'done', text: output.message, fraction: 1, output })
    } catch (error) {
      if (error instanceof RenderCanceled) {
        setStatus(IDLE)
        const { replacedFrames: count } = error
        if (count > 0) showStatusMessage(`Render canceled, earlier frames that it had replaced: ${count}`)
      } else change({ state: 'error', text: (error instanceof Error && error.message) || 'Render failed' })
    } finally {
      unregister()
      stop.current = null
    }
  }

  function cancel() {
    stop.current?.abort()
    if (stop.current) change({ text: 'Canceling render…' })
  }

  async function openResult() {
    const { output, outputName } = status
    const path = output?.savedPath
    const isOpen = path ? (await globalThis.quorvel?.openPath(path))?.ok : false
    if (!isOpen && output?.download) downloadFile(output.download, outputName)
  }

  const reset = () => setStatus((before) => (before.state === 'rendering' ? before : IDLE))
  return { ...status, start, cancel, reset, openResult: () => void openResult() }
}
