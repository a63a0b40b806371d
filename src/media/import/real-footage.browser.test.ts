/*
 * Sends real media files through the import and the frame decoding of a browser, and compares
 * pixels, lengths, refusals and notices with known values. Most tests import a file, pass its
 * object URL to the source manager and read the frame back through a 2D canvas or a GPU texture.
 * Tests of files that the import would refuse, or that don't need it, make their URLs directly.
 * The store and the source manager are replaced around every test, so none sees what another left
 * behind.
 */
import { ALL_FORMATS, BlobSource, Input, VideoSampleSink } from 'mediabunny'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../base/key-value-store.ts'
import type { DrawableSource, FrameFlowOptions } from '../../render/compositor/engine/video-source-types.ts'
import { decodeImage } from '../../render/compositor/raster/image-decoding.ts'
import { rasterizeSvgImage } from '../../render/compositor/raster/svg-rasterizer.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'
import { uploadImageTexture } from '../../render/gpu/texture-uploads.ts'
import { revokeUnusedAssetUrls } from '../asset-store/asset-media.ts'
import { drawableSize } from '../frames/drawable.ts'
import { readQuickTimeSampleTable } from '../frames/quicktime-table.ts'
import { VideoSourceManager } from '../frames/video-source-manager.ts'
import { footageFile } from '../testing/footage-files.ts'
import { createTestFilm, damageFrames } from '../testing/test-film.ts'
import { importImageSequence, importMediaFile } from './import-media.ts'
import { importNotices } from './import-notices.ts'

/**
 * With flow off, a seek gives the film's own frames, not blended ones. The shutter test at the end
 * spreads this and turns flow on.
 */
const EXACT: FrameFlowOptions = { enabled: false, engine: 'fast', mode: 'export' }
let restoreStore: () => void
let sources: VideoSourceManager
beforeEach(() => {
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  sources = new VideoSourceManager()
})
// The empty set names no asset as still in use, so the URLs made by a test's imports can go.
afterEach(() => {
  sources.destroy()
  restoreStore()
  revokeUnusedAssetUrls(new Set())
})

/**
 * Draws the frame once and returns a reader for single pixels, as red, green, blue and alpha from
 * 0 to 255. The copy stays readable after the next seek.
 */
function pixelsOf(frame: DrawableSource) {
  const { width, height } = drawableSize(frame)
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  context.drawImage(frame, 0, 0)
  return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
}

/** What a pixel of a picture is on the GPU. */
function uploadedPixel(upload: (gl: WebGL2RenderingContext, texture: WebGLTexture) => void, x = 0, y = 0) {
  // One pixel of canvas is enough, because the reading is done from the texture and not from the
  // canvas.
  const gl = createGpuContext(new OffscreenCanvas(1, 1))!
  const texture = gl.createTexture()
  upload(gl, texture)
  // WebGL reads pixels from framebuffers, not from textures, so the texture is attached to one
  // first.
  gl.bindFramebuffer(gl.FRAMEBUFFER, gl.createFramebuffer())
  gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
  const pixel = new Uint8Array(4)
  gl.readPixels(x, y, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel)
  return [...pixel]
}

/**
 * The films carry their frame number as four squares along the top, read at x = 8, 24, 40 and 56,
 * with the lowest bit at the left. In frame 5 the first and third are bright: 1 + 4 = 5.
 */
const numberOfFrame = (pixelAt: ReturnType<typeof pixelsOf>) =>
  [0, 1, 2, 3].reduce((sum, bit) => sum + (pixelAt(8 + 16 * bit, 8)[0]! > 128 ? 1 << bit : 0), 0)

