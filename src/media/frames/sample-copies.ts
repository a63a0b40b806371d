import type { VideoSample } from 'mediabunny'
import { widenRange } from './full-range.ts'

type SampleFormat = NonNullable<VideoSample['format']>

async function copySample(sample: VideoSample, format: SampleFormat, isWidened = false): Promise<VideoSample> {
  const { visibleRect, rotation, flip, timestamp, duration } = sample
  const { width, height } = visibleRect
  const data = new Uint8Array(sample.allocationSize())
  const layout = await sample.copyTo(data)
  const colorSpace = sample.colorSpace.toJSON()
  if (isWidened) {
    widenRange({ samples: data, bits: 8, width, height, hasAlpha: true })
    colorSpace.fullRange = true
  }
  const { VideoSample: Sample } = await import('mediabunny')
  return new Sample(data, {
    ...{ format, layout, rotation, flip, timestamp, duration, colorSpace },
    codedWidth: width,
    codedHeight: height,
    displayWidth: sample.displayWidth,
    displayHeight: sample.displayHeight,
  })
}

/** In memory of its own; null when the frame's pixels can't be read. */
export async function copyOfSample(sample: VideoSample): Promise<VideoSample | null> {
  return sample.format && copySample(sample, sample.format)
}

/** Frames of films with transparency are put together by a program. The one given is closed if another takes its place. */
export async function inTrueColors(sample: VideoSample): Promise<VideoSample> {
  if (sample.format !== 'I420A' || sample.colorSpace.fullRange) return sample
  try {
    return await copySample(sample, sample.format, true)
  } finally {
    sample.close()
  }
}
