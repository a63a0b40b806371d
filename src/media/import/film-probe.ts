import type { Input, InputVideoTrack } from 'mediabunny'
import type { FrameCount } from '../../document/records/tracking-types.ts'
import { mediaStartOf, readContainer } from '../../sound/media-container.ts'
import { DemuxedFrameReader } from '../frames/demuxed-frame-reader.ts'
import { readFrameIndex, unevenFrameTimes } from '../frames/frame-index.ts'
import { readQuickTimeSampleTable, type QuickTimeSampleTable } from '../frames/quicktime-table.ts'
import { frameRateOf } from '../shared/frame-rate-probe.ts'
import { reportImportNotice } from './import-notices.ts'
import { probeWithPlayer, type MediumFacts } from './player-probe.ts'
import { codecNameOf, codecRefusal, MediaRefusal } from './refusals.ts'
import { probeSound } from './sound-probe.ts'

type Size = Pick<MediumFacts, 'width' | 'height'>

/** Sound is stored in blocks, so it lasts a little longer than the pictures that it belongs to. */
const SOUND_PADDING = 0.1
/** Seconds by which a whole file may be shorter than it says. */
const DURATION_SLACK = 0.5
/** What a file's rounding can add to a whole number of frames, in seconds. */
const END_ROUNDING = 0.002

export async function probeFilm(url: string, file: File): Promise<MediumFacts> {
  try {
    return await readContainer(url, (input) => readFilm(input, url, file))
  } catch (error) {
    if (error instanceof MediaRefusal) throw error
    return probeWithPlayer(url, 'video')
  }
}

/** When the last picture of a film ends, which may be before its sound does, and when its frames begin. */
export function probePictures(url: string, fps: number): Promise<FrameCount & { duration: number }> {
  return readContainer(url, async (input) => {
    const pictures = await input.getPrimaryVideoTrack()
    const duration = (await (pictures ?? input).computeDuration()) - (await mediaStartOf(input))
    const frameTimes = pictures && unevenFrameTimes(await readFrameIndex(input, pictures), fps)
    return { fps, duration, ...(frameTimes && { frameTimes }) }
  })
}

async function readFilm(input: Input, url: string, file: File): Promise<MediumFacts> {
  const [pictures, sound] = await Promise.all([input.getPrimaryVideoTrack(), input.getPrimaryAudioTrack()])
  if (!pictures) return probeSound(url, file)
  const size = await pictureSize(pictures, url, file)
  const [pictureEnd, soundEnd = 0] = await Promise.all([pictures.computeDuration(), sound?.computeDuration()])
  const promised = await pictures.getDurationFromMetadata()
  if (Math.max(pictureEnd, soundEnd) < (promised ?? 0) - DURATION_SLACK || pictureEnd <= 0) {
    throw new MediaRefusal('This film is cut off: the file ends before its last frames. Copy or export it again.')
  }
  if (sound && !(await sound.canDecode())) {
    const codec = await codecNameOf(sound)
    reportImportNotice(`“${file.name}” will be silent: its sound is coded in ${codec}, which can’t be decoded here.`)
  }
  const fps = await frameRateOf(input).catch(() => undefined)
  const end = (soundEnd > pictureEnd + SOUND_PADDING ? soundEnd : pictureEnd) - (await mediaStartOf(input))
  const whole = fps ? Math.round(end * fps) / fps : end
  const duration = Math.abs(whole - end) < END_ROUNDING ? whole : end
  return { type: 'video', ...size, duration, hasAudio: sound !== null, ...(fps && { fps }) }
}

/** Fails when none of the ways to get a frame can decode the pictures. */
async function pictureSize(track: InputVideoTrack, url: string, file: Blob): Promise<Size> {
  const canDecode = await track.canDecode()
  const table = canDecode ? null : await readQuickTimeSampleTable(file)
  if (canDecode ? !(await hasWholePicture(track, url)) : table && !(await hasWholeSample(table, url))) {
    throw new MediaRefusal('This film is damaged: none of its pictures can be decoded. Copy or export it again.')
  }
  if (canDecode || table) {
    return { width: await track.getDisplayWidth(), height: await track.getDisplayHeight() }
  }
  const played = await probeWithPlayer(url, 'video').catch(() => null)
  if (!played) throw await codecRefusal(track)
  return { width: played.width, height: played.height }
}

/** Of films whose frames are decoded one by one. Those around a few places tell. */
async function hasWholeSample({ duration }: QuickTimeSampleTable, url: string): Promise<boolean> {
  const { VideoSourceManager } = await import('../frames/video-source-manager.ts')
  const sources = new VideoSourceManager()
  try {
    for (const time of [0, duration / 2, duration]) if (await sources.seekPatiently('film', url, time)) return true
    return false
  } finally {
    sources.destroy()
  }
}

async function hasWholePicture(track: InputVideoTrack, url: string): Promise<boolean> {
  const { VideoSampleSink } = await import('mediabunny')
  try {
    for await (const sample of new VideoSampleSink(track).samples()) {
      sample.close()
      return true
    }
  } catch {
    // Later ones may be whole.
  }
  const { reader } = await DemuxedFrameReader.probe(url, true)
  const isFound = (await reader?.frameAt(0)) ?? false
  reader?.destroy()
  return isFound
}