it.each([
  'h264-aac.mp4',
  'h264-aac.mkv',
  'h264-anamorphic.mp4',
  'h264-no-edit-list.mp4',
  'vp9-opus.webm',
  'prores-alpha.mov',
  'prores-anamorphic.mov',
  'prores-601-turned.mov',
  'animation-alpha-sound.mov',
])('%s shows each of its frames at its time, upright and in its colors', async (name) => {
  const asset = (await importMediaFile(await footageFile(name)))!
  // Twelve frames at 30 per second last 0.4 s. The anamorphic and turned films must report the
  // same size as the others, so it is the size as shown, not as stored.
  expect(asset).toMatchObject({ type: 'video', width: 64, height: 32, fps: 30, duration: expect.closeTo(0.4, 5) })
  // A negative precision widens the tolerance: 10^1.2 / 2 lets a value be off by almost 8 levels,
  // room for lossy coding.
  const near = (values: number[]) => values.map((value) => expect.closeTo(value, -1.2))
  // First all frames in order, then jumps back and forth, which must not depend on the frame that
  // was shown before.
  for (const index of [...Array(12).keys(), 2, 11, 5, 0, 8]) {
    const pixelAt = pixelsOf((await sources.seekExact('a', asset.objectUrl!, index / 30, undefined, EXACT))!)
    // The number is read in the upper half, red at the lower left and green at the lower right, so
    // a turned or mirrored picture fails. In the files with alpha the green is half transparent.
    expect([numberOfFrame(pixelAt), pixelAt(16, 24), pixelAt(48, 24), sources.isFrameIncomplete('a')]).toEqual([
      index,
      near([200, 30, 30, 255]),
      near([30, 200, 30, name.includes('alpha') ? 128 : 255]),
      false,
    ])
  }
})

it.each(['prores-blue.mov', 'blue-untagged.mov', 'blue-alpha.webm', 'blue-untagged.mp4', 'blue-untagged.webm'])(
  '%s has as much blue as it was given',
  async (name) => {
    const { objectUrl } = (await importMediaFile(await footageFile(name)))!
    const pixelAt = pixelsOf((await sources.seekExact('a', objectUrl!, 0, undefined, EXACT))!)
    // Allows about 2.5 levels, less than the test above, so that a small shift of blue or yellow
    // already fails.
    const close = (values: number[]) => values.map((value) => expect.closeTo(value, -0.7))
    expect([pixelAt(12, 16), pixelAt(52, 16)]).toEqual([close([0, 87, 184, 255]), close([255, 205, 0, 255])])
  },
)

/** What the browser makes of the white in a corner of frame 1. Older ones show HDR films darker. */
async function shownWhite(film: File): Promise<number> {
  // Decodes with the library and the browser directly, past the source manager, to have a measure
  // that the code under test doesn't influence.
  const track = await new Input({ formats: ALL_FORMATS, source: new BlobSource(film) }).getPrimaryVideoTrack()
  const sample = (await new VideoSampleSink(track!).getSample(1 / 30))!
  const frame = sample.toVideoFrame()
  // The white may be in any corner, depending on whether the browser has turned the frame. The
  // brightest of the four is taken, so this needs no knowledge of the rotation.
  const [right, bottom] = [frame.displayWidth - 8, frame.displayHeight - 8]
  const corners = [[8, 8] as const, [right, 8] as const, [8, bottom] as const, [right, bottom] as const]
  const greens = corners.map(([x, y]) => uploadedPixel((gl, to) => uploadImageTexture(gl, to, frame), x, y)[1]!)
  // The frame is a handle of its own beside the sample, and both hold on to decoded memory until
  // they are closed.
  for (const each of [frame, sample]) each.close()
  return Math.max(...greens)
}

it.each(['hlg-turned.mp4', 'hlg-prores-turned.mov'])(
  '%s is as bright as other HDR films, and upright',
  async (name) => {
    const asset = (await importMediaFile(await footageFile(name)))!
    expect(asset).toMatchObject({ type: 'video', width: 64, height: 32 })
    const frame = (await sources.seekExact('a', asset.objectUrl!, 1 / 30, undefined, EXACT))!
    expect(drawableSize(frame)).toEqual({ width: 64, height: 32 })
    // These are the spots of the four number squares. Frame 1 has only its lowest bit set, so the
    // expected row is white, 0, 0, 0; a turned picture would put the white elsewhere.
    const grays = [8, 24, 40, 56].map((x) => uploadedPixel((gl, to) => uploadImageTexture(gl, to, frame), x, 8)[1])
    // The MP4 is the measure for the ProRes film too, so both must come out equally bright.
    const white = await shownWhite(await footageFile('hlg-turned.mp4'))
    expect(grays).toEqual([white, 0, 0, 0].map((gray) => expect.closeTo(gray, -1.2)))
  },
)

