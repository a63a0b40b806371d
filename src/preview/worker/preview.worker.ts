/*
 * Passes incoming messages to one worker object, except `end`, which destroys that object and then
 * closes the thread, even if destroying it fails.
 */
import type { PreviewWorkerCall } from '../preview-protocol.ts'
import { PreviewWorker } from './preview-worker.ts'

const worker = new PreviewWorker((report, transfer = []) => self.postMessage(report, { transfer }), {
  ownsThread: true,
})

self.onmessage = ({ data }: MessageEvent<PreviewWorkerCall>) => {
  if (data.type === 'end') void worker.destroy().finally(() => self.close())
  else worker.receive(data)
}
self.onunhandledrejection = (event) => {
  event.preventDefault()
  console.error('[preview worker] unhandled rejection:', event.reason)
}
