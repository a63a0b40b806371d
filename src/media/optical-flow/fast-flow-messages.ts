/*
 * A request carries an id that its reply repeats, and the reply holds pixels, a call for the
 * pair's frames, or an error.
 */
import type { FlowBlur } from '../../base/optical-flow/fast-flow.ts'

export interface FastFlowRequest {
  id: number
  /** Names the pair, which the worker remembers. */
  key: string
  width: number
  height: number
  time: number
  blur?: FlowBlur
  left?: Uint8Array<ArrayBuffer>
  right?: Uint8Array<ArrayBuffer>
}

export type FastFlowReply =
  | { id: number; pixels: Uint8Array<ArrayBuffer> }
  | { id: number; missingPair: true }
  | { id: number; error: string }
