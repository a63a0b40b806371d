import type { PreviewWorkerCall } from '../preview-protocol.ts'
import { PreviewWorker } from './preview-worker.ts'

const worker = new PreviewWorker((report, transfer = []) => self.postMessage(report, { transfer }), {
  ownsThread: true,
})

self.onmessage = ({ data }: MessageEvent<PreviewWorkerCall>) => worker.receive(data)
self.onunhandledrejection = (event) => {
  event.preventDefault()
  console.error('[preview worker] unhandled rejection:', event.reason)
}
