/*
 * Checks the frame manager and its demuxed reader in a real browser, on small films and pictures
 * whose gray level tells which frame is shown. Each case makes its media as a blob, turns it into
 * an object URL, seeks to a time and compares the gray, the stamp or the null that comes back.
 * Managers and URLs are collected in two arrays and released after each test, while readers made
 * directly are destroyed in the test itself. Films come first, then idle closing and unreadable
 * input, then image sequences, and last a hand-built QuickTime file.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { SequenceInfo } from '../../document/records/document-types.ts'
import { importNotices } from '../import/import-notices.ts'
import { createExr } from '../testing/test-exr.ts'
import { createTestFilm, damageFrames, grayOf, grayOfFrame, pngOfGray } from '../testing/test-film.ts'
import { DemuxedFrameReader } from './demuxed-frame-reader.ts'
import { drawableSize } from './drawable.ts'
import { readQuickTimeSampleTable } from './quicktime-table.ts'
import { VideoSourceManager } from './video-source-manager.ts'

const urls: string[] = []
const managers: VideoSourceManager[] = []
const urlOf = (blob: Blob) => {
  const url = URL.createObjectURL(blob)
  urls.push(url)
  return url
}
const createManager = () => {
  const manager = new VideoSourceManager()
  managers.push(manager)
  return manager
}
// `splice(0)` empties each array as it hands over the contents, so nothing is released twice.
// Managers go first, because their entries may still read from the URLs.
afterEach(() => {
  for (const manager of managers.splice(0)) manager.destroy()
  for (const url of urls.splice(0)) URL.revokeObjectURL(url)
})

/**
 * A precision of -0.8 allows a difference below 10^0.8 / 2, about 3.15 gray levels. That leaves
 * room for lossy coding, provided neighbouring frames lie further apart than this.
 */
const closeTo = (index: number) => expect.closeTo(grayOfFrame(index), -0.8)

