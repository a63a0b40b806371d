import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, VideoSampleSink } from 'mediabunny'
import { describe, expect, it, vi } from 'vitest'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import { createLayer, createProject, staticProperty } from '../../document/layers/layer-factory.ts'
import { isRenderJobActive } from '../../media/shared/render-jobs.ts'
import { footageFile } from '../../media/testing/footage-files.ts'
import { DEFAULT_OCIO_CONFIG } from '../../render/compositor/color/color-configs.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { effect } from '../../render/testing/layer-effects.ts'
import { box, scene } from '../../render/testing/scene-bench.ts'
import { runExport, type ExportJob } from './export-run.ts'
import { captureCompositionFrame } from './frame-capture.ts'

installEffectCatalogue()

const SIZE = { width: 64, height: 36 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }

/** Red on the left of a blue frame, from the middle of a second on only blue. */
function createJob(change: Partial<ExportJob> = {}): ExportJob {
  const left = box(SIZE, { size: { x: 32, y: 36 }, color: red })
  const comp = { ...scene(64, 36, [{ ...left, outPoint: 0.5 }], { bgColor: blue }), fps: 10, duration: 1 }
  return {
    project: { ...createProject(), compositions: [comp] },
    comp,
    mode: 'video',
    format: 'webm',
    ...SIZE,
    fps: 10,
    range: { start: 0, end: 1 },
    baseName: 'film',
    location: { dirPath: null, pageFolder: null },
    metadata: {},
    guides: null,
    disableEffects: false,
    cache: () => null,
    videoBitrateMbps: 8,
    audioBitrateKbps: 192,
    jpegQuality: 92,
    ...change,
  }
}

const report = { progress: vi.fn<(fraction: number) => void>(), status: () => {}, showFrame: () => {} }
const never = () => new AbortController().signal

async function render(change: Partial<ExportJob>): Promise<Blob> {
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  try {
    return (await runExport(createJob(change), report, never())).download!
  } finally {
    click.mockRestore()
  }
}

/** A plain red frame of a project whose output is a display's. */
function renderForDisplay(display: string, change: Partial<ExportJob>): Promise<Blob> {
  const comp = { ...scene(64, 36, [], { bgColor: red }), fps: 10, duration: 0.1 }
  const settings = { workingSpace: 'ACEScg', display, view: 'Un-tone-mapped' }
  const config = { kind: 'builtin', name: DEFAULT_OCIO_CONFIG } as const
  const colorManagement = { ...settings, enabled: true, config }
  const project = { ...createProject(), compositions: [comp], colorManagement }
  return render({ project, comp, range: { start: 0, end: 0.1 }, ...change })
}

/** The colours on the left and on the right of each frame. */
async function framesOf(film: Blob, row = 18) {
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
  const track = (await input.getPrimaryVideoTrack())!
  const context = new OffscreenCanvas(64, 36).getContext('2d')!
  const frames: { time: number; left: string; right: string }[] = []
  for await (const sample of new VideoSampleSink(track).samples()) {
    sample.draw(context, 0, 0)
    const [left, right] = [10, 54].map((x) => nameOf(context.getImageData(x, row, 1, 1).data))
    frames.push({ time: Math.round(sample.timestamp * 1000), left: left!, right: right! })
    sample.close()
  }
  const soundSeconds = await (await input.getPrimaryAudioTrack())?.computeDuration()
  input.dispose()
  return { frames, soundSeconds }
}

function nameOf([r, g, b]: Uint8ClampedArray): string {
  const isNear = (...color: number[]) => [r, g, b].every((value, index) => Math.abs(value! - color[index]!) < 12)
  if (isNear(255, 0, 0)) return 'red'
  return isNear(0, 0, 255) ? 'blue' : `${r} ${g} ${b}`
}

