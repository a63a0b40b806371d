/*
 * Makes test footage in which the right answer for a tracked point can be computed, and runs point
 * tracking on it. renderShot draws the boards under a sliding camera and adds noise, openFootage
 * encodes those pictures and wraps them in a reader, and track collects what a pass over that
 * reader finds. truePosition follows the same camera path as the keyframes, so its answers can be
 * compared with the tracked samples.
 */
import { BufferTarget, CanvasSource, Mp4OutputFormat, Output, WebMOutputFormat } from 'mediabunny'
import { nextTask } from '../../../base/cooperative-tasks.ts'
import { defaultCameraZoom } from '../../../document/geometry/camera-projection.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import type { Vec2, Vec3 } from '../../../document/records/value-types.ts'
import { importMediaFile } from '../../../media/import/import-media.ts'
import { RenderEngine } from '../../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../../render/gpu/gpu-context.ts'
import { inSpace, lensCamera, scene } from '../../../render/testing/scene-bench.ts'
import { mottle } from '../../camera-solver/testing/synthetic-shots.ts'
import { TrackingFrameReader } from '../../frames/tracking-frame-reader.ts'
import { PointTrackRun } from '../point-track-run.ts'

// Footage whose motion is known: a camera slides past mottled boards that stand at several depths.

const FPS = 30
const TEXTURE_SIDE = 512

interface Board {
  /** In the composition; `z` is the depth. */
  middle: Vec3
  side: number
}

export interface SlidingShot {
  width: number
  height: number
  frames: number
  /** The nearest first. */
  boards: readonly Board[]
}

type FootageKind = 'mp4' | 'webm' | 'sequence'

/** Fractions of a pixel a frame, never the same twice. */
const cameraShiftAt = (frame: number): Vec2 => ({ x: 0.43 * frame, y: 6 * Math.sin(frame / 17) })

/** Where what is seen at a point of the first frame, at a depth, really is on a frame. */
export function truePosition({ width }: SlidingShot, { x, y, z }: Vec3, frame: number): Vec2 {
  // The shift shrinks with depth: the factor is 1 at z 0 and one half where z equals the zoom. On
  // frame 10 the camera has moved 4.3 to the right, so a point at z 0 appears 4.3 further left,
  // and one at that depth 2.15.
  const parallax = defaultCameraZoom(width) / (defaultCameraZoom(width) + z)
  return { x: x - parallax * cameraShiftAt(frame).x, y: y - parallax * cameraShiftAt(frame).y }
}

async function createTexture(index: number): Promise<Asset> {
  const picture = new ImageData(TEXTURE_SIDE, TEXTURE_SIDE)
  for (let at = 0; at < TEXTURE_SIDE ** 2; at++) {
    // The row offset gives each board its own stretch of the pattern: board 1 starts at row 512
    // and shares no row with board 0.
    const gray = 255 * mottle(at % TEXTURE_SIDE, Math.floor(at / TEXTURE_SIDE) + index * TEXTURE_SIDE, 0.2)
    picture.data.set([gray, gray, gray, 255], 4 * at)
  }
  const canvas = new OffscreenCanvas(TEXTURE_SIDE, TEXTURE_SIDE)
  canvas.getContext('2d')!.putImageData(picture, 0, 0)
  return (await importMediaFile(new File([await canvas.convertToBlob()], 'board.png', { type: 'image/png' })))!
}

function compositionOf({ width, height, frames, boards }: SlidingShot, textures: readonly Asset[]): Composition {
  const comp = scene(width, height, [], { fps: FPS })
  const camera = lensCamera(comp, { depthOfField: false })
  const rest = camera.transform.position.value
  // One key for each frame, at the very time renderShot asks for, so the sine is met exactly and
  // not on a line between two keys.
  camera.transform.position.keyframes = Array.from({ length: frames }, (_, frame) => {
    const value = { ...rest, x: rest.x + cameraShiftAt(frame).x, y: rest.y + cameraShiftAt(frame).y }
    return { id: `${frame}`, time: frame / FPS, value, easing: 'linear' as const }
  })
  const layers = boards.map(({ middle: { x, y, z }, side }, index) => {
    const layer = createLayer('image', comp, { assetId: textures[index]!.id })
    layer.transform.position = staticProperty({ x, y })
    // In percent of the texture's size: a side of 256 gives 100 * 256 / 512 = 50.
    layer.transform.scale = staticProperty({ x: (100 * side) / TEXTURE_SIDE, y: (100 * side) / TEXTURE_SIDE })
    return inSpace(layer, { z })
  })
  return { ...comp, layers: [camera, ...layers] }
}

