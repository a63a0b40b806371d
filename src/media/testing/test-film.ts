import { BufferTarget, CanvasSource, Mp4OutputFormat, Output, WebMOutputFormat } from 'mediabunny'

/** Frame i of a test film is grey with this brightness, from 0 to 255. */
export const greyOfFrame = (index: number): number => 16 + (index % 12) * 20

export interface TestFilm {
  frames: number
  fps?: number
  width?: number
  height?: number
  codec?: 'avc' | 'vp8' | 'vp9'
  rotation?: 0 | 90
}

/** A small film whose frames can be told apart. */
export async function createTestFilm({
  frames,
  fps = 25,
  width = 64,
  height = 32,
  codec = 'vp9',
  rotation = 0,
}: TestFilm): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const isMp4 = codec === 'avc' || rotation !== 0
  const output = new Output({
    format: isMp4 ? new Mp4OutputFormat() : new WebMOutputFormat(),
    target: new BufferTarget(),
  })
  const source = new CanvasSource(canvas, { codec, bitrate: 1_000_000, keyFrameInterval: 0.4 })
  output.addVideoTrack(source, { frameRate: fps, rotation })
  await output.start()
  for (let index = 0; index < frames; index++) {
    const grey = greyOfFrame(index)
    context.fillStyle = `rgb(${grey},${grey},${grey})`
    context.fillRect(0, 0, width, height)
    await source.add(index / fps, 1 / fps)
  }
  await output.finalize()
  return new Blob([output.target.buffer!], { type: isMp4 ? 'video/mp4' : 'video/webm' })
}

/** The brightness in the middle of a picture. */
export function greyOf(source: CanvasImageSource): number {
  const canvas = new OffscreenCanvas(8, 8)
  const context = canvas.getContext('2d')!
  context.drawImage(source, 0, 0, 8, 8)
  return context.getImageData(4, 4, 1, 1).data[0]!
}