it('a film whose frames are decoded one by one shows the nearest whole one where it is damaged', async () => {
  const film = await footageFile('prores-alpha.mov')
  const bytes = new Uint8Array(await film.arrayBuffer())
  const { samples } = (await readQuickTimeSampleTable(film))!
  // Overwrites the data of frames 0, 1 and 6 and leaves the table that locates them whole, so the
  // film still opens.
  for (const { offset, size } of [0, 1, 6].map((index) => samples[index]!)) bytes.fill(0xff, offset, offset + size)
  const url = URL.createObjectURL(new Blob([bytes]))
  // Pairs of the frame asked for and the one shown. Frames 0 and 1 have no whole one before them
  // and show 2. Frame 6 is as near to 5 as to 7 and takes the earlier, also when it is asked for
  // again after 7.
  for (const [index, shown] of [
    [0, 2],
    [1, 2],
    [5, 5],
    [6, 5],
    [7, 7],
    [6, 5],
  ] as const) {
    const pixelAt = pixelsOf((await sources.seekExact('a', url, index / 30, undefined, EXACT))!)
    expect([index, numberOfFrame(pixelAt)]).toEqual([index, shown])
  }
})

it.each([
  ['mpeg2-sound.mov', 1, 'coded in M2V1'],
  ['mpeg4.avi', 1, 'AVI files are not supported'],
  ['still.tif', 1, 'TIFF files are not supported'],
  ['still.png', 0.7, 'damaged or cut off'],
  ['h264-aac.mp4', 0.5, 'damaged or cut off'],
  ['passes-piz.exr', 0.8, 'damaged or cut off'],
  ['vp9-opus.webm', 0, 'is empty'],
  ['lossless.m4a', 1, 'coded in Apple Lossless, which can’t be decoded here. Convert it to WAV'],
  ['adpcm.wav', 1, 'coded in ADPCM'],
])('%s, or %d of it, is refused with the reason', async (name, part, reason) => {
  const whole = await footageFile(name)
  // With an empty type, the kind of medium has to come from the ending of the name.
  const file = new File([whole.slice(0, whole.size * part)], name, { type: name.endsWith('tif') ? 'image/tiff' : '' })
  await expect(importMediaFile(file)).rejects.toThrow(reason)
})

it.each([
  ['uneven.aac', 6.08],
  ['uneven.mp3', 6.084],
  ['64-bit.wav', 0.4],
])('%s is as long as its sound: %f s', async (name, duration) => {
  // Three digits allow an error of half a millisecond.
  expect(await importMediaFile(await footageFile(name))).toMatchObject({ duration: expect.closeTo(duration, 3) })
})

it('a film is refused when none of its pictures can be decoded, and taken when one can', async () => {
  const film = await createTestFilm({ frames: 20 })
  // Damages all frames but the given one. Without an argument no index equals undefined, so not
  // one is spared.
  const fileWith = async (whole?: number) => new File([await damageFrames(film, (index) => index !== whole)], 'a.webm')
  await expect(importMediaFile(await fileWith())).rejects.toThrow('none of its pictures can be decoded')
  expect(await importMediaFile(await fileWith(10))).toMatchObject({ type: 'video' })
  // The same for a MOV film whose frames are found through its sample table: the table stays, and
  // the data of every sample is overwritten.
  const drawn = await footageFile('prores-alpha.mov')
  const bytes = new Uint8Array(await drawn.arrayBuffer())
  for (const { offset, size } of (await readQuickTimeSampleTable(drawn))!.samples)
    bytes.fill(0xff, offset, offset + size)
  await expect(importMediaFile(new File([bytes], 'a.mov'))).rejects.toThrow('none of its pictures can be decoded')
})

it('says what a file lacks that is imported all the same', async () => {
  const notices: unknown[] = []
  const stop = importNotices.subscribe(({ notice }) => void notices.push(notice?.text))
  const [still, tone] = [await footageFile('still.png'), await footageFile('tone.wav')]
  // The whole tone must add no notice; the halved one and the film with AC3 sound add one each.
  for (const file of [tone, new File([tone.slice(0, tone.size / 2)], 'half.wav'), await footageFile('h264-ac3.mp4')]) {
    await importMediaFile(file)
  }
  // Gaps are measured against the usual step. 08, 09, 10 is complete, and 08, 09, 12 lacks 10 and
  // 11. 01, 03, 05 counts as complete in steps of two, so 01, 03, 07 lacks just 05.
  for (const numbers of [
    ['08', '09', '10'],
    ['08', '09', '12'],
    ['01', '03', '05'],
    ['01', '03', '07'],
  ]) {
    await importImageSequence(
      numbers.map((number) => new File([still], `a${number}.png`)),
      'a',
    )
  }
  stop()
  expect(notices).toEqual([
    '“half.wav” is cut off: only its first 0.2 s are there.',
    expect.stringContaining('will be silent: its sound is coded in AC3'),
    'The sequence lacks 2 frame(s), the first after “a09.png”.',
    'The sequence lacks 1 frame(s), the first after “a03.png”.',
  ])
})