describe('a film', () => {
  it.each(['webm', 'mp4'] as const)('has every frame in its colours and at its time: %s', async (format) => {
    const draw = vi.spyOn(RenderEngine.prototype, 'render')
    const { frames } = await framesOf(await render({ format }))
    // Nothing moves before and after the cut.
    expect(draw).toHaveBeenCalledTimes(2)
    draw.mockRestore()
    expect(frames).toEqual(
      Array.from({ length: 10 }, (_, index) => ({
        time: index * 100,
        left: index < 5 ? 'red' : 'blue',
        right: 'blue',
      })),
    )
    expect(isRenderJobActive()).toBe(false)
    expect(report.progress).toHaveBeenLastCalledWith(1)
  })

  it('shows thin lines of a composition of odd size as sharp as they are', async () => {
    const line = box(SIZE, { at: { x: 54, y: 0 }, size: { x: 1, y: 35 }, color: { r: 1, g: 1, b: 1, a: 1 } })
    const comp = { ...scene(63, 35, [line], { bgColor: { r: 0, g: 0, b: 0, a: 1 } }), fps: 10, duration: 0.1 }
    const { frames } = await framesOf(await render({ comp, format: 'mp4', range: { start: 0, end: 0.1 } }))
    expect(Number(frames[0]!.right.split(' ')[0])).toBeGreaterThan(230)
  })

  it('of simple pictures has nothing but key frames', async () => {
    const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(await render({ format: 'mp4' })) })
    const sink = new EncodedPacketSink((await input.getPrimaryVideoTrack())!)
    const types = new Set<string>()
    for await (const { type } of sink.packets()) types.add(type)
    expect([...types]).toEqual(['key'])
  })

  it('has its grain from the first frame on, so that a loop does not blink', async () => {
    const size = { width: 320, height: 180 }
    const grain = { ...effect('grain'), params: { intensity: staticProperty(0.15) } }
    const sky = { ...box(size, { size: { x: 320, y: 180 }, color: blue }), effects: [grain] }
    const comp = { ...scene(320, 180, [sky]), fps: 10, duration: 0.3 }
    const film = await render({ comp, ...size, format: 'mp4', range: { start: 0, end: 0.3 } })
    const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
    const sizes: number[] = []
    const sink = new EncodedPacketSink((await input.getPrimaryVideoTrack())!)
    for await (const { byteLength } of sink.packets()) sizes.push(byteLength)
    expect(sizes).toHaveLength(3)
    expect(sizes[0]! / sizes[1]!).toBeCloseTo(1, 0.5)
  })

  it('has one constant rate, which other programs know, however long its range is', async () => {
    const film = await render({ format: 'mp4', fps: 29.97, range: { start: 0, end: 0.4 } })
    const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
    const durations: number[] = []
    const sink = new EncodedPacketSink((await input.getPrimaryVideoTrack())!)
    for await (const { duration } of sink.packets()) durations.push(duration)
    expect(durations).toEqual(Array.from({ length: 12 }, () => 1001 / 30_000))
  })

  it('with guides is the same picture, upright and in the same range', async () => {
    const corner = box(SIZE, { at: { x: -60, y: -60 }, size: { x: 92, y: 76 }, color: red })
    const comp = { ...scene(64, 36, [corner], { bgColor: blue }), fps: 10, duration: 1 }
    const guides = { boundingBoxes: true, motionPaths: false, colorOf: () => '#ffffff', size: 25 }
    const films = []
    for (const each of [null, guides]) {
      const film = await render({ comp, format: 'mp4', guides: each, range: { start: 0, end: 0.1 } })
      const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
      films.push({ ...(await framesOf(film, 2)), space: await (await input.getPrimaryVideoTrack())!.getColorSpace() })
    }
    expect(films[1]).toEqual(films[0])
    expect(films[1]).toMatchObject({ frames: [{ left: 'red' }], space: { fullRange: false, transfer: 'bt709' } })
  })

  it.each([
    ['Display P3', 'mp4', { primaries: 'smpte432', transfer: 'iec61966-2-1', matrix: 'bt709' }, 'red'],
    ['Display P3', 'webm', { primaries: 'smpte432', transfer: 'iec61966-2-1', matrix: 'bt709' }, 'red'],
    ['Rec.1886 Rec.709', 'mp4', { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709' }, 'red'],
    ['Rec.2100-PQ', 'webm', { primaries: 'bt2020', transfer: 'pq', matrix: 'bt2020-ncl' }, /^1\d\d \d \d$/],
  ] as const)('says what its colors are: %s', async (display, format, colors, shown) => {
    for (const guides of [null, { boundingBoxes: true, motionPaths: false, colorOf: () => '#ffffff', size: 25 }]) {
      const film = await renderForDisplay(`${display} - Display`, { format, guides })
      const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
      const track = (await input.getPrimaryVideoTrack())!
      expect(await track.getColorSpace()).toEqual({ ...colors, fullRange: false })
      // Players that believe the frames rather than the file find the same there: 2 is BT.709, 5 BT.2020.
      const { data } = (await new EncodedPacketSink(track).getFirstPacket())!
      const spaceInFrames = format === 'webm' ? data[4]! >> 5 : null
      expect(spaceInFrames).toBe(format === 'webm' ? (colors.matrix === 'bt709' ? 2 : 5) : null)
      const { frames } = await framesOf(film)
      expect(frames[0]!.left).toMatch(shown)
    }
  })

  it('has the composition’s sound, and says when some is missing', async () => {
    const files = [await footageFile('tone.wav'), new File(['no sound'], 'broken')]
    const assets = files.map((file) => ({
      ...{ id: file.name, name: file.name, type: 'audio' as const },
      objectUrl: URL.createObjectURL(file),
    }))
    const { comp } = createJob()
    comp.layers.push(...assets.map(({ id }) => ({ ...createLayer('audio', comp, { assetId: id }), inPoint: 0.2 })))
    const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
    const range = { start: 0.3, end: 0.8 }
    const job = createJob({ comp, format: 'mp4', mode: 'video-audio', range, fps: 5 })
    job.project = { ...job.project, compositions: [comp], assets }
    report.progress.mockClear()
    const { download, message } = await runExport(job, report, never())
    click.mockRestore()
    const { frames, soundSeconds } = await framesOf(download!)
    expect([soundSeconds, frames.map(({ left }) => left)]).toEqual([expect.closeTo(0.5), ['red', 'blue', 'blue']])
    // Nothing but frames counts, or nobody could tell from it how long the rest takes.
    const counts = report.progress.mock.calls.map(([fraction]) => 5 * fraction)
    expect([...new Set(counts)]).toEqual([0, 1, 2, 3, 4, 5].map((count) => expect.closeTo(count)))
    expect(message).toContain('1 missing')
  })

  it('without effects has none on its sound either', async () => {
    const file = await footageFile('tone.wav')
    const asset = { id: 'tone', name: 'tone', type: 'audio' as const, objectUrl: URL.createObjectURL(file) }
    const { comp } = createJob()
    const quieter = { ...effect('audio-bass-treble'), params: { outputGain: staticProperty(-24) } }
    comp.layers = [{ ...createLayer('audio', comp, { assetId: 'tone' }), effects: [quieter] }]
    const project = { ...createProject(), compositions: [comp], assets: [asset] }
    const peaks: number[] = []
    for (const disableEffects of [false, true]) {
      const film = await render({ project, comp, disableEffects, mode: 'video-audio', range: { start: 0, end: 0.5 } })
      const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(await film.arrayBuffer())
      peaks.push(Math.max(...sound.getChannelData(0)))
    }
    expect(peaks[1]! / peaks[0]!).toBeGreaterThan(10)
  })

  it('written by the host leaves nothing when it is canceled or the disk is full', async () => {
    const stop = new AbortController()
    const abortFileStream = vi.fn<() => Promise<{ ok: boolean }>>(async () => ({ ok: true }))
    const openFileStream = async () => ({ ok: true, id: 1 })
    const location = { dirPath: '/films', pageFolder: null }
    globalThis.quorvel = createFakeDesktopBridge({ openFileStream, abortFileStream }).bridge
    const progress = (fraction: number) => fraction > 0.4 && stop.abort()
    const canceled = runExport(createJob({ location }), { ...report, progress }, stop.signal)
    await expect(canceled).rejects.toThrow('Render canceled')

    const writeFileStream = async () => ({ ok: false, code: 'ENOSPC' })
    globalThis.quorvel = createFakeDesktopBridge({ openFileStream, abortFileStream, writeFileStream }).bridge
    await expect(runExport(createJob({ location }), report, never())).rejects.toThrow(
      "Couldn't write render to disk (ENOSPC). The disk is full.",
    )
    expect(abortFileStream).toHaveBeenCalledTimes(2)
    globalThis.quorvel = undefined
  })
})

