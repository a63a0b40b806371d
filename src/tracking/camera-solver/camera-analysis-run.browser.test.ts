/*
 * Runs whole analyses in a browser on a synthetic twelve-frame pan and checks the solved camera,
 * the reported phases, cancellation and the error sentences. A fake reader first decodes and then
 * has to be sought, so one successful run goes through both ways of getting frames. The tests
 * change only the options they need, and the run starts its real worker.
 */
import { expect, it } from 'vitest'
import { type AnalysisFrameReader, CameraAnalysisCanceled, type CameraAnalysisOptions } from './camera-analysis-run.ts'
import { type CameraAnalysisPhase, CameraAnalysisRun } from './camera-analysis-run.ts'
import { compareWithTruth, filmShot, FOCAL_IN_WIDTHS, lumaToImage, SHOTS } from './testing/synthetic-shots.ts'

const [WIDTH, HEIGHT] = [320, 180]
const FIRST = 100
const film = filmShot(SHOTS.tripodPan, 12, [WIDTH, HEIGHT])

/** Like the real one it has a single picture. Its decoder gives up after five frames. */
function createReader(): AnalysisFrameReader {
  const context = new OffscreenCanvas(WIDTH, HEIGHT).getContext('2d')!
  const seekFrame = async (frame: number) => {
    // Source frames begin at 100, so frame 105 is `film[5]`.
    context.putImageData(lumaToImage(film[frame - FIRST]!, WIDTH), 0, 0)
    return context.canvas
  }
  return {
    ...{ width: WIDTH, height: HEIGHT, seekFrame },
    async decodeRange(start, end, _fps, _width, _height, onFrame) {
      // Decoding delivers frames 100 to 104, which leaves 105 to 111 to be sought.
      for (let frame = start; frame <= Math.min(end, start + 4); frame++) await onFrame(frame, await seekFrame(frame))
    },
  }
}

function analyze(changes: Partial<CameraAnalysisOptions>, run = new CameraAnalysisRun()) {
  const range = { fps: 25, startFrame: FIRST, endFrame: FIRST + film.length - 1 }
  const choices = { method: 'auto', detail: 'standard', turbo: false, focal: FOCAL_IN_WIDTHS * WIDTH } as const
  return run.run({ reader: createReader(), ...range, ...choices, ...changes })
}

it('solves the frames that are decoded and those that must be sought, and tells how far it is', async () => {
  const phases: CameraAnalysisPhase[] = []
  const track = await analyze({ onPhase: (phase) => phases.push(phase) })
  expect(track).toMatchObject({ startFrame: FIRST, fps: 25, size: [WIDTH, HEIGHT], method: 'auto' })
  expect(track.frames).toHaveLength(film.length)
  expect(compareWithTruth(track, SHOTS.tripodPan).turnError).toBeLessThan(0.2)
  const solving = phases.findIndex(({ phase }) => phase === 'solving')
  // The first report is never held back, and there is no estimate before three frames are done.
  expect(phases[0]).toEqual({ phase: 'tracking', processed: 1, total: 12, frame: FIRST, etaSeconds: null })
  expect(phases.slice(solving - 1, solving + 2)).toMatchObject([
    { processed: 12, frame: FIRST + 11, etaSeconds: 0 },
    { stage: 'Selecting keyframes', trackCount: expect.any(Number) },
    { stage: 'Selecting keyframes', trackCount: null },
  ])
})

it.each(['tracking', 'solving'])('falls silent when it is canceled while %s', async (when) => {
  const run = new CameraAnalysisRun()
  const heard: string[] = []
  const onPhase = ({ phase }: CameraAnalysisPhase) => {
    heard.push(phase)
    if (phase === when) run.cancel()
  }
  // `decodeRange` still uses its own inner `seekFrame`, so five frames arrive before the first
  // real seek hangs for good. The test can end only if the cancellation does not wait for that
  // seek.
  const hanging = { ...createReader(), seekFrame: () => new Promise<never>(() => {}) }
  const reader = when === 'tracking' ? hanging : createReader()
  await expect(analyze({ reader, onPhase }, run)).rejects.toThrow(CameraAnalysisCanceled)
  // The first report of the canceling phase must also be the last report of all.
  expect(heard.indexOf(when)).toBe(heard.length - 1)
})

/**
 * Nothing is drawn on it, so its luma is 0 everywhere and it has no corners.
 */
const blank = new OffscreenCanvas(8, 8).getContext('2d')!.canvas
const seeking = (seekFrame: AnalysisFrameReader['seekFrame']) => ({
  reader: { ...createReader(), decodeRange: async () => {}, seekFrame },
})

it.each([
  [{ endFrame: FIRST + 1 }, 'The 3D camera tracker needs at least three frames.'],
  [seeking(async () => blank), 'Not enough features were tracked to solve the camera.'],
  [seeking(() => Promise.reject(new Error('Seek failed'))), 'Seek failed'],
])('fails with a sentence: %#', async (changes, sentence) => {
  // An `Error` is compared by its whole message, whereas a string would also match a part of it.
  await expect(analyze(changes)).rejects.toThrow(new Error(sentence))
})
