import { IdleKeys } from '../../base/idle-keys.ts'
import { stereoShares } from '../../sound/downmix.ts'
import { mediaStartOf, readContainer } from '../../sound/media-container.ts'
import { MAX_RATE, type AudioVoice, type PlacedSound } from './audio-voices.ts'
import { indexedSound } from './indexed-sound.ts'
import { dbToGain } from './param-writers.ts'
import { VoiceStrip, type VoiceGraph } from './voice-strip.ts'

/** What an element doesn't tell of its file. */
interface SoundFacts {
  /** Of the file that the element plays in place of the medium's own. */
  address?: string
  /** The element's time at which media time is 0. */
  start: number
  channelCount: number
}

/** Also for files that only the browser can read. */
const USUAL_SOUND: SoundFacts = { start: 0, channelCount: 2 }

const MOST_NODE_CHANNELS = 32

/** In seconds; nobody hears less. */
const SAME_PLACE = 0.05

/** A player is connected to the graph once and for good. The browser keeps it as long as the graph runs. */
interface Player {
  element: HTMLAudioElement
  source: MediaElementAudioSourceNode | null
}

interface ElementVoice extends SoundFacts, Player {
  /** The medium's own address. */
  url: string
  strip: VoiceStrip | null
  /** How long seeks take, in seconds; the element is sent so much ahead. */
  latency: number
  seekStartedAt: number
}

/** Voices of media whose sound isn't decoded: the browser plays them, as close to the timeline as it can. */
export class ElementVoices {
  readonly #voices = new Map<string, ElementVoice>()
  /** By address; null while they are read. */
  readonly #facts = new Map<string, SoundFacts | null>()
  readonly #idle = new IdleKeys()
  /** Connected players that wait for another voice. */
  readonly #spare: Player[] = []

  sync(voice: AudioVoice, speed: number, secondsLeft: number, host: VoiceGraph | null): void {
    const playing = this.#voiceOf(voice)
    if (!playing) return
    const { element } = playing
    const rate = Math.min(MAX_RATE, speed)
    if (Math.abs(leadOf(playing, voice)) > 0.18 * Math.max(1, voice.speed)) {
      seek(playing, Math.max(0, voice.mediaTime + playing.latency * rate))
    }
    if (element.playbackRate !== rate) {
      element.preservesPitch = false
      element.playbackRate = rate
    }
    playing.strip ??= host && connectElement(host, playing)
    if (element.paused) playing.strip?.restart()
    if (playing.strip && host) {
      playing.strip.update(voice)
      playing.strip.endAt(host.graph.currentTime + secondsLeft - leadOf(playing, voice) / rate)
    } else element.volume = Math.min(1, Math.max(0, dbToGain(voice.volumeDb)))
    if (element.paused) startElement(element, playing.start + voice.mediaTime, rate)
  }