describe('a film', () => {
  it('gives exactly the frame of a time, forwards, backwards and past its end', async () => {
    const { reader, index: frames } = await DemuxedFrameReader.probe(urlOf(await createTestFilm({ frames: 30 })))
    expect(frames!.times).toHaveLength(30)
    // At 25 frames a second, 0.5 s is position 12.5 and so still frame 12, while 0.52 s is exactly
    // where frame 13 begins. The steps go forwards, back and far past the end, and 99 comes twice
    // to ask for the frame that is already there.
    for (const [time, index] of [
      [0, 0],
      [0.5, 12],
      [0.52, 13],
      [0.2, 5],
      [99, 29],
      [99, 29],
      [0.0401, 1],
    ] as const) {
      expect(await reader!.frameAt(time)).toBe(true)
      // The time is compared along with the gray so that a failure names the step of the loop.
      expect([time, grayOf(reader!.frame!)]).toEqual([time, closeTo(index)])
    }
    reader!.destroy()
    // After `destroy` the reader must hold no frame and answer false instead of throwing, since a
    // seek may still come in late.
    expect([reader!.frame, await reader!.frameAt(0)]).toEqual([null, false])
  })

  it('is decoded once a group of frames on the way back, and hardly again to and fro', async () => {
    const { reader } = await DemuxedFrameReader.probe(urlOf(await createTestFilm({ frames: 30 })))
    const decoding = vi.spyOn(VideoDecoder.prototype, 'decode')
    onTestFinished(() => decoding.mockRestore())
    // All 30 frames are asked for backwards, then seven more in jumps within and between groups.
    const order = [...Array.from({ length: 30 }, (_, step) => 29 - step), 7, 4, 8, 5, 9, 29, 28]
    for (const frame of order) {
      expect(await reader!.frameAt(frame / 25)).toBe(true)
      expect([frame, grayOf(reader!.frame!)]).toEqual([frame, closeTo(frame)])
    }
    // Those 37 requests may cost fewer than 100 decoded packets. Starting again at the keyframe
    // for each would cost far more: a group of ten read backwards takes 10 + 9 + … + 1 = 55
    // packets, so three groups take 165.
    expect(decoding.mock.calls.length).toBeLessThan(100)
    reader!.destroy()
  })

  it('shows a frame far behind its keyframe however slowly it is decoded', async () => {
    // Moves the faked clock on by a second before it hands over each frame, so that decoding seems
    // slow without any real waiting.
    class SlowDecoder extends VideoDecoder {
      constructor({ output, error }: VideoDecoderInit) {
        const decoded = (frame: VideoFrame) => {
          vi.advanceTimersByTime(1000)
          output(frame)
        }
        super({ output: decoded, error })
      }
    }
    vi.stubGlobal('VideoDecoder', SlowDecoder)
    onTestFinished(() => void vi.unstubAllGlobals())
    const { reader } = await DemuxedFrameReader.probe(urlOf(await createTestFilm({ frames: 10 })))
    // Faked only after the probe, which runs on real timers. Frame 9 then arrives after about ten
    // seconds of faked time, so a limit on the whole wait would run out, while one that starts
    // anew with each frame would not.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    expect(await reader!.frameAt(0.36)).toBe(true)
    expect(grayOf(reader!.frame!)).toEqual(closeTo(9))
    reader!.destroy()
  })

  it('shows the nearest whole frame where it is damaged, from wherever one comes', async () => {
    const film = await createTestFilm({ frames: 40 })
    const url = urlOf(await damageFrames(film, (index) => index === 0 || index === 20 || index === 33))
    const frames = [0, 9, 10, 19, 20, 29, 32, 33, 39]
    // What is shown for each entry of `frames`. Damage at 0 spoils its group up to 9, so the first
    // whole frame, 10, stands in. After that an earlier frame is preferred to a later one: 29
    // shows 19, although 30 is nearer.
    const shown = [10, 10, 10, 19, 19, 19, 32, 32, 32]
    // A new reader for each direction, so that the answer can't depend on frames kept from the
    // other one.
    for (const order of [frames, frames.toReversed()]) {
      const { reader } = await DemuxedFrameReader.probe(url)
      for (const frame of order) {
        expect(await reader!.frameAt(frame / 25)).toBe(true)
        expect([frame, grayOf(reader!.frame!)]).toEqual([frame, closeTo(shown[frames.indexOf(frame)]!)])
      }
      reader!.destroy()
    }
  })

  it('stands upright when it was recorded lying', async () => {
    const film = await createTestFilm({ frames: 3, rotation: 90 })
    const { reader } = await DemuxedFrameReader.probe(urlOf(film))
    await reader!.frameAt(0)
    expect(drawableSize(reader!.frame!)).toEqual({ width: 32, height: 64 })
    reader!.destroy()
  })

  it('keeps its stamp while the frame is the same, and answers seeks in order', async () => {
    const manager = createManager()
    const url = urlOf(await createTestFilm({ frames: 20 }))
    await manager.seekExact('a', url, 0)
    // The first frames may come from the browser's player, until the file's index was read.
    await vi.waitFor(async () => expect(await manager.seekExact('a', url, 0)).toBeInstanceOf(VideoFrame))
    // Taken once the decoded frame is there, because the change from player to reader brings a new
    // stamp of its own.
    const stamp = manager.frameStampOf('a')
    // The three seeks are started without waiting. Gray and stamp are read as each one resolves,
    // before the queue begins the next.
    const shown = [0.01, 0.4, 0.2].map((time) =>
      manager.seekExact('a', url, time).then((frame) => [grayOf(frame!), manager.frameStampOf('a') === stamp]),
    )
    expect(await Promise.all(shown)).toEqual([
      [closeTo(0), true],
      [closeTo(10), false],
      [closeTo(5), false],
    ])
    // `evict` runs before the queued seek has begun. The seek then finds another epoch and gives
    // null without opening the film again, so no key is left.
    const late = manager.seekExact('a', url, 0.6)
    manager.evict('a')
    expect(await late).toBeNull()
    expect(manager.assetIds()).toEqual([])
  })

  it('gives an export exact frames from the first on, and says of others that better ones may come', async () => {
    const url = urlOf(await createTestFilm({ frames: 30 }))
    const exact = createManager()
    // Flow is off here, yet the mode `export` alone makes the manager wait for the index, so the
    // very first answer is a decoded frame and not the player.
    const flow = { enabled: false, engine: 'fast', mode: 'export' } as const
    expect(await exact.seekExact('a', url, 0.52, undefined, flow)).toBeInstanceOf(VideoFrame)
    const quick = createManager()
    // Asked again without a pause, it would never get to read the file.
    await vi.waitFor(async () => {
      const frame = await quick.seekExact('a', url, 0.52)
      expect([quick.isFrameIncomplete('a'), grayOf(frame!)]).toEqual([false, closeTo(13)])
    })
  })

  it('has frames between its frames, and refuses what it can’t interpolate only in an export', async () => {
    const manager = createManager()
    const url = urlOf(await createTestFilm({ frames: 20, fps: 10 }))
    const flow = { enabled: true, engine: 'blend', mode: 'export' } as const
    // At 10 frames a second, 0.35 s lies halfway between frames 3 and 4, so the blend has the gray
    // of 3.5. A precision of -1 allows a difference below 5.
    expect(grayOf((await manager.seekExact('a', url, 0.35, undefined, flow))!)).toBeCloseTo(grayOfFrame(3.5), -1)
    const refused = { ...flow, unsupported: 'No' }
    await expect(manager.seekExact('a', url, 0.35, undefined, refused)).rejects.toThrow('Optical Flow: No')
    // The same refusal while scrubbing gives the film's own frame, marks it incomplete and leaves
    // a notice for the user.
    expect(await manager.seekExact('a', url, 0.35, undefined, { ...refused, mode: 'scrub' })).not.toBeNull()
    expect(manager.isFrameIncomplete('a')).toBe(true)
    expect(importNotices.get().notice!.text).toMatch(/^No\. Its own frames are shown/)
  })
})

