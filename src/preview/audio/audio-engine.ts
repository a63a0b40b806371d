import type { Asset, Composition, Project, WorkArea } from '../../document/records/document-types.ts'
import { ensureAudioProcessors } from './audio-processors.ts'
import { collectAudioVoices, collectComingVoices, MIN_AUDIBLE_RATE, type PlacedSound } from './audio-voices.ts'
import { BufferVoices, type DecodedSound } from './buffer-voices.ts'
import { DecodedMedia } from './decoded-media.ts'
import { ElementVoices } from './element-voices.ts'
import { LagMute } from './lag-mute.ts'
import { createLimiter } from './limiter.ts'
import { ReversedSound } from './reversed-sound.ts'
import { SOUND_RATE } from './sound-reader.ts'
import type { VoiceGraph } from './voice-strip.ts'

const REST_MS = 150
/** How far playback looks ahead for sound, and how often. */
const COMING_SECONDS = 2
const LOOK_MS = 250
/** So long before its end, the next round of a loop is given to the graph. */
const ROUND_AHEAD_SECONDS = 0.1
/** In shorter ones, a place near the end can't be told from one near the start. */
const SHORTEST_ROUND_SECONDS = 0.5

interface Course {
  pace?: number
  range?: WorkArea
}

interface EngineGraph extends VoiceGraph {
  master: GainNode
  forward: BufferVoices
  backward: BufferVoices
}

let readPeaks: (() => { left: number; right: number }) | null = null

/** The loudest sample of each channel just now; null while nothing can play. */
export const readMasterPeaks = (): { left: number; right: number } | null => readPeaks?.() ?? null

/** Plays a composition's sound in step with the preview, which calls `sync` for every frame of the display. */
export class PreviewAudioEngine {
  readonly #media = new DecodedMedia()
  readonly #reversed = new ReversedSound()
  readonly #elements = new ElementVoices()
  readonly #lag = new LagMute()
  #graph: EngineGraph | null = null
  #volume = 1
  #isPlaying = false
  #pausedTime: number | null = null
  #pausedProject: Project | null = null
  #pausedSince = 0
  #nextLook = 0

  /**
   * `pace` tells how well rendering keeps up: 1 is real time. Nothing behind the end of the range is heard, however late
   * its next round comes.
   */
  sync(project: Project, comp: Composition, time: number, isPlaying: boolean, { pace = 1, range }: Course = {}): void {
    this.#setVolume(project.uiState?.previewVolume ?? 1)
    if (!isPlaying) {
      this.pauseAll()
      this.#lag.reset()
      this.#prepare(project, comp, time)
      return
    }
    this.#pausedTime = null
    if (this.#lag.isMuted(pace < 1, performance.now()) || pace < 0.5) {
      this.pauseAll()
      return
    }
    this.#isPlaying = true
    const secondsLeft = ((range?.end ?? comp.duration) - time) / pace
    this.#play(project, comp, time, pace, secondsLeft)
    const isNearEnd = secondsLeft > 0 && secondsLeft < ROUND_AHEAD_SECONDS
    // Nobody knows when slow pictures come to the end.
    if (range && isNearEnd && pace === 1) this.#startNextRound(project, comp, range, secondsLeft)
  }

