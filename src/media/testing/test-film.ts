import {
  ALL_FORMATS,
  AudioBufferSink,
  AudioBufferSource,
  BlobSource,
  BufferTarget,
  CanvasSource,
  EncodedPacketSink,
  Input,
  Mp4OutputFormat,
  Output,
  VideoSampleSink,
  WebMOutputFormat,
} from 'mediabunny'

/** Frame i of a test film is grey with this brightness, from 0 to 255. */
export const grayOfFrame = (index: number): number => 16 + (index % 12) * 20

interface TestFilm {
  frames: number
  fps?: number
  /** When a frame begins, in seconds; by default they follow at the rate. */
  startOf?: (index: number) => number
  width?: number
  height?: number
  codec?: 'avc' | 'vp8' | 'vp9'
  rotation?: 0 | 90
  /** As recorders write it, which don't know beforehand how long it gets. */
  isRecording?: boolean
  /** When a short tone sounds, in seconds. */
  tones?: readonly number[]
  /** Bits a second. */
  bitrate?: number
  /** Draws over the grey of a frame. */
  draw?: (context: OffscreenCanvasRenderingContext2D, index: number) => void
}

const SAMPLE_RATE = 48_000

/** A small film whose frames can be told apart. */
export async function createTestFilm({
  frames,
  fps = 25,
  startOf = (index) => index / fps,
  width = 64,
  height = 32,
  codec = 'vp9',
  rotation = 0,
  isRecording = false,
  tones,
  bitrate = 1_000_000,
  draw,
}: TestFilm): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const isMp4 = codec === 'avc' || rotation !== 0
  const output = new Output({
    format: isMp4 ? new Mp4OutputFormat() : new WebMOutputFormat({ appendOnly: isRecording }),
    target: new BufferTarget(),
  })
  const source = new CanvasSource(canvas, { codec, bitrate, keyFrameInterval: 0.4 })
  output.addVideoTrack(source, { frameRate: fps, rotation })
  const sound = tones && new AudioBufferSource({ codec: 'opus', bitrate: 192_000 })
  if (sound) output.addAudioTrack(sound)
  await output.start()
  await sound?.add(createTones(frames / fps, tones!))
  sound?.close()
  for (let index = 0; index < frames; index++) {
    const gray = grayOfFrame(index)
    context.fillStyle = `rgb(${gray},${gray},${gray})`
    context.fillRect(0, 0, width, height)
    draw?.(context, index)
    await source.add(startOf(index), 1 / fps)
  }
  await output.finalize()
  return new Blob([output.target.buffer!], { type: isMp4 ? 'video/mp4' : 'video/webm' })
}

/** Overwrites what is stored of some frames. */
export async function damageFrames(film: Blob, isDamaged: (index: number) => boolean): Promise<Blob> {
  const bytes = new Uint8Array(await film.arrayBuffer())
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
  let [index, at] = [0, 0]
  for await (const { data } of new EncodedPacketSink((await input.getPrimaryVideoTrack())!).packets()) {
    while (data.some((byte, offset) => bytes[at + offset] !== byte)) at++
    if (isDamaged(index++)) bytes.fill(0xff, at, at + data.length)
    at += data.length
  }
  input.dispose()
  return new Blob([bytes], { type: film.type })
}

/** The brightness in the middle of a picture. */
export function grayOf(source: CanvasImageSource): number {
  const canvas = new OffscreenCanvas(8, 8)
  const context = canvas.getContext('2d')!
  context.drawImage(source, 0, 0, 8, 8)
  return context.getImageData(4, 4, 1, 1).data[0]!
}

/** A small still. */
export async function pngOfGray(gray: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(4, 4)
  const context = canvas.getContext('2d')!
  context.fillStyle = `rgb(${gray},${gray},${gray})`
  context.fillRect(0, 0, 4, 4)
  return canvas.convertToBlob()
}

function createTones(seconds: number, tones: readonly number[]): AudioBuffer {
  const buffer = new AudioBuffer({ length: Math.round(seconds * SAMPLE_RATE), sampleRate: SAMPLE_RATE })
  const samples = buffer.getChannelData(0)
  for (const time of tones) {
    const start = Math.round(time * SAMPLE_RATE)
    for (let i = 0; i < SAMPLE_RATE / 100; i++) samples[start + i] = Math.sin((2 * Math.PI * i) / 48) / 2
  }
  return buffer
}

/** The brightness of every frame of a film by its time, and when tones begin, both times in milliseconds. */
export async function readTestFilm(film: Blob): Promise<{ frames: [time: number, gray: number][]; tones: number[] }> {
  const input = new Input({ formats: ALL_FORMATS, source: new BlobSource(film) })
  const frames: [number, number][] = []
  for await (const sample of new VideoSampleSink((await input.getPrimaryVideoTrack())!).samples()) {
    const picture = sample.toVideoFrame()
    frames.push([Math.round(sample.timestamp * 1000), grayOf(picture)])
    picture.close()
    sample.close()
  }
  const tones: number[] = []
  const sound = await input.getPrimaryAudioTrack()
  let lastLoud = -Infinity
  if (sound) {
    for await (const { buffer, timestamp } of new AudioBufferSink(sound).buffers()) {
      buffer.getChannelData(0).forEach((sample, index) => {
        if (Math.abs(sample) < 0.1) return
        const time = timestamp + index / buffer.sampleRate
        if (time - lastLoud > 0.05) tones.push(Math.round(time * 1000))
        lastLoud = time
      })
    }
  }
  input.dispose()
  return { frames, tones }
}
