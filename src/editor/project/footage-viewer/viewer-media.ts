import type { Asset, SequenceInfo } from '../../../document/records/document-types.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import { drawableSize } from '../../../media/frames/drawable.ts'
import { VideoSourceManager } from '../../../media/frames/video-source-manager.ts'

/** What shows or sounds the footage. Times are those of the medium. */
export interface ViewerMedium {
  /** Resolves when the frame of that time is shown. */
  show: (time: number) => Promise<void>
  /** Rejects when the medium refuses to play. */
  play: () => Promise<void>
  pause: () => void
  /** Where playback is, `seconds` after it was at a time. */
  advance: (from: number, seconds: number) => number
  destroy: () => void
}

/** Films and sound play by themselves. */
export function elementMedium(element: HTMLMediaElement, fps: number): ViewerMedium {
  return {
    async show(time) {
      // Within the frame, or rounding would show the one before.
      if (element.paused) element.currentTime = time + 0.25 / fps
    },
    play: () => element.play(),
    pause: () => element.pause(),
    advance: () => element.currentTime,
    destroy: () => element.pause(),
  }
}

export interface SequenceMediumOptions {
  canvas: HTMLCanvasElement
  asset: Asset
  sequence: SequenceInfo
  onDecoded: (isDecoded: boolean) => void
}

/** Frames of an image sequence, drawn by hand. While one is decoded, only the newest request waits. */
export function sequenceMedium({ canvas, asset, sequence, onDecoded }: SequenceMediumOptions): ViewerMedium {
  const { id, objectUrl = '' } = asset
  const sources = new VideoSourceManager()
  let isDestroyed = false
  let wanted = 0
  let shown: number | null = null
  let running: Promise<void> | null = null

  async function draw(time: number) {
    const frame = await sources.seekExact(id, objectUrl, roundToFrame(time, sequence.fps), sequence)
    if (isDestroyed) return
    onDecoded(frame !== null)
    const { width, height } = frame ? drawableSize(frame) : { width: 0, height: 0 }
    const context = canvas.getContext('2d')
    if (!frame || !context || Math.min(width, height) < 1) return
    context.clearRect(0, 0, canvas.width, canvas.height)
    context.drawImage(frame, 0, 0, canvas.width, canvas.height)
  }

  async function drawNewest() {
    while (!isDestroyed && shown !== wanted) {
      const time = wanted
      await draw(time).catch(() => !isDestroyed && onDecoded(false))
      shown = time
    }
    running = null
  }

  return {
    show(time) {
      wanted = time
      running ??= drawNewest()
      return running
    },
    play: async () => {},
    pause: () => {},
    // Slow decoding leaves out frames, and keeps the time.
    advance: (from, seconds) => from + seconds,
    destroy() {
      isDestroyed = true
      sources.destroy()
    },
  }
}
