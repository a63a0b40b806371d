import type { Composition, Project } from '../../document/records/document-types.ts'
import type { AudioMix } from '../export/export-run.ts'
import { audioChainKey, buildAudioEffectChain } from './effect-chain.ts'
import { ensureAudioProcessors } from './audio-processors.ts'
import { decodeAudioUrl, reverseAudioBuffer } from './audio-buffers.ts'
import { collectAudioVoices, type AudioStage, type AudioVoice } from './audio-voices.ts'
import { connectInOrder, createShelf } from './effect-units.ts'
import { presentMoment, TimedChanges } from './graph-changes.ts'
import { createLimiter, LIMITER_DELAY, LIMITER_OPENING } from './limiter.ts'
import { dbToGain, scheduledParamWriter } from './param-writers.ts'

/** Slower sound isn't heard. */
export const MIN_AUDIBLE_RATE = 0.0625
const MAX_RATE = 16
const DECODED_AT_ONCE = 2

interface SegmentFrame {
  speed: number
  volumeDb: number
  bassDb: number
  trebleDb: number
  stages: readonly AudioStage[]
}

/** One medium that plays on without a break. */
interface MixdownSegment {
  url: string
  direction: 1 | -1
  startFrame: number
  startMediaTime: number
  chainKey: string
  frames: SegmentFrame[]
}

/** The sound of a range of a composition, faster than it plays. The buffer is null when nothing is heard. */
export async function mixdownCompositionAudio(
  project: Project,
  comp: Composition,
  duration: number,
  sampleRate = 48_000,
  start = 0,
): Promise<AudioMix> {
  const frameCount = Math.max(1, Math.ceil(duration * comp.fps))
  const voices = Array.from({ length: frameCount }, (_, frame) =>
    collectAudioVoices(project, comp, start + frame / comp.fps),
  )
  const isHeard = ({ speed }: AudioVoice) => Math.abs(speed) >= MIN_AUDIBLE_RATE
  const urls = [...new Set(voices.flatMap((each) => each.filter(isHeard).map(({ url }) => url)))]
  const videos = new Set(project.assets.filter(({ type }) => type === 'video').map(({ objectUrl }) => objectUrl))
  const buffers = await decodeAll(urls, (url) => videos.has(url))
  const missingSources = urls.length - buffers.size
  const segments = findSegments(voices, 1 / comp.fps, (url) => buffers.get(url)?.duration ?? 0)
  if (segments.length === 0) return { buffer: null, missingSources }
  const length = Math.max(1, Math.ceil(duration * sampleRate))
  const leadIn = Math.round(LIMITER_OPENING * sampleRate)
  const delay = leadIn + Math.round(LIMITER_DELAY * sampleRate)
  const graph = new OfflineAudioContext(2, length + delay, sampleRate)
  if (segments.some(({ chainKey }) => chainKey !== '')) await ensureAudioProcessors(graph)
  const limiter = createLimiter(graph, graph.destination)
  const changes = new TimedChanges(graph)
  const schedule = { graph, limiter, changes, firstFrameTime: leadIn / sampleRate, frameDuration: 1 / comp.fps }
  for (const segment of segments) scheduleSegment(schedule, segment, buffers)
  const mix = withoutStart(await changes.render(), delay)
  return { buffer: isSilent(mix) ? null : mix, missingSources }
}

async function decodeAll(urls: readonly string[], isVideo: (url: string) => boolean) {
  const buffers = new Map<string, AudioBuffer>()
  const waiting = [...urls]
  async function decodeNext() {
    for (let url = waiting.shift(); url !== undefined; url = waiting.shift()) {
      const buffer = await decodeAudioUrl(url, isVideo(url))
      if (buffer) buffers.set(url, buffer)
    }
  }
  await Promise.all(Array.from({ length: DECODED_AT_ONCE }, decodeNext))
  return buffers
}

