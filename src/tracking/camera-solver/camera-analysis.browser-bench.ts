/*
 * Measures a full analysis of an encoded film, from opening the file to the solved camera, for an
 * orbit and a fast pan. Each shot is rendered and encoded during setup, outside the measured time.
 * The measured part opens a reader, runs the analysis and logs how far the camera is from the
 * truth.
 */
import { bench, describe } from 'vitest'
import { createTestFilm } from '../../media/testing/test-film.ts'
import { TrackingFrameReader } from '../frames/tracking-frame-reader.ts'
import { featureTrackerSettings } from './analysis-presets.ts'
import { CameraAnalysisRun } from './camera-analysis-run.ts'
import { compareWithTruth, fastPan, filmShot, lumaToImage, type Shot, SHOTS } from './testing/synthetic-shots.ts'

// From the file to the camera, decoding included. It should take less than a minute.

const FRAMES = 300
const FPS = 25
const [WIDTH, HEIGHT] = [1920, 1080]

async function encode(shot: Shot): Promise<string> {
  const lumas = filmShot(shot, FRAMES, [WIDTH, HEIGHT])
  // 1920 × 1080 becomes 720 × 405 at "standard", the size in which the lumas are laid out.
  const { planeWidth, planeHeight } = featureTrackerSettings([WIDTH, HEIGHT], 'standard', false)
  const small = new OffscreenCanvas(planeWidth, planeHeight).getContext('2d', { willReadFrequently: true })!
  const draw = (context: OffscreenCanvasRenderingContext2D, index: number) => {
    // `putImageData` can't scale, so the picture goes through a small canvas that `drawImage`
    // enlarges.
    small.putImageData(lumaToImage(lumas[index]!, planeWidth), 0, 0)
    context.drawImage(small.canvas, 0, 0, WIDTH, HEIGHT)
  }
  const size = { frames: FRAMES, fps: FPS, width: WIDTH, height: HEIGHT }
  return URL.createObjectURL(await createTestFilm({ ...size, codec: 'avc', bitrate: 16_000_000, draw }))
}

describe(`${FRAMES} frames of H.264 in ${WIDTH} × ${HEIGHT} at "Standard"`, () => {
  for (const [name, shot] of Object.entries({ orbit: SHOTS.orbit, fastPan: fastPan(FRAMES) })) {
    let url = ''
    // `||=` keeps the first film, so another setup call does not encode it again.
    const setup = async () => void (url ||= await encode(shot))
    const analyze = async () => {
      const reader = new TrackingFrameReader(url, null, FPS)
      // The run reads the reader's size at its start.
      await reader.ready()
      const range = { reader, fps: FPS, startFrame: 0, endFrame: FRAMES - 1 }
      const track = await new CameraAnalysisRun().run({ ...range, method: 'auto', detail: 'standard', turbo: false })
      reader.destroy()
      console.log(name, compareWithTruth(track, shot))
    }
    // One pass without warm-up, since a single analysis is long enough to time.
    bench(name, analyze, { setup, iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 })
  }
})
