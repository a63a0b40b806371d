/*
 * Renders films through the user interface and decodes them again, to check each frame and tone
 * against its expected time. The sources are made here: pictures that carry their number as two
 * greys, and a sound with short tones at known frames. The helpers create a composition, import
 * files, add them and render; the film then goes back into the page, whose decoders measure it.
 * Compositions and imported assets gather in the one shared application, so each test uses names
 * of its own.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import { BufferSource, EncodedPacketSink, Input, MP4 } from 'mediabunny'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
beforeAll(async () => void (page = await bench.start()), 120_000)
afterAll(() => bench.close())

/**
 * The decoding function repeats the size and the sample rate as plain numbers, because it runs in
 * the page and cannot see these constants; change them together.
 */
const WIDTH = 64
const HEIGHT = 32
const FPS = 25
const FRAMES = 40
/** Frames with which a tone begins. */
const TONES = [5, 20, 32]
const SAMPLE_RATE = 48_000
let page: Page

/** The number of a frame in two greys: ones of eight on the left, eights on the right. */
const graysOf = (frame: number) => [frame % 8, frame >> 3].map((digit) => 20 + digit * 30)

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data])
  const [size, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  // In a PNG chunk the length counts the data alone, while the checksum covers the type as well.
  size.writeUInt32BE(data.length)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([size, body, check])
}

function numberedPicture(frame: number): Buffer {
  // Frame 13 is 5 ones and 1 eight, which gives the greys 170 and 50. Neighbouring digits lie 30
  // apart, so the tolerance of 10 used later cannot confuse them.
  const [left, right] = graysOf(frame)
  // Every PNG row begins with a filter byte; zero means that the pixels stand unfiltered.
  const row = Buffer.concat([Buffer.alloc(1), Buffer.alloc(WIDTH / 2, left), Buffer.alloc(WIDTH / 2, right)])
  const header = Buffer.alloc(13)
  header.writeUInt32BE(WIDTH)
  header.writeUInt32BE(HEIGHT, 4)
  // Eight bits per sample. The bytes left at zero mean greyscale, the standard compression and
  // filter, and no interlacing.
  header[8] = 8
  const pixels = deflateSync(Buffer.concat(Array.from({ length: HEIGHT }, () => row)))
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))])
}

