/** Part of a scratch file that holds a byte array. */
export interface ScratchPart {
  /** Names the file, and is what it held first, by which the host finds it. */
  readonly scratch: string
  readonly offset: number
  readonly length: number
}

export type ScratchJob =
  | { readonly kind: 'create'; readonly names: readonly string[] }
  | { readonly kind: 'write'; readonly name: string; readonly at: number; readonly bytes: Uint8Array<ArrayBuffer> }

/** A write hands its buffer back; a text tells why a job has failed. */
export type ScratchAnswer = ArrayBuffer | null | string

/** Folder of the scratch files in the page's private file system. */
export const SCRATCH_FOLDER = 'host-transfers'