it('names a kind of file by its ending where the contents only tell a guess or a container', async () => {
  // The ending isn't among the known formats, so the type is what makes this an image. The refusal
  // then goes by the ending, as the contents give no name or a vague one.
  const targa = new File([new Uint8Array([0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 24, 0])], 'a.tga', {
    type: 'image/x-tga',
  })
  await expect(importMediaFile(targa)).rejects.toThrow('TGA files are not supported')
})

it('a picture with the gamma tag of sRGB keeps its colors, still and in a sequence', async () => {
  const picture = await footageFile('gamma-tag.png')
  const files = ['01', '02'].map((number) => new File([picture], `a${number}.png`))
  // Both frames are the same picture, so the sequence and the single image below are held to the
  // same exact color, without tolerance.
  const { objectUrl, sequence } = (await importImageSequence(files, 'a'))!
  const frame = await sources.seekExact('a', objectUrl!, 0, sequence, EXACT)
  expect(pixelsOf(frame!)(0, 0)).toEqual([20, 40, 60, 255])
  const still = await decodeImage(URL.createObjectURL(picture), { isExr: false, isHighResolution: false, maxSide: 99 })
  expect(uploadedPixel((gl, texture) => still.upload(gl, texture))).toEqual([20, 40, 60, 255])
})

it('a film’s file that holds only sound becomes sound', async () => {
  // By its ending this file is a video; what the probe finds in it has to override that.
  expect(await importMediaFile(await footageFile('sound-only.mp4'))).toMatchObject({ type: 'audio', hasAudio: true })
})

it('a film whose pictures can’t be decoded has no frames, though its sound plays', async () => {
  // The import refuses this film, so its URL goes straight to the source manager.
  const url = URL.createObjectURL(await footageFile('mpeg2-sound.mov'))
  expect(await sources.seekExact('a', url, 0.1, undefined, EXACT)).toBeNull()
  // Having no picture at all is not the same as showing an incomplete one, hence null with false.
  expect([sources.get('a'), sources.isFrameIncomplete('a')]).toEqual([null, false])
})

it('a drawing with HTML in it has pixels that can be read', async () => {
  // Browsers may mark a canvas as tainted once such content is drawn on it, and getImageData then
  // throws.
  const html = '<foreignObject width="1" height="1"><p xmlns="http://www.w3.org/1999/xhtml"/></foreignObject>'
  const text = `<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"><rect width="4" height="4"/>${html}</svg>`
  const { canvas } = await rasterizeSvgImage(new Blob([text], { type: 'image/svg+xml' }))
  // The point lies outside the drawing's own 4 × 4, so it also shows that the canvas is larger.
  // Beyond a canvas's edge the alpha would be 0, not 255.
  expect(pixelsOf(canvas)(8, 8)).toEqual([0, 0, 0, 255])
})

it('fast flow smears what moves by as much as the shutter is open', async () => {
  const url = URL.createObjectURL(await footageFile('moving-square.mov'))
  async function widthOfSquare(shutterAngle: number) {
    // At 10 frames per second, a shutter angle of 360 stands for a full frame, 0.1 s, and 0 for no
    // exposure time.
    const flow = { ...EXACT, enabled: true, motionBlur: { shutterAngle, quality: 16, fps: 10 } }
    const pixelAt = pixelsOf((await sources.seekExact('a', url, 0.1, undefined, flow))!)
    // Counts the columns of one row that have more than a trace of red, so the faint edges of the
    // smear count as well.
    return [...Array(64).keys()].filter((x) => pixelAt(x, 16)[0]! > 8).length
  }
  // 24 is the square's own width, which a closed shutter must not change. An open one has to add
  // at least 4 columns.
  expect(await widthOfSquare(0)).toBe(24)
  expect(await widthOfSquare(360)).toBeGreaterThanOrEqual(24 + 4)
})