  pauseAll(): void {
    if (!this.#isPlaying) return
    this.#isPlaying = false
    this.#graph?.forward.silence()
    this.#graph?.backward.silence()
    this.#elements.pauseExcept(new Set())
  }

  /** When another project is opened. */
  releaseDocumentMedia(): void {
    this.pauseAll()
    this.#elements.release()
    this.#media.clear()
    this.#reversed.clear()
    this.#pausedTime = null
  }

  destroy(): void {
    this.releaseDocumentMedia()
    if (this.#graph) readPeaks = null
    this.#graph?.graph.close().catch(() => {})
    this.#graph = null
  }

  #play(project: Project, comp: Composition, time: number, rate: number, secondsLeft: number) {
    const graph = this.#ensureGraph()
    if (graph?.graph.state === 'suspended') graph.graph.resume().catch(() => {})
    const tolerance = Math.max(0.1, 2.5 / Math.max(1, comp.fps))
    const heard = { forward: new Set<string>(), backward: new Set<string>(), elements: new Set<string>() }
    const voices = collectAudioVoices(project, comp, time)
    this.#elements.followCuts(voices)
    for (const voice of voices) {
      const speed = rate * voice.speed
      if (Math.abs(speed) < MIN_AUDIBLE_RATE) continue
      const direction = speed < 0 ? 'backward' : 'forward'
      const sound = this.#soundOf(voice, project.assets)
      if (graph && sound) {
        graph[direction].sync(voice, sound, { speed: Math.abs(speed), tolerance, secondsLeft })
        heard[direction].add(voice.key)
      } else if (speed > 0) {
        this.#elements.sync(voice, speed, secondsLeft, graph)
        heard.elements.add(voice.key)
      }
    }
    graph?.forward.endExcept(heard.forward)
    graph?.backward.endExcept(heard.backward)
    this.#elements.pauseExcept(heard.elements)
    this.#prepareComing(project, comp, time)
  }

  /** The playhead jumps with a frame of the display, which would cost the first beat its attack. */
  #startNextRound(project: Project, comp: Composition, { start, end }: WorkArea, secondsLeft: number) {
    const length = end - start
    if (!this.#graph || length < SHORTEST_ROUND_SECONDS) return
    for (const voice of collectAudioVoices(project, comp, start)) {
      const speed = Math.abs(voice.speed)
      if (speed < MIN_AUDIBLE_RATE) continue
      const sound = this.#soundOf(voice, project.assets)
      const direction = voice.speed < 0 ? 'backward' : 'forward'
      if (sound) this.#graph[direction].startAhead(voice, sound, { speed, secondsLeft, length })
    }
  }

  /** Sound that is decoded, or looked up in its file, only when it is due would lack its beginning. */
  #prepareComing(project: Project, comp: Composition, time: number) {
    const now = performance.now()
    if (now < this.#nextLook) return
    this.#nextLook = now + LOOK_MS
    for (const voice of collectComingVoices(project, comp, time, COMING_SECONDS)) {
      const isSlowToDecode = this.#media.isWaiting(voice.url)
      if (this.#soundOf(voice, project.assets) || !isForward(voice)) continue
      // Most sound is decoded by the next look, and then needs no player.
      if (isSlowToDecode || !this.#media.isWaiting(voice.url)) this.#elements.prepare(voice)
    }
  }

  /** Decodes what is heard at the playhead, so that playback starts at once. */
  #prepare(project: Project, comp: Composition, time: number) {
    const now = performance.now()
    if (time !== this.#pausedTime || project !== this.#pausedProject) {
      this.#pausedTime = time
      this.#pausedProject = project
      this.#pausedSince = now
    } else if (this.#pausedSince === 0) return
    const hasRested = now - this.#pausedSince >= REST_MS
    const voices = collectAudioVoices(project, comp, time)
    const undecoded = voices.filter((voice) => !this.#soundOf(voice, project.assets))
    const waiting = undecoded.filter(({ url }) => this.#media.isWaiting(url))
    // Once everything is in its place, a resting playhead costs nothing.
    if (!hasRested || waiting.length > 0) return
    const unprepared = undecoded.filter(isForward).filter((voice) => !this.#elements.prepare(voice))
    if (unprepared.length === 0) this.#pausedSince = 0
  }

  /** Null while it is decoded, and when it is too long to be kept. */
  #soundOf({ url, mediaTime, speed }: PlacedSound, assets: readonly Asset[]): DecodedSound | null {
    if (speed < 0) return this.#reversed.get(url, mediaTime, this.#media.kept(url))
    const buffer = this.#media.get(url, assets)
    return buffer && { buffer, from: 0 }
  }

  #setVolume(previewVolume: number) {
    const volume = Math.min(1, Math.max(0, previewVolume))
    if (volume === this.#volume) return
    this.#volume = volume
    this.#graph?.master.gain.setTargetAtTime(volume, this.#graph.graph.currentTime, 0.015)
  }

  #ensureGraph(): EngineGraph | null {
    if (this.#graph) return this.#graph
    try {
      // At the rate of a device that has another one, decoded sound would be played with false tones.
      const graph = new AudioContext({ sampleRate: SOUND_RATE })
      void ensureAudioProcessors(graph)
      const master = new GainNode(graph, { gain: this.#volume })
      master.connect(graph.destination)
      const limiter = createLimiter(graph, master)
      readPeaks = createPeakMeter(graph, master)
      const host = { graph, limiter }
      this.#graph = { ...host, master, forward: new BufferVoices(host, 1), backward: new BufferVoices(host, -1) }
      return this.#graph
    } catch {
      return null
    }
  }
}

const isForward = ({ speed }: PlacedSound) => speed >= MIN_AUDIBLE_RATE

function createPeakMeter(graph: AudioContext, master: AudioNode) {
  const splitter = graph.createChannelSplitter(2)
  master.connect(splitter)
  const samples = new Float32Array(1024)
  const channels = [0, 1].map((channel) => {
    const analyser = new AnalyserNode(graph, { fftSize: samples.length })
    splitter.connect(analyser, channel)
    return analyser
  })
  const peakOf = (analyser: AnalyserNode | undefined) => {
    analyser?.getFloatTimeDomainData(samples)
    return samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)
  }
  return () => ({ left: peakOf(channels[0]), right: peakOf(channels[1]) })
}