it('lets go of films that are no longer asked for when another opens', async () => {
  const manager = createManager()
  const url = urlOf(await createTestFilm({ frames: 3 }))
  // Idle time is measured on this clock, so a minute passes at once.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const openAfter = async (seconds: number, key: string) => {
    clock.mockReturnValue(seconds * 1000)
    await manager.seekExact(key, url, 0)
    return manager.assetIds()
  }
  try {
    // Films are closed only when another opens. At 40 s nothing opens, so `a` stays although it
    // has been idle for 40 s; at 60 s `c` opens and `a` goes, while `b`, idle for 20 s, stays. At
    // 99 s both `b` and `c` have been idle for at least 39 s and go.
    expect(await openAfter(0, 'a')).toEqual(['a'])
    expect(await openAfter(20, 'b')).toEqual(['a', 'b'])
    expect(await openAfter(40, 'b')).toEqual(['a', 'b'])
    expect(await openAfter(60, 'c')).toEqual(['b', 'c'])
    expect(await openAfter(99, 'a')).toEqual(['a'])
    expect(manager.get('a')).not.toBeNull()
  } finally {
    clock.mockRestore()
  }
})

it('a damaged film has no frames, and nobody waits for them', async () => {
  const manager = createManager()
  const url = urlOf(new Blob(['not a film'], { type: 'video/mp4' }))
  for (const time of [0, 1]) {
    expect(await manager.seekExact('a', url, time)).toBeNull()
    // The null is final, so the answer isn't incomplete, and it has a stamp like any other.
    expect([manager.isFrameIncomplete('a'), manager.frameStampOf('a')]).toEqual([false, expect.any(Number)])
  }
})

