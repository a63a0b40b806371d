import { afterEach, expect, it, vi } from 'vitest'
import { createProject } from '../../document/records/layer-factory.ts'
import { createTestFilm, greyOfFrame, readTestFilm } from '../../media/testing/test-film.ts'
import { VideoSourceManager } from '../../media/frames/video-source-manager.ts'
import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'
import { film, filmAsset } from '../../render/testing/film-bench.ts'
import { scene } from '../../render/testing/scene-bench.ts'
import { mixdownCompositionAudio } from '../audio/mixdown.ts'
import { runExport, type ExportJob } from './export-run.ts'

afterEach(() => vi.restoreAllMocks())

const SIZE = { width: 64, height: 32 }
const black = { r: 0, g: 0, b: 0, a: 1 }

interface Placed {
  fps: number
  inPoint: number
  startTime: number
}

async function renderFootage(footage: Blob, { fps, inPoint, startTime }: Placed) {
  setVideoSourceLoader(async () => (options) => new VideoSourceManager(options))
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const objectUrl = URL.createObjectURL(footage)
  const layer = film(SIZE, 'clip', { inPoint, outPoint: 1.5, video: { startTime } })
  const comp = scene(SIZE.width, SIZE.height, [layer], { bgColor: black, fps, duration: 2 })
  const assets = [filmAsset('clip', { ...SIZE, objectUrl, duration: 2 })]
  const job: ExportJob = {
    ...{ comp, fps, ...SIZE, mode: 'video-audio', format: 'mp4', baseName: 'film', metadata: {}, guides: null },
    project: { ...createProject(), compositions: [comp], assets },
    range: { start: 0, end: 2 },
    location: { dirPath: null, pageFolder: null },
    disableEffects: false,
    cache: () => null,
    mixdown: mixdownCompositionAudio,
    ...{ videoBitrateMbps: 8, audioBitrateKbps: 192, jpegQuality: 92 },
  }
  const report = { progress: () => {}, status: () => {}, showFrame: () => {} }
  const { download } = await runExport(job, report, new AbortController().signal)
  URL.revokeObjectURL(objectUrl)
  return readTestFilm(download!)
}

it.each<Placed>([
  { fps: 25, inPoint: 0.2, startTime: 0.12 },
  { fps: 30, inPoint: 0.1, startTime: 0 },
])('footage has its exact frame in every frame of a render, in step with its sound: %o', async (placed) => {
  const { fps, inPoint, startTime } = placed
  const { frames, tones } = await renderFootage(await createTestFilm({ frames: 50, tones: [0.2, 1] }), placed)
  const shown = Array.from({ length: 2 * fps }, (_, index) => {
    const time = index / fps
    const isThere = time > inPoint - 1e-6 && time < 1.5 - 1e-6
    const grey = isThere ? greyOfFrame(Math.floor((time - inPoint + startTime) * 25 + 1e-4)) : 0
    return [Math.round(time * 1000), expect.closeTo(grey, -1)]
  })
  expect(frames).toEqual(shown)
  const shift = (inPoint - startTime) * 1000
  expect(tones).toEqual([200, 1000].map((time) => expect.closeTo(time + shift, -0.5)))
})
