import { nextTask } from '../../base/cooperative-tasks.ts'
import type { Composition, Project, WorkArea } from '../../document/records/document-types.ts'
import { collectAudioVoices, type AudioVoice } from './audio-voices.ts'
import { audioChainKey } from './effect-chain.ts'
import { SoundReader } from './sound-reader.ts'
import { SOUND_RATE } from './sound-tracks.ts'
import { speedRunsOf } from './speed-runs.ts'

/** What is heard of one voice during a part of the range. */
export interface VoicePart {
  /** A voice with other effects is another one. */
  key: string
  buffer: AudioBuffer
  /** When it is heard, and how. */
  frames: { time: number; voice: AudioVoice }[]
}

const PART_SECONDS = 5
const SLICE_MS = 8

/** Reads the voices of a composition part by part, so that long ones never lie in memory. Whoever creates it closes it. */
export class MixParts {
  readonly #project: Project
  readonly #comp: Composition
  readonly #start: number
  readonly #firstFrame: number
  readonly #endFrame: number
  readonly #framesPerPart: number
  readonly #readers = new Map<string, Promise<SoundReader | null>>()
  #isClosed = false
  /** In samples. */
  readonly length: number
  readonly count: number
  /** The addresses of media that can't be read. */
  readonly missing = new Set<string>()

  constructor(project: Project, comp: Composition, { start, end }: WorkArea) {
    const { fps } = comp
    this.#project = project
    this.#comp = comp
    this.#start = start
    this.#firstFrame = Math.floor(start * fps + 1e-6)
    this.#endFrame = Math.max(this.#firstFrame + 1, Math.ceil(end * fps - 1e-6))
    this.#framesPerPart = Math.max(1, Math.round(PART_SECONDS * fps))
    this.length = Math.max(1, Math.ceil((end - start) * SOUND_RATE - 1e-6))
    this.count = Math.ceil((this.#endFrame - this.#firstFrame) / this.#framesPerPart)
  }

  /** The sample of the range with which a part begins. */
  startOf(part: number): number {
    return this.#sampleOf(this.#firstFrame + part * this.#framesPerPart)
  }

  async read(part: number): Promise<VoicePart[]> {
    const parts = new Map<string, VoicePart>()
    const first = this.#firstFrame + part * this.#framesPerPart
    const end = Math.min(first + this.#framesPerPart, this.#endFrame)
    let pauseAt = performance.now() + SLICE_MS
    for (let frame = first; frame < end && !this.#isClosed; frame++) {
      const voices = collectAudioVoices(this.#project, this.#comp, frame / this.#comp.fps)
      await Promise.all(voices.map((voice) => this.#readFrame(voice, frame, part, parts)))
      if (performance.now() < pauseAt) continue
      await nextTask()
      pauseAt = performance.now() + SLICE_MS
    }
    this.#closeReadersExcept(parts)
    return [...parts.values()]
  }

  close(): void {
    this.#isClosed = true
    this.#closeReadersExcept(new Map())
  }

  async #readFrame(voice: AudioVoice, frame: number, part: number, parts: Map<string, VoicePart>) {
    const { fps } = this.#comp
    const from = this.#sampleOf(frame)
    const length = this.#sampleOf(frame + 1) - from
    const runs = speedRunsOf(voice, { time: this.#start + from / SOUND_RATE, length, end: (frame + 1) / fps })
    if (runs.length === 0) return
    const key = `${voice.key} ${voice.url} ${audioChainKey(voice.audioStages)}`
    const reader = await this.#readerOf(key, voice.url)
    if (!reader) return
    const start = this.startOf(part)
    if (!parts.has(key)) {
      const { numberOfChannels } = reader
      const format = { numberOfChannels, length: this.startOf(part + 1) - start, sampleRate: SOUND_RATE }
      parts.set(key, { key, buffer: new AudioBuffer(format), frames: [] })
    }
    const { buffer, frames } = parts.get(key)!
    frames.push({ time: Math.max(0, frame / fps - this.#start), voice })
    const channels = Array.from({ length: buffer.numberOfChannels }, (_, channel) => buffer.getChannelData(channel))
    for (const { from: first, end, mediaTime, speed, fade } of runs) {
      const at = from - start
      const heard = channels.map((samples) => samples.subarray(at + first, at + end))
      await reader.read(mediaTime, speed, heard)
      if (fade.some((level) => level < 1)) for (const samples of heard) fadeSamples(samples, fade)
    }
  }

  async #readerOf(key: string, url: string): Promise<SoundReader | null> {
    if (this.missing.has(url)) return null
    if (!this.#readers.has(key)) this.#readers.set(key, SoundReader.open(url))
    const reader = await this.#readers.get(key)!
    if (!reader) this.missing.add(url)
    return reader
  }

  #closeReadersExcept(parts: ReadonlyMap<string, VoicePart>) {
    for (const [key, reader] of this.#readers) {
      if (parts.has(key)) continue
      this.#readers.delete(key)
      void reader.then((open) => open?.close())
    }
  }

  #sampleOf(frame: number): number {
    const sample = Math.ceil((frame / this.#comp.fps - this.#start) * SOUND_RATE - 1e-6)
    return Math.min(this.length, Math.max(0, sample))
  }
}

function fadeSamples(samples: Float32Array, [from, to]: readonly [number, number]) {
  for (const index of samples.keys()) samples[index]! *= from + ((to - from) * index) / samples.length
}