it.each(['png', 'jpg'] as const)('writes a sequence as one file a frame: %s', async (format) => {
  const files: [path: string, data: Blob][] = []
  const saveBinaryFile = async (folder: string, name: string, data: Uint8Array<ArrayBuffer>) => {
    files.push([`${folder}/${name}`, new Blob([data])])
    return { ok: true, path: `${folder}/${name}` }
  }
  const fileExists = async (_folder: string, name: string) => name === 'film_0005.png'
  globalThis.quorvel = createFakeDesktopBridge({ saveBinaryFile, fileExists }).bridge
  const location = { dirPath: '/films', pageFolder: null }
  const job = createJob({ format, location, range: { start: 0.3, end: 0.7 } })
  const { savedPath, message } = await runExport(job, report, never())
  expect(savedPath).toBe('/films/film')
  expect(message.includes('an earlier, longer render are still in the folder')).toBe(format === 'png')
  globalThis.quorvel = undefined
  const context = new OffscreenCanvas(64, 36).getContext('2d')!
  const shown: unknown[] = []
  for (const [path, file] of files) {
    context.drawImage(await createImageBitmap(file), 0, 0)
    shown.push([path, nameOf(context.getImageData(10, 18, 1, 1).data)])
  }
  expect(shown).toEqual(
    ['red', 'red', 'blue', 'blue'].map((color, index) => [`/films/film/film_000${index + 1}.${format}`, color]),
  )
})