it('an image sequence is read frame by frame, and follows its frame rate', async () => {
  const frames = await Promise.all([10, 100, 200].map(pngOfGray))
  const url = urlOf(new Blob(frames))
  const sequence: SequenceInfo = { fps: 10, sizes: frames.map(({ size }) => size), mime: 'image/png' }
  const manager = createManager()
  // The rate is given with each seek, and the open entry takes it over without being opened again.
  const grayAt = async (time: number, fps = 10) =>
    grayOf((await manager.seekExact('a', url, time, { ...sequence, fps }))!)
  const added = vi.spyOn(AbortSignal.prototype, 'addEventListener')
  const removed = vi.spyOn(AbortSignal.prototype, 'removeEventListener')
  // At 10 frames a second, times outside the sequence are held to its first and last picture, and
  // 0.099996 already counts as 0.1. At 5 a second, 0.1 is only halfway through the first picture.
  expect([await grayAt(-1), await grayAt(0.099996), await grayAt(9), await grayAt(0.1, 5)]).toEqual([10, 100, 200, 10])
  // A signal that is still listened to is never let go.
  expect(removed.mock.calls).toHaveLength(added.mock.calls.length)
  // Without this, a run that never listened to a signal would pass with 0 equal to 0.
  expect(added).toHaveBeenCalled()
  added.mockRestore()
  removed.mockRestore()
  const others = await Promise.all(
    [createManager(), createManager()].map(async (other) => {
      await other.seekExact('a', url, 0, sequence)
      return other.frameStampOf('a')
    }),
  )
  // Stamps are unique across managers, so one that reads from two of them can't take their frames
  // for the same.
  expect(others[0]).not.toBe(others[1])

  // Two pieces of five bytes cut a PNG apart where no picture can be decoded. The answer is null,
  // not a rejected promise.
  const broken = { ...sequence, sizes: [5, 5], mime: 'image/png' }
  expect(await createManager().seekExact('b', url, 0, broken)).toBeNull()
})

it('between the pictures of a sequence, those that it lacks are bridged', async () => {
  const frames = [await pngOfGray(50), new Blob(), await pngOfGray(150)]
  const sequence: SequenceInfo = { fps: 10, sizes: frames.map(({ size }) => size), mime: 'image/png' }
  const flow = { enabled: true, engine: 'blend', mode: 'export' } as const
  const [manager, url] = [createManager(), urlOf(new Blob(frames))]
  // With the picture at 0.1 s missing, the gap reaches from gray 50 at 0 s to gray 150 at 0.2 s. A
  // quarter of the way gives 75, halfway gives 100.
  for (const [time, gray] of [
    [0.05, 75],
    [0.1, 100],
  ] as const) {
    expect(grayOf((await manager.seekExact('a', url, time, sequence, flow))!)).toBeCloseTo(gray, -1)
  }
})

it('a picture that a sequence of floats lacks is missing, whatever was shown before', async () => {
  const frames = [
    new Blob([createExr({ width: 2, height: 2 })]),
    new Blob(),
    new Blob([createExr({ width: 2, height: 2 })]),
  ]
  const sequence: SequenceInfo = { fps: 10, sizes: frames.map(({ size }) => size), mime: 'image/x-exr' }
  const manager = createManager()
  const url = urlOf(new Blob(frames))
  const isThere = async (time: number) => (await manager.seekExact('a', url, time, sequence)) !== null
  // The seeks begin at a picture that exists, so the second would show it again if the last float
  // frame were kept for a missing one.
  expect([await isThere(0.2), await isThere(0.1), await isThere(0)]).toEqual([true, false, true])
})

