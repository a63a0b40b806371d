import type { AudioVoice } from './audio-voices.ts'
import { VoiceStrip, type VoiceGraph } from './buffer-voices.ts'
import { dbToGain } from './param-writers.ts'

interface ElementVoice {
  element: HTMLAudioElement
  strip: VoiceStrip | null
  /** How long seeks take, in seconds; the element is sent so much ahead. */
  latency: number
  seekStartedAt: number
}

/** Voices of media whose sound isn't decoded: the browser plays them, as close to the timeline as it can. */
export class ElementVoices {
  readonly #voices = new Map<string, ElementVoice>()

  sync(voice: AudioVoice, speed: number, host: VoiceGraph | null): void {
    const playing = this.#voiceOf(voice.key)
    const { element } = playing
    const rate = Math.min(16, speed)
    if (!this.#hasSource(playing, voice)) {
      const drift = Math.abs(element.currentTime - voice.mediaTime)
      if (!element.seeking && drift > 0.18 * Math.max(1, voice.speed)) {
        seek(playing, Math.max(0, voice.mediaTime + playing.latency * rate))
      }
    }
    if (element.playbackRate !== rate) {
      element.preservesPitch = false
      element.playbackRate = rate
    }
    playing.strip ??= host && connectElement(host, element)
    if (element.paused) playing.strip?.restart()
    if (playing.strip) playing.strip.update(voice)
    else element.volume = Math.min(1, Math.max(0, dbToGain(voice.volumeDb)))
    if (element.paused) startElement(element, voice.mediaTime, rate)
  }

  /** Before playback starts: brings the medium to its place. */
  prepare(voice: AudioVoice): void {
    const playing = this.#voiceOf(voice.key)
    if (this.#hasSource(playing, voice)) return
    const { element } = playing
    if (!element.seeking && Math.abs(element.currentTime - voice.mediaTime) > 0.05) seek(playing, voice.mediaTime)
  }

  pauseExcept(heard: ReadonlySet<string>): void {
    for (const [key, { element }] of this.#voices) if (!heard.has(key) && !element.paused) element.pause()
  }

  release(): void {
    for (const { element, strip } of this.#voices.values()) {
      element.pause()
      element.removeAttribute('src')
      element.load()
      strip?.dispose()
    }
    this.#voices.clear()
  }

  /** Gives the element its medium and place when it has another. */
  #hasSource(playing: ElementVoice, { url, mediaTime }: AudioVoice): boolean {
    if (playing.element.src === url) return false
    playing.element.src = url
    seek(playing, mediaTime)
    return true
  }

  #voiceOf(key: string): ElementVoice {
    const known = this.#voices.get(key)
    if (known) return known
    const element = new Audio()
    element.preload = 'auto'
    const voice: ElementVoice = { element, strip: null, latency: 0, seekStartedAt: 0 }
    element.addEventListener('seeked', () => {
      if (voice.seekStartedAt === 0) return
      const seconds = (performance.now() - voice.seekStartedAt) / 1000
      voice.seekStartedAt = 0
      voice.latency = Math.min(1.5, 0.6 * voice.latency + 0.4 * seconds)
    })
    this.#voices.set(key, voice)
    return voice
  }
}

function seek(voice: ElementVoice, mediaTime: number) {
  voice.seekStartedAt = performance.now()
  voice.element.currentTime = mediaTime
}

function connectElement(host: VoiceGraph, element: HTMLAudioElement): VoiceStrip | null {
  try {
    return new VoiceStrip(host, host.graph.createMediaElementSource(element))
  } catch {
    return null
  }
}

/** Starting takes a while, by which the element is then behind. */
function startElement(element: HTMLAudioElement, mediaTime: number, rate: number) {
  const startedAt = performance.now()
  element.play().then(
    () => {
      const lag = ((performance.now() - startedAt) / 1000) * rate
      if (!element.paused && lag > 0.03) element.currentTime = mediaTime + lag
    },
    // The next tick tries again.
    () => {},
  )
}