/** The frames as the renderer draws them, with a camera's noise. */
export async function renderShot(shot: SlidingShot): Promise<ImageData[]> {
  const { width, height } = shot
  const assets = await Promise.all(shot.boards.map((_, index) => createTexture(index)))
  const comp = compositionOf(shot, assets)
  const gl = createGpuContext(new OffscreenCanvas(width, height))!
  const engine = new RenderEngine(gl)
  const pictures: ImageData[] = []
  // The fixed start repeats the same noise on every run. It isn't reset between frames, so the
  // noise goes on instead of standing still on the picture.
  let seed = 1
  for (let frame = 0; frame < shot.frames; frame++) {
    // Draws the same time again until the engine reports a complete frame, and gives other tasks a
    // turn before each attempt.
    do {
      await nextTask()
      await engine.render({ comp, assets, time: frame / FPS, target: { fbo: null, width, height } })
    } while (engine.frameIncomplete)
    const picture = new ImageData(width, height)
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, picture.data)
    for (let at = 0; at < picture.data.length; at += 4) {
      // The unsigned shift undoes the sign that Math.imul may give, and the top four bits are 0 to
      // 15. The first seed becomes 1015568748, whose top bits are 3, so the first pixel changes by
      // 3 - 7.5 = -4.5.
      seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0
      // Red serves as the pixel's gray, and alpha stays as it is. The clamped array keeps the sum
      // within 0 to 255.
      picture.data.fill(picture.data[at]! + (seed >>> 28) - 7.5, at, at + 3)
    }
    pictures.push(picture)
  }
  engine.destroy()
  // Browsers limit the number of live contexts, so this one is given up at once instead of waiting
  // for garbage collection.
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return pictures
}

/** Stores the frames as a file of that kind, and opens it. */
export async function openFootage(pictures: readonly ImageData[], kind: FootageKind): Promise<TrackingFrameReader> {
  // The first picture sets the size for all, so the list must not be empty.
  const canvas = new OffscreenCanvas(pictures[0]!.width, pictures[0]!.height)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  if (kind === 'sequence') {
    const images = await Promise.all(
      pictures.map((picture) => {
        context.putImageData(picture, 0, 0)
        // The bitmap is copied at the call, so the shared canvas can take the next picture before
        // this one is encoded.
        return canvas.convertToBlob({ type: 'image/jpeg' })
      }),
    )
    const sequence = { fps: FPS, mime: 'image/jpeg', sizes: images.map(({ size }) => size) }
    return new TrackingFrameReader(URL.createObjectURL(new Blob(images)), sequence, FPS)
  }
  const format = kind === 'mp4' ? new Mp4OutputFormat() : new WebMOutputFormat()
  const output = new Output({ format, target: new BufferTarget() })
  const source = new CanvasSource(canvas, {
    codec: kind === 'mp4' ? 'avc' : 'vp8',
    bitrate: 8 * canvas.width * canvas.height,
  })
  output.addVideoTrack(source, { frameRate: FPS })
  // The track has to be added before the start, and the target's buffer is null until the output
  // is finalized.
  await output.start()
  for (const [frame, picture] of pictures.entries()) {
    context.putImageData(picture, 0, 0)
    // Captures the canvas as it is now; waiting also lets the encoder keep pace.
    await source.add(frame / FPS, 1 / FPS)
  }
  await output.finalize()
  return new TrackingFrameReader(URL.createObjectURL(new Blob([output.target.buffer!])), null, FPS)
}

/** With the settings of a new one. */
export function trackerAt({ x, y }: Vec2, members: Partial<Tracker> = {}): Tracker {
  // The id is made from the position, so two trackers at one point need ids of their own in the
  // members, which win over everything here.
  const settings = { trackSize: 40, searchSize: { x: 120, y: 120 }, confidence: 0.55, quality: 'medium' } as const
  return {
    id: `${x} ${y}`,
    name: 'Tracker',
    point: { x, y },
    ...settings,
    samples: {},
    rev: 0,
    samplesRev: 0,
    ...members,
  }
}

/** Answers what a pass writes for each tracker. */
export async function track(
  reader: TrackingFrameReader,
  trackers: readonly Tracker[],
  startFrame: number,
  endFrame: number,
) {
  const written = trackers.map((): Tracker['samples'] => ({}))
  await new PointTrackRun().run({
    reader,
    trackers,
    startFrame,
    endFrame,
    // Object.assign skips undefined, so a tracker without news keeps what it has; a frame that is
    // reported twice keeps the later sample.
    onProgress: (_progress, found) =>
      trackers.forEach(({ id }, index) => Object.assign(written[index]!, found.get(id))),
  })
  return written
}
