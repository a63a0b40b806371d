/*
 * Runs whole exports in the browser and decodes the resulting films to see which picture and which
 * sound landed where. The test films give each frame its own gray, so a brightness identifies a
 * frame, and their tones mark moments in the sound. One helper builds a short composition and
 * exports it; the tests differ in the layers and media they pass in. The last test checks the
 * decoding of sound alone, without an export.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Asset } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { VideoSourceManager } from '../../media/frames/video-source-manager.ts'
import { footageFile } from '../../media/testing/footage-files.ts'
import { createTestFilm, grayOfFrame, readTestFilm } from '../../media/testing/test-film.ts'
import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'
import { film, filmAsset } from '../../render/testing/film-bench.ts'
import { scene } from '../../render/testing/scene-bench.ts'
import { decodeAudioUrl } from '../audio/audio-buffers.ts'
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
  const objectUrl = URL.createObjectURL(footage)
  const layer = film(SIZE, 'clip', { inPoint, outPoint: 1.5, video: { startTime } })
  const { download } = await render([layer], [filmAsset('clip', { ...SIZE, objectUrl, duration: 2 })], fps)
  // The address must stay valid until the export has finished, because the layer's media is read
  // through it.
  URL.revokeObjectURL(objectUrl)
  return readTestFilm(download!)
}

function render(layers: Layer[], assets: Asset[], fps: number) {
  // The manager is handed over directly instead of through the lazy loader. It has to be set
  // before the export starts.
  setVideoSourceLoader(async () => (options) => new VideoSourceManager(options))
  // A click on a link would start a real download; the tests take the film from the export's
  // result instead.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const comp = scene(SIZE.width, SIZE.height, layers, { bgColor: black, fps, duration: 2 })
  const job: ExportJob = {
    ...{ comp, fps, ...SIZE, mode: 'video-audio', format: 'mp4', baseName: 'film', metadata: {}, guides: null },
    project: { ...createProject(), compositions: [comp], assets },
    range: { start: 0, end: 2 },
    location: { dirPath: null, pageFolder: null },
    disableEffects: false,
    cache: () => null,
    ...{ videoBitrateMbps: 8, audioBitrateKbps: 192, jpegQuality: 92 },
  }
  const report = { progress: () => {}, status: () => {}, showFrame: () => {} }
  // The signal comes from a controller nobody keeps, so this export can't be aborted.
  return runExport(job, report, new AbortController().signal)
}

it.each<Placed>([
  { fps: 25, inPoint: 0.2, startTime: 0.12 },
  { fps: 30, inPoint: 0.1, startTime: 0 },
])('footage has its exact frame in every frame of a render, in step with its sound: %o', async (placed) => {
  const { fps, inPoint, startTime } = placed
  const { frames, tones } = await renderFootage(await createTestFilm({ frames: 50, tones: [0.2, 1] }), placed)
  const shown = Array.from({ length: 2 * fps }, (_, index) => {
    const time = index / fps
    // The margins settle times that fall on a border despite rounding: the in point belongs to the
    // clip, the out point at 1.5 s doesn't.
    const isThere = time > inPoint - 1e-6 && time < 1.5 - 1e-6
    // The film runs at 25 fps. With an in point of 0.2 and a start time of 0.12, the output frame
    // at 0.2 s shows film frame floor(0.12 * 25 + 0.0001) = 3. The small addition keeps a product
    // just below 3 from falling to 2. Outside the clip the black background has gray 0.
    const gray = isThere ? grayOfFrame(Math.floor((time - inPoint + startTime) * 25 + 1e-4)) : 0
    // A precision of -1 allows a difference of less than 5, which leaves room for lossy encoding.
    return [Math.round(time * 1000), expect.closeTo(gray, -1)]
  })
  expect(frames).toEqual(shown)
  // The sound moves with the picture: (0.2 - 0.12) * 1000 = 80 ms, so the tones at 200 and 1000 ms
  // are expected at 280 and 1080, within about 1.6 ms.
  const shift = (inPoint - startTime) * 1000
  expect(tones).toEqual([200, 1000].map((time) => expect.closeTo(time + shift, -0.5)))
})

it('a render shows what can be read, and says how many frames lack which media and which fonts were replaced', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const still = await footageFile('still.png')
  const urlOf = (...parts: Blob[]) => URL.createObjectURL(new Blob(parts))
  // The middle picture of the sequence has no bytes, so one of its three frames can't be shown.
  const sequence = { fps: 5, sizes: [still.size, 0, still.size], mime: 'image/png' }
  const assets = [
    filmAsset('good', { ...SIZE, objectUrl: urlOf(await createTestFilm({ frames: 10, fps: 5 })) }),
    filmAsset('undecodable', { objectUrl: urlOf(await footageFile('mpeg2-sound.mov')) }),
    filmAsset('offline', { objectUrl: undefined }),
    filmAsset('frames', { objectUrl: urlOf(still, still), sequence }),
    filmAsset('cut', { type: 'image', objectUrl: urlOf(still.slice(0, 60)) }),
  ]
  const title = createLayer('text', scene(64, 32, []))
  if (title.props.type === 'text') title.props.text.fontFamily = 'Nowhere Sans'
  // Turns frame numbers at 5 fps into times, with the end excluded: 3 and 5 cover frames 3 and 4.
  const frames = (first: number, end: number) => ({ inPoint: first / 5, outPoint: end / 5 })
  const layers = [
    film(SIZE, 'frames', frames(0, 3)),
    film(SIZE, 'undecodable', frames(3, 5)),
    film(SIZE, 'offline', frames(5, 6)),
    { ...createLayer('image', scene(64, 32, []), { assetId: 'cut' }), ...frames(6, 9) },
    film(SIZE, 'good'),
    title,
  ]
  const { message, download } = await render(layers, assets, 5)
  // The seven are one frame of the sequence, two of the undecodable film, one offline and three of
  // the cut image.
  expect(message).toContain('7 frame(s) lack media that did not load: frames, undecodable, offline, cut')
  expect(message).toContain('Missing fonts were replaced: Nowhere Sans')
  const grays = (await readTestFilm(download!)).frames.map(([, gray]) => gray)
  // From frame 3 on, the layers with broken media must let the good film show through. The first
  // three frames are left out because the sequence covers them.
  expect(grays.slice(3)).toEqual([3, 4, 5, 6, 7, 8, 9].map((index) => expect.closeTo(grayOfFrame(index), -1)))
})

it.each(['h264-aac.mp4', 'h264-aac.mkv', 'vp9-opus.webm', 'animation-alpha-sound.mov', 'center-of-7.1.flac'])(
  'the tone of %s is heard when its frame is shown',
  async (name) => {
    const sound = (await decodeAudioUrl(URL.createObjectURL(await footageFile(name))))!
    // The first sample louder than 0.1 marks the start of the tone. In silence findIndex gives -1,
    // a time near 0, which also fails the check against 0.2 s.
    const start = sound.getChannelData(0).findIndex((sample) => Math.abs(sample) > 0.1) / sound.sampleRate
    expect(Math.abs(start - 0.2)).toBeLessThan(0.008)
  },
)