  /** A voice that goes on after a cut stays in its player, as another one takes a while to start. */
  followCuts(heard: readonly AudioVoice[]): void {
    const keys = new Set(heard.map(({ key }) => key))
    for (const [key, playing] of [...this.#voices]) {
      if (keys.has(key) || playing.element.paused) continue
      const isNext = (voice: AudioVoice) =>
        voice.url === playing.url &&
        this.#voices.get(voice.key)?.element.paused !== false &&
        Math.abs(leadOf(playing, voice)) < SAME_PLACE
      const next = heard.find(isNext)
      if (!next) continue
      const waiting = this.#voices.get(next.key)
      this.#voices.set(next.key, playing)
      if (waiting) this.#voices.set(key, waiting)
      else this.#voices.delete(key)
    }
  }

  /** Before it is heard: brings the medium to its place. False while that has to wait. */
  prepare(voice: PlacedSound): boolean {
    const playing = this.#voiceOf(voice)
    if (playing && Math.abs(leadOf(playing, voice)) > SAME_PLACE) seek(playing, voice.mediaTime)
    return playing !== null
  }

  pauseExcept(heard: ReadonlySet<string>): void {
    for (const [key, { element }] of this.#voices) if (!heard.has(key) && !element.paused) element.pause()
  }

  release(): void {
    for (const key of this.#voices.keys()) this.#drop(key)
    for (const facts of this.#facts.values()) if (facts?.address) URL.revokeObjectURL(facts.address)
    this.#facts.clear()
  }

  #drop(key: string) {
    const voice = this.#voices.get(key)
    if (!voice) return
    this.#voices.delete(key)
    voice.element.pause()
    voice.element.removeAttribute('src')
    voice.element.load()
    voice.strip?.dispose()
    voice.source?.disconnect()
    if (voice.source) this.#spare.push({ element: voice.element, source: voice.source })
  }

  #factsOf(url: string): SoundFacts | null {
    if (!this.#facts.has(url)) {
      this.#facts.set(url, null)
      void this.#learn(url)
    }
    return this.#facts.get(url)!
  }

  async #learn(url: string) {
    const facts = await readSoundFacts(url)
    // All may have been released meanwhile.
    if (this.#facts.get(url) !== null) return
    this.#facts.set(url, facts)
    // Long files take a while, and are heard as well as they can be until then.
    const indexed = await readContainer(url, indexedSound).catch(() => null)
    if (!indexed || this.#facts.get(url) !== facts) return
    this.#facts.set(url, { ...facts, address: URL.createObjectURL(indexed) })
  }

  /** Null until its file's facts were read. */
  #voiceOf({ key, url, mediaTime }: PlacedSound): ElementVoice | null {
    this.#idle.noteUse(key)
    const known = this.#voices.get(key)
    const facts = this.#factsOf(url)
    if (known?.url === url && known.address === facts?.address) return known
    this.#drop(key)
    if (!facts) return null
    // Sound that was decoded meanwhile, or belonged to a removed layer, needs its player no more.
    for (const idle of this.#idle.take((other) => this.#voices.get(other)?.element.paused === false)) this.#drop(idle)
    const player = this.#spare.pop() ?? { element: new Audio(), source: null }
    player.element.src = facts.address ?? url
    const voice: ElementVoice = { ...facts, ...player, url, strip: null, latency: 0, seekStartedAt: 0 }
    player.element.onseeked = () => {
      if (voice.seekStartedAt === 0) return
      const seconds = (performance.now() - voice.seekStartedAt) / 1000
      voice.seekStartedAt = 0
      voice.latency = Math.min(1.5, 0.6 * voice.latency + 0.4 * seconds)
    }
    seek(voice, mediaTime)
    this.#voices.set(key, voice)
    return voice
  }
}

function readSoundFacts(url: string): Promise<SoundFacts> {
  return readContainer(url, async (input) => {
    const track = await input.getPrimaryAudioTrack()
    return track ? { start: await mediaStartOf(input), channelCount: await track.getNumberOfChannels() } : USUAL_SOUND
  }).catch(() => USUAL_SOUND)
}

/** How far the element is ahead of the timeline, in seconds of the medium; not at all while it is on its way. */
function leadOf({ element, start }: ElementVoice, { mediaTime }: PlacedSound): number {
  return element.seeking ? 0 : element.currentTime - start - mediaTime
}

function seek(voice: ElementVoice, mediaTime: number) {
  voice.seekStartedAt = performance.now()
  voice.element.currentTime = voice.start + mediaTime
}

function connectElement(host: VoiceGraph, voice: ElementVoice): VoiceStrip | null {
  try {
    voice.source ??= host.graph.createMediaElementSource(voice.element)
    const strip = new VoiceStrip(host)
    nodeWithAllChannelsHeard(voice.source, voice.channelCount).connect(strip.input)
    return strip
  } catch {
    return null
  }
}

/** Answers the node to listen to. */
function nodeWithAllChannelsHeard(source: AudioNode, channelCount: number): AudioNode {
  const shares = stereoShares(channelCount)
  if (!shares || channelCount > MOST_NODE_CHANNELS) return source
  const channels = source.connect(source.context.createChannelSplitter(channelCount))
  const stereo = source.context.createChannelMerger(2)
  for (const { channel, side, gain } of shares) {
    channels.connect(new GainNode(source.context, { gain }), channel).connect(stereo, 0, side)
  }
  return stereo
}

/** Starting takes a while, by which the element is then behind. */
function startElement(element: HTMLAudioElement, elementTime: number, rate: number) {
  const startedAt = performance.now()
  element.play().then(
    () => {
      const lag = ((performance.now() - startedAt) / 1000) * rate
      if (!element.paused && lag > 0.03) element.currentTime = elementTime + lag
    },
    // The next tick tries again.
    () => {},
  )
}