describe('a QuickTime file that the browser can’t play', () => {
  // `setUint32` writes the high byte first unless told otherwise, which is the byte order of
  // QuickTime files.
  const u32 = (...values: number[]) => {
    const bytes = new DataView(new ArrayBuffer(values.length * 4))
    values.forEach((value, index) => bytes.setUint32(index * 4, value))
    return new Uint8Array(bytes.buffer)
  }
  const ascii = (text: string) => new TextEncoder().encode(text)
  const box = (type: string, ...parts: Uint8Array<ArrayBuffer>[]) => {
    // The sum starts at 8 because a box counts its own header: four bytes of size and four of
    // type.
    const size = parts.reduce((sum, part) => sum + part.length, 8)
    const whole = new Uint8Array(size)
    whole.set(u32(size))
    whole.set(ascii(type), 4)
    let at = 8
    for (const part of parts) {
      whole.set(part, at)
      at += part.length
    }
    return whole
  }

  /** Uncompressed frames of 2 × 1 pixels, one colour each. */
  function createFilm(grays: readonly number[]) {
    // Six bytes are two pixels of three bytes each, which is also the common sample size in
    // `stsz`.
    const frames = grays.map((gray) => new Uint8Array(6).fill(gray))
    // The data comes first in the file, so the first frame begins at byte 8, right after the box
    // header. The offset in `stco` relies on this order.
    const data = box('mdat', ...frames)
    const entry = new Uint8Array(86)
    entry.set(u32(86))
    entry.set(ascii('raw '), 4)
    // Width 2 and height 1 as 16-bit numbers; the bytes at 82 give a depth of 24 bits.
    entry.set([0, 2, 0, 1], 32)
    entry.set([0, 24], 82)
    // All frames lie in a single chunk and last 100 units each. With the 1000 units a second of
    // `mdhd`, that is 0.1 s a frame.
    const table = box(
      'stbl',
      box('stsd', u32(0, 1), entry),
      box('stsz', u32(0, 6, grays.length)),
      box('stco', u32(0, 1, 8)),
      box('stsc', u32(0, 1, 1, grays.length, 1)),
      box('stts', u32(0, 1, grays.length, 100)),
    )
    const header = box('mdhd', u32(0, 0, 0, 1000, 0, 0))
    // Both tracks share one table, so only the handler type tells sound from pictures.
    const track = (handler: string) =>
      box('trak', box('mdia', header, box('hdlr', u32(0, 0), ascii(handler), u32(0)), box('minf', table)))
    return new Blob([data, box('moov', track('soun'), track('vide'))], { type: 'video/quicktime' })
  }

  it('is shown from its sample table', async () => {
    const film = createFilm([30, 90, 150])
    const table = await readQuickTimeSampleTable(film)
    // The header gives a duration of 0, so the 0.3 s have to come from the sample times: 3 × 100 /
    // 1000.
    expect(table).toMatchObject({ width: 2, height: 1, codec: 'raw', duration: expect.closeTo(0.3) })
    const manager = createManager()
    expect(grayOf((await manager.seekExact('a', urlOf(film), 0.15))!)).toBe(90)
  })

  it('is also shown to those who ask once, when a busy browser refuses it late', async () => {
    const source = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'src')!
    const player = vi.spyOn(HTMLMediaElement.prototype, 'src', 'set').mockImplementation(function (
      this: HTMLMediaElement,
      url,
    ) {
      // Later than the three seconds that a film entry waits for its first data. The first try
      // ends with null while still incomplete, and only a further try meets the player's error and
      // gets the replacement.
      setTimeout(() => source.set!.call(this, url), 3500)
    })
    onTestFinished(() => player.mockRestore())
    expect(grayOf((await createManager().seekPatiently('a', urlOf(createFilm([30])), 0))!)).toBe(30)
  })

  it('has no table when it is damaged', async () => {
    const film = createFilm([30])
    // The last 40 bytes hold the 24 of the `stts` box and part of `stsc`, so the video track is
    // left without its times.
    expect(await readQuickTimeSampleTable(film.slice(0, film.size - 40))).toBeNull()
    expect(await readQuickTimeSampleTable(new Blob(['text']))).toBeNull()
  })
})
