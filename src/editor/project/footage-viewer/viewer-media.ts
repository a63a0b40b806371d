import type { Asset } from '../../../document/records/document-types.ts'
import { drawableSize } from '../../../media/frames/drawable.ts'
import { VideoSourceManager } from '../../../media/frames/video-source-manager.ts'
import { mediaStartOf, readContainer } from '../../../sound/media-container.ts'
import { roundToFrame } from '../../state/time-functions.ts'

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

/** By how much files round the times of their frames, and a little more. */
const ROUNDING_SECONDS = 0.002

/** Films and sound play by themselves. */
export function elementMedium(element: HTMLMediaElement): ViewerMedium {
  // The player counts in the file's own time.
  let start = 0
  const reading = readContainer(element.src, mediaStartOf).then(
    (time) => (start = time),
    () => {},
  )
  let isWanted = false
  function pause() {
    isWanted = false
    element.pause()
  }
  return {
    async show(time) {
      await reading
      // Within the frame, or rounding would show the one before; but not in the next, which may come soon in phone films.
      if (element.paused) element.currentTime = start + time + ROUNDING_SECONDS
    },
    async play() {
      isWanted = true
      await reading
      if (isWanted) await element.play()
    },
    pause,
    advance: () => Math.max(0, element.currentTime - start),
    destroy: pause,
  }
}

interface DrawnMediumOptions {
  canvas: HTMLCanvasElement
  asset: Asset
  fps: number
  /** Plays beside the pictures, as far as it can. */
  sound: ViewerMedium | null
  onDecoded: (isDecoded: boolean) => void
}

/**
 * Frames drawn by hand: those of an image sequence, or of a film that the browser can't play. While one is decoded, only
 * the newest request waits.
 */
export function drawnMedium({ canvas, asset, fps, sound, onDecoded }: DrawnMediumOptions): ViewerMedium {
  const { id, objectUrl = '', sequence } = asset
  const sources = new VideoSourceManager()
  let isDestroyed = false
  let wanted = 0
  let shown: number | null = null
  let running: Promise<void> | null = null

  async function draw(time: number) {
    const frame = await sources.seekPatiently(id, objectUrl, roundToFrame(time, fps), sequence)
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
      void sound?.show(time)
      running ??= drawNewest()
      return running
    },
    play: async () => sound?.play().catch(() => {}),
    pause: () => sound?.pause(),
    // Slow decoding leaves out frames, and keeps the time.
    advance: (from, seconds) => from + seconds,
    destroy() {
      isDestroyed = true
      sound?.destroy()
      sources.destroy()
    },
  }
}