it('asks for a smaller size when the graphics card has no room for the frames, or only for a part of each', async () => {
  const context = WebGL2RenderingContext.prototype
  const width = vi.spyOn(context, 'drawingBufferWidth', 'get').mockReturnValue(32)
  await expect(render({ format: 'png' })).rejects.toThrow('Choose a smaller resolution')
  width.mockRestore()

  const losing = vi.spyOn(context, 'createProgram').mockImplementation(function (this: WebGL2RenderingContext) {
    this.getExtension('WEBGL_lose_context')?.loseContext()
    return null as unknown as WebGLProgram
  })
  await expect(render({ format: 'png' })).rejects.toThrow('Choose a smaller resolution')
  losing.mockRestore()
})

it('takes back the frames of a canceled sequence, also the one that was being written', async () => {
  const stop = new AbortController()
  const files = new Set<string>()
  const saveBinaryFile = async (folder: string, name: string) => {
    if (files.size === 2) stop.abort()
    await new Promise((resolve) => setTimeout(resolve, 50))
    files.add(name)
    return { ok: true, path: `${folder}/${name}` }
  }
  const discardFiles = async (_folder: string, names: readonly string[]) => {
    for (const name of names) files.delete(name)
    return 1
  }
  globalThis.quorvel = createFakeDesktopBridge({ saveBinaryFile, discardFiles }).bridge
  const job = createJob({ format: 'png', location: { dirPath: '/films', pageFolder: null } })
  await expect(runExport(job, report, stop.signal)).rejects.toMatchObject({ replacedFrames: 1 })
  globalThis.quorvel = undefined
  expect([...files]).toEqual([])
})

it('writes frames that say what their colors are', async () => {
  const files: Blob[] = []
  const saveBinaryFile = async (_folder: string, path: string, data: Uint8Array<ArrayBuffer>) => {
    files.push(new Blob([data]))
    return { ok: true, path }
  }
  globalThis.quorvel = createFakeDesktopBridge({ saveBinaryFile }).bridge
  const location = { dirPath: '/films', pageFolder: null }
  for (const format of ['png', 'jpg'] as const) await renderForDisplay('Display P3 - Display', { format, location })
  for (const format of ['png', 'jpg'] as const) await renderForDisplay('Rec.2100-PQ - Display', { format, location })
  globalThis.quorvel = undefined
  // A JPG file can't say this, and must not say anything else.
  const hasProfile = await Promise.all(files.map(async (file) => (await file.text()).includes('ICC_PROFILE')))
  expect([hasProfile[1], hasProfile[3]]).toEqual([true, false])
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  const shown: string[] = []
  for (const file of files) {
    context.drawImage(await createImageBitmap(file), 0, 0)
    shown.push(nameOf(context.getImageData(0, 0, 1, 1).data))
  }
  expect(shown.slice(0, 3)).toEqual(['red', 'red', expect.stringMatching(/^1\d\d \d \d$/)])
})

it('writes silence as sound', async () => {
  const sound = await render({ mode: 'audio', format: 'wav', range: { start: 0, end: 0.5 } })
  expect([sound.type, sound.size]).toEqual(['audio/wav', expect.closeTo(24_000 * 4, -3)])
})

it.each(['Miller', 'Müller 日本'])('keeps the artist %s in a sound file', async (artist) => {
  const sound = await render({ mode: 'audio', format: 'wav', metadata: { artist } })
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(sound) })
  expect(await input.getMetadataTags()).toMatchObject({ artist })
})

it.each(['mp4', 'mov'] as const)('describes a film where players look for it: %s', async (format) => {
  const description = 'Opening 日本'
  const film = await render({ format, metadata: { description }, range: { start: 0, end: 0.1 } })
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
  expect(await input.getMetadataTags()).toMatchObject({ description, raw: { desc: expect.anything() } })
})

it('captures a frame in the size asked for', async () => {
  const { project, comp } = createJob()
  const { position } = comp.layers[0]!.transform
  position.value = { ...position.value, y: position.value.y - 18 }
  await expect(captureCompositionFrame(project, comp, 0, 32, AbortSignal.abort())).rejects.toThrow('abort')
  const { base64, width, height } = await captureCompositionFrame(project, comp, 0, 32)
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob())
  const context = new OffscreenCanvas(32, 18).getContext('2d')!
  context.drawImage(image, 0, 0)
  const [top, bottom] = [5, 13].map((y) => nameOf(context.getImageData(5, y, 1, 1).data))
  expect([width, height, top, bottom]).toEqual([32, 18, 'red', 'blue'])
})
