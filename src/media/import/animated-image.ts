import { runAsTask, type TaskHandle } from '../../base/task-list.ts'
import { withoutSrgbGamma } from '../../render/compositor/raster/png-gamma.ts'

/** An animated picture as the frames of a film. */
interface AnimatedImageFrames {
  /** PNG files. */
  frames: Blob[]
  fps: number
  width: number
  height: number
}

/** Frames that don't say how long they last. */
const DEFAULT_FRAME_MICROSECONDS = 100_000
/** No sequence has less than a frame a second. */
const SLOWEST_MICROSECONDS = 1_000_000
/** Every repeat is stored, and some files hold their last frame for ten minutes. */
const MOST_REPEATS = 300

function animatedType({ name, type }: File): string | null {
  if (type === 'image/gif' || /\.gif$/i.test(name)) return 'image/gif'
  if (/^image\/a?png$/.test(type) || /\.a?png$/i.test(name)) return 'image/png'
  return type === 'image/webp' || /\.webp$/i.test(name) ? 'image/webp' : null
}

/** Null for pictures that don't move, and for those that can't be read frame by frame. */
export async function convertAnimatedImage(file: File): Promise<AnimatedImageFrames | null> {
  const type = animatedType(file)
  if (!type || typeof ImageDecoder !== 'function') return null
  let decoder: ImageDecoder | undefined
  try {
    decoder = new ImageDecoder({ data: (await withoutSrgbGamma(file)).stream(), type })
    await decoder.tracks.ready
    await decoder.completed
    const track = decoder.tracks.selectedTrack
    if (!track?.animated || track.frameCount < 2) return null
    const { frameCount } = track
    const images = decoder
    return await runAsTask('Converting animated image to video', (task) => convertFrames(images, frameCount, task))
  } catch {
    return null
  } finally {
    decoder?.close()
  }
}

async function convertFrames(decoder: ImageDecoder, count: number, task: TaskHandle): Promise<AnimatedImageFrames> {
  task.update(0)
  const canvas = new OffscreenCanvas(1, 1)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('No 2D context')
  const frames: Blob[] = []
  const durations: number[] = []
  for (let frameIndex = 0; frameIndex < count; frameIndex++) {
    const { image } = await decoder.decode({ frameIndex })
    canvas.width = image.displayWidth
    canvas.height = image.displayHeight
    context.drawImage(image, 0, 0)
    durations.push(image.duration && image.duration > 0 ? image.duration : DEFAULT_FRAME_MICROSECONDS)
    image.close()
    frames.push(await canvas.convertToBlob({ type: 'image/png' }))
    task.update((frameIndex + 1) / count)
  }
  return { ...atOneRate(frames, durations), width: canvas.width, height: canvas.height }
}

/** A frame that is held for longer than the others is repeated; the rate is that of the others. */
function atOneRate(frames: readonly Blob[], microseconds: readonly number[]) {
  const usual = Math.min(SLOWEST_MICROSECONDS, microseconds.toSorted((a, b) => a - b)[(microseconds.length - 1) >> 1]!)
  const durations = microseconds.map((duration) => Math.min(duration, MOST_REPEATS * usual))
  const repeats = durations.map((duration) => Math.max(1, Math.round(duration / usual)))
  const repeated = frames.flatMap((frame, index) => Array<Blob>(repeats[index]!).fill(frame))
  const total = durations.reduce((sum, duration) => sum + duration)
  return { frames: repeated, fps: Math.min(60, Math.round((repeated.length * 1e6) / total)) }
}
