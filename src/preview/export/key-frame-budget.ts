/** Never saved up or owed for longer than this, so that a new scene gets its due; in seconds. */
const MEMORY = 0.5

/**
 * Chromium's own H.264 encoder doesn't touch what changes little, at any bit rate: moving gradients get blocks, which only
 * a key frame clears. So there is one wherever the chosen bit rate has room for it.
 */
export class KeyFrameBudget {
  readonly #bytesPerFrame: number
  readonly #most: number
  #left = 0
  /** Of the last one. Until the encoder tells, they are taken to fit. */
  #keyFrameBytes: number
  /** What frames that the encoder still has were taken for. */
  readonly #expected: number[] = []

  constructor(bitrate: number, fps: number) {
    this.#bytesPerFrame = bitrate / 8 / fps
    this.#keyFrameBytes = this.#bytesPerFrame
    this.#most = (MEMORY * bitrate) / 8
  }

  /** Whether the next frame is to be a key frame. */
  takeFrame(): boolean {
    const most = Math.min(this.#most, Math.max(this.#bytesPerFrame, this.#keyFrameBytes))
    this.#left = Math.min(most, this.#left + this.#bytesPerFrame)
    const isKeyFrame = this.#left >= this.#keyFrameBytes
    this.#expected.push(isKeyFrame ? this.#keyFrameBytes : 0)
    this.#left -= this.#expected.at(-1)!
    return isKeyFrame
  }

  noteEncoded({ type, byteLength }: { type: 'key' | 'delta'; byteLength: number }): void {
    if (type === 'key') this.#keyFrameBytes = byteLength
    this.#left = Math.max(-this.#most, this.#left + (this.#expected.shift() ?? 0) - byteLength)
  }
}