/** Follows each voice from frame to frame; a jump in its medium or other effects begin a new segment. */
function findSegments(
  voicesByFrame: readonly AudioVoice[][],
  frameDuration: number,
  durationOf: (url: string) => number,
): MixdownSegment[] {
  const segments: MixdownSegment[] = []
  let open = new Map<string, { segment: MixdownSegment; nextMediaTime: number }>()
  for (const [frame, voices] of voicesByFrame.entries()) {
    const heard: typeof open = new Map()
    for (const voice of voices) {
      const speed = Math.min(MAX_RATE, Math.abs(voice.speed))
      if (speed < MIN_AUDIBLE_RATE) continue
      const direction = voice.speed < 0 ? -1 : 1
      const nextMediaTime = voice.mediaTime + direction * speed * frameDuration
      const isOutside = Math.max(voice.mediaTime, nextMediaTime) <= 0
      if (isOutside || Math.min(voice.mediaTime, nextMediaTime) >= durationOf(voice.url)) continue
      const chainKey = audioChainKey(voice.audioStages)
      const before = open.get(voice.key)
      const goesOn =
        before?.segment.url === voice.url &&
        before.segment.direction === direction &&
        before.segment.chainKey === chainKey &&
        Math.abs(voice.mediaTime - before.nextMediaTime) <= 0.18 * Math.max(1, speed)
      const start = { url: voice.url, direction, startFrame: frame, startMediaTime: voice.mediaTime, chainKey } as const
      const segment: MixdownSegment = goesOn ? before.segment : { ...start, frames: [] }
      if (!goesOn) segments.push(segment)
      const { volumeDb, bassDb, trebleDb, audioStages: stages } = voice
      segment.frames.push({ speed, volumeDb, bassDb, trebleDb, stages })
      heard.set(voice.key, { segment, nextMediaTime })
    }
    open = heard
  }
  return segments
}

/** Where and when segments play; times are those of the graph. */
interface MixSchedule {
  graph: OfflineAudioContext
  limiter: AudioNode
  changes: TimedChanges
  firstFrameTime: number
  frameDuration: number
}

function scheduleSegment(schedule: MixSchedule, segment: MixdownSegment, buffers: Map<string, AudioBuffer>) {
  const { graph, limiter, changes, firstFrameTime, frameDuration } = schedule
  const { url, direction, startFrame, startMediaTime, frames } = segment
  const forward = buffers.get(url)!
  const offset = direction === 1 ? startMediaTime : forward.duration - startMediaTime
  const source = graph.createBufferSource()
  source.buffer = direction === 1 ? forward : reversedOf(url, forward, buffers)
  const bass = createShelf(graph, 'lowshelf')
  const treble = createShelf(graph, 'highshelf')
  const gain = graph.createGain()
  connectInOrder(source, bass, treble, gain)
  const chain = buildAudioEffectChain(graph, frames[0]!.stages)
  if (chain) {
    gain.connect(chain.input)
    chain.output.connect(limiter)
  } else gain.connect(limiter)
  const begin = firstFrameTime + startFrame * frameDuration
  for (const [index, { speed, volumeDb, bassDb, trebleDb, stages }] of frames.entries()) {
    const time = begin + index * frameDuration
    const write = scheduledParamWriter(time, index === 0)
    // Nothing is heard of a chain before its first frame, so the graph needn't stop for that.
    chain?.update(stages, write, index === 0 ? { ...presentMoment(graph), time } : changes.momentAt(time))
    write(source.playbackRate, speed)
    write(gain.gain, dbToGain(volumeDb))
    write(bass.gain, bassDb)
    write(treble.gain, trebleDb)
  }
  // A medium that begins within its first frame begins there and not before.
  source.start(begin + Math.max(0, -offset) / frames[0]!.speed, Math.max(0, offset))
  source.stop(begin + frames.length * frameDuration)
}

function reversedOf(url: string, forward: AudioBuffer, buffers: Map<string, AudioBuffer>): AudioBuffer {
  const key = `reversed ${url}`
  const reversed = buffers.get(key) ?? reverseAudioBuffer(forward)
  buffers.set(key, reversed)
  return reversed
}

function withoutStart(buffer: AudioBuffer, samples: number): AudioBuffer {
  const { length, numberOfChannels, sampleRate } = buffer
  const rest = new AudioBuffer({ length: length - samples, numberOfChannels, sampleRate })
  for (let channel = 0; channel < numberOfChannels; channel++) {
    rest.copyToChannel(buffer.getChannelData(channel).subarray(samples), channel)
  }
  return rest
}

function isSilent(buffer: AudioBuffer): boolean {
  for (let channel = 0; channel < buffer.numberOfChannels; channel++) {
    if (buffer.getChannelData(channel).some((sample) => Math.abs(sample) > 1e-6)) return false
  }
  return true
}