function tonesAsWav(): Buffer {
  // 48,000 × 40 / 25 = 76,800 samples of two bytes each, after a header of 44 bytes.
  const count = (SAMPLE_RATE * FRAMES) / FPS
  const file = Buffer.alloc(44 + count * 2)
  file.write('RIFF')
  file.writeUInt32LE(36 + count * 2, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  // Two 16-bit fields in one write: format 1, plain PCM, and one channel.
  file.writeUInt32LE(0x10001, 20)
  file.writeUInt32LE(SAMPLE_RATE, 24)
  file.writeUInt32LE(SAMPLE_RATE * 2, 28)
  // Again two fields: two bytes per sample frame and 16 bits per sample.
  file.writeUInt32LE(0x100002, 32)
  file.write('data', 36)
  file.writeUInt32LE(count * 2, 40)
  for (const frame of TONES) {
    const start = (SAMPLE_RATE * frame) / FPS
    // Ten milliseconds of 1 kHz at about half of full volume. The tone of frame 5 begins at sample
    // 9,600, which is 200 ms.
    for (let i = 0; i < 480; i++) file.writeInt16LE(Math.sin((2 * Math.PI * i) / 48) * 16_000, 44 + (start + i) * 2)
  }
  return file
}

const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()

async function type(field: string, text: string) {
  await named(field).click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

async function createComposition(name: string) {
  await named('Create new composition').click()
  await named('Composition name').fill(name)
  await type('Composition width', String(WIDTH))
  await type('Composition height', String(HEIGHT))
  await type('Frame rate', String(FPS))
  // Seconds and frames: 40 − 25 = 15 gives 0:00:01:15. This way of writing it holds for 25 to 49
  // frames.
  await type('Composition duration (', `0:00:01:${FRAMES - FPS}`)
  await page.getByRole('button', { name: 'Create', exact: true }).click()
}

async function importFiles(files: string[]) {
  // The answer is laid out before the click that opens the dialog.
  bench.answerDialog(...files)
  await named('Import media files or projects').click()
}

const importEnded = () => expect.poll(() => named('Import media files or projects').isEnabled()).toBe(true)

async function addToComposition(asset: string) {
  await named(`Asset ${asset}`).waitFor()
  // The asset may be listed while the import still runs; the button is enabled again when it has
  // ended.
  await importEnded()
  await named(`Asset ${asset}`).click()
  await named(`Asset ${asset}`).click({ button: 'right' })
  await page.getByText('Add to Current Comp').click()
}

async function renderAs(name: string): Promise<Buffer> {
  const renders = path.join(bench.folder, 'renders')
  mkdirSync(renders, { recursive: true })
  await page.keyboard.press('Control+m')
  bench.answerDialog(renders)
  await named('Browse output location').click()
  // Rendering before the field shows the chosen folder could write the film elsewhere.
  await expect.poll(() => named('Output location').inputValue()).toMatch(/renders$/)
  await page.getByRole('button', { name: 'Render', exact: true }).click()
  await page.getByText(/^Saved to /).waitFor()
  await named('Close render output').click()
  // The file bears the name of the composition, so the caller must pass that name.
  return readFileSync(path.join(renders, `${name}.mp4`))
}

/** When every frame begins, its two greys, and when tones begin; times in milliseconds. */
async function readFilm(film: Buffer) {
  const input = new Input({ formats: [MP4], source: new BufferSource(film) })
  const track = (await input.getPrimaryVideoTrack())!
  const { codec, description, codedWidth, codedHeight } = (await track.getDecoderConfig())!
  const packets: { type: 'key' | 'delta'; timestamp: number; data: number[] }[] = []
  for await (const { type, timestamp, data } of new EncodedPacketSink(track).packets()) {
    // Arguments of an evaluation are serialised, so bytes travel as plain arrays and become typed
    // arrays again in the page. Seconds become the microseconds that WebCodecs uses.
    packets.push({ type, timestamp: timestamp * 1e6, data: [...data] })
  }
  const config = { codec, codedWidth, codedHeight, description: [...new Uint8Array(description as ArrayBuffer)] }
  return page.evaluate(decodeFilm, { config, packets, film: film.toString('base64') })
}

interface EncodedFilm {
  config: { codec: string; codedWidth?: number; codedHeight?: number; description: number[] }
  packets: { type: 'key' | 'delta'; timestamp: number; data: number[] }[]
  film: string
}

/** Runs in the page, which has decoders. */
async function decodeFilm({ config, packets, film }: EncodedFilm) {
  const context = new OffscreenCanvas(64, 32).getContext('2d', { willReadFrequently: true })!
  const frames: { time: number; grays: number[] }[] = []
  /** Where each frame's middle row first gets bright. */
  const edges: number[] = []
  const decoder = new VideoDecoder({
    output(frame) {
      context.drawImage(frame, 0, 0, 64, 32)
      // The middles of the left and right halves, away from the border that compression blurs. In
      // a grey picture the red channel is enough.
      const grays = [16, 48].map((x) => context.getImageData(x, 16, 1, 1).data[0]!)
      frames.push({ time: Math.round(frame.timestamp / 1000), grays })
      // The row holds four bytes per pixel and only red ones are tested: a first hit at byte 44 is
      // pixel 11. With no bright pixel, −1 becomes −0.25.
      edges.push(context.getImageData(0, 16, 64, 1).data.findIndex((value, at) => at % 4 === 0 && value > 100) / 4)
      // Frames left open hold on to the decoder's memory and can stall it.
      frame.close()
    },
    error: (error) => {
      throw error
    },
  })
  decoder.configure({ ...config, description: Uint8Array.from(config.description) })
  for (const packet of packets) {
    decoder.decode(new EncodedVideoChunk({ ...packet, data: Uint8Array.from(packet.data) }))
  }
  // Resolves when all queued packets have been put out, so the arrays are complete from here on.
  await decoder.flush()
  const contents = Uint8Array.from(atob(film), (letter) => letter.charCodeAt(0))
  // A film without sound that can be decoded yields null and thus an empty list of tones.
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(contents.buffer).catch(() => null)
  const tones: number[] = []
  let lastLoud = -Infinity
  sound?.getChannelData(0).forEach((sample, index) => {
    if (Math.abs(sample) < 0.1) return
    // A sine falls below the threshold at each zero crossing, so a new tone needs more than 2400
    // samples, 50 ms, since the last loud one. Dividing by 48 turns samples into milliseconds.
    if (index - lastLoud > 2400) tones.push(index / 48)
    lastLoud = index
  })
  return { frames, edges, tones }
}

async function expectNumberedFilm(film: Buffer) {
  // closeTo accepts a difference below half of ten to the minus precision. This precision turns
  // that into the given difference: for 10 it is −log10(20), and 20 / 2 = 10.
  const near = (value: number, difference: number) => expect.closeTo(value, -Math.log10(2 * difference))
  const { frames, tones } = await readFilm(film)
  expect(frames).toEqual(
    Array.from({ length: FRAMES }, (_, frame) => ({
      time: (1000 / FPS) * frame,
      grays: graysOf(frame).map((gray) => near(gray, 10)),
    })),
  )
  expect(tones).toEqual(TONES.map((frame) => near((1000 / FPS) * frame, 2)))
}

it('a rendered film has every frame and its sound, and so has one that shows it as footage', async () => {
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))
  const inFolder = (name: string) => path.join(bench.folder, name)
  const pictures = Array.from({ length: FRAMES }, (_, frame) => {
    const file = inFolder(`count_${String(frame).padStart(3, '0')}.png`)
    writeFileSync(file, numberedPicture(frame))
    return file
  })
  writeFileSync(inFolder('tones.wav'), tonesAsWav())

  await createComposition('Counted')
  await importFiles([...pictures, inFolder('tones.wav')])
  await type('Sequence frame rate', String(FPS))
  await page.getByRole('button', { name: 'Confirm' }).click()
  await addToComposition('count')
  await addToComposition('tones')
  const counted = await renderAs('Counted')
  await expectNumberedFilm(counted)

  await createComposition('Footage')
  // The rendered film becomes the source, so a frame lost or shifted on import shows in the second
  // render.
  await importFiles([inFolder('renders/Counted.mp4')])
  await addToComposition('Counted')
  await expectNumberedFilm(await renderAs('Footage'))
  expect(errors).toEqual([])
})

it.each(['Fast', 'Quality (RIFE)'])(
  'optical flow puts what moves between two frames of slow footage: %s',
  async (engine) => {
    // The first word serves as name of the composition and so of the file: “Quality (RIFE)”
    // becomes “Quality”.
    const name = engine.split(' ')[0]!
    await createComposition(name)
    await importFiles([path.resolve('src/media/testing/footage/moving-square.mov')])
    await addToComposition('moving-square')
    await page.getByRole('tab', { name: 'moving-square' }).click()
    await named('Enable Optical Flow').click()
    const choice = page.getByRole('combobox', { name: 'Engine' })
    await choice.click()
    await page.getByRole('option', { name: engine }).click()
    await page.getByRole('tab', { name: 'Project' }).click()
    const { edges } = await readFilm(await renderAs(name))
    // The square moves 80 pixels a second, in ten steps.
    const places = Array.from({ length: 8 }, (_, frame) => expect.closeTo(8 + (80 * frame) / FPS, -0.4))
    // Each frame should bring 3.2 pixels: 8, 11.2, 14.4 and so on, within about 1.26. Footage that
    // merely held its last picture would still show 8 at frame 2 and fail.
    expect(edges.slice(0, 8)).toEqual(places)
  },
)
