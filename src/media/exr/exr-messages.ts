/*
 * Messages to and from an EXR worker, matched by their id.
 */
import type { ExrImage } from './exr-types.ts'

export interface ExrWorkerRequest {
  id: number
  blob: Blob
}

export type ExrWorkerReply = { id: number; image: ExrImage } | { id: number; error: string }
