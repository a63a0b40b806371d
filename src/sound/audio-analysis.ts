import { nextTask, runSteps } from '../base/cooperative-tasks.ts'
import { runAsTask, type TaskHandle } from '../base/task-list.ts'
import { setAudioAnalysis } from '../document/evaluation/evaluation-context.ts'
import { bandEnvelope, ENVELOPE_RATE } from './band-envelope.ts'
import type { DecodedSound } from './sound-decoding.ts'
import { keptSound, pruneSounds, type SoundDecoder, soundOf } from './sound-store.ts'
import { type Spectrum, spectrumAt } from './spectrum.ts'
import { PEAKS_PER_SECOND, waveformPeaks } from './waveform-peaks.ts'

// What the sound of assets gives to the picture. Nothing here makes a reader wait: what isn't known yet reads as
// silence, and listeners hear when it is. A failed analysis is tried again only at a new
// address.

interface Analysis<Result> {
  /** Undefined for an asset whose file is missing. */
  url: string | undefined
  status: 'pending' | 'ready' | 'failed'
  result: Result | undefined
  /** Settles when the analysis has ended, well or not. */
  end: Promise<void>
}

/** The peaks of each sound; the sound itself is kept as long as there is room. */
const soundsByAsset = new Map<string, Analysis<Float32Array>>()
/** By asset id and band. */
const envelopes = new Map<string, Analysis<Float32Array>>()
const listeners = new Set<() => void>()

/** A decode that another thread does: of a whole sound, or of the envelope of a band, in `pcm`. */
export type AudioRequest = { kind: 'pcm'; url: string } | { kind: 'envelope'; url: string; low: number; high: number }
export type AudioDecoder = (request: AudioRequest) => Promise<DecodedSound>

let remoteDecoder: AudioDecoder | null = null

/** The preview worker has the page decode for it. */
export function setAudioDecoder(decoder: AudioDecoder | null): void {
  remoteDecoder = decoder
}

function decodeWith(): SoundDecoder | undefined {
  const decoder = remoteDecoder
  return decoder ? (url) => decoder({ kind: 'pcm', url }) : undefined
}

/** Page and preview mostly ask for the same bands. */
const bandsOfSound = new WeakMap<DecodedSound, Map<string, Promise<Float32Array>>>()

async function computeEnvelope(url: string, low: number, high: number, task?: TaskHandle): Promise<Float32Array> {
  if (remoteDecoder) return (await remoteDecoder({ kind: 'envelope', url, low, high })).pcm
  const sound = await soundOf(url, (progress) => task?.update(progress / 2))
  let bands = bandsOfSound.get(sound)
  if (!bands) bandsOfSound.set(sound, (bands = new Map<string, Promise<Float32Array>>()))
  const band = `${low}|${high}`
  let envelope = bands.get(band)
  if (!envelope) {
    const onProgress = (progress: number) => task?.update(0.5 + progress / 2)
    envelope = runSteps(bandEnvelope(sound, low, high), new AbortController().signal, undefined, { onProgress })
    bands.set(band, envelope)
  }
  return envelope
}

/** Answers another thread's request. The result is the receiver's own. */
export async function decodeAudioRequest(request: AudioRequest): Promise<DecodedSound> {
  if (request.kind === 'envelope') {
    const envelope = await computeEnvelope(request.url, request.low, request.high)
    return { pcm: envelope.slice(), sampleRate: ENVELOPE_RATE }
  }
  const { pcm, sampleRate } = await soundOf(request.url)
  return { pcm: pcm.slice(), sampleRate }
}

/** What is known under the key, unless it failed at another address. */
function knownAnalysis<Result>(
  analyses: ReadonlyMap<string, Analysis<Result>>,
  key: string,
  url: string | undefined,
): Analysis<Result> | undefined {
  const known = analyses.get(key)
  return known?.status === 'failed' && url && known.url !== url ? undefined : known
}

/** Stores a pending analysis at once and its outcome later, unless it was pruned meanwhile. */
function startAnalysis<Result>(
  analyses: Map<string, Analysis<Result>>,
  key: string,
  url: string | undefined,
  analyze: (url: string) => Promise<Result>,
): Analysis<Result> {
  const result = analyses.get(key)?.result
  const analysis: Analysis<Result> = { url, status: url ? 'pending' : 'failed', result, end: Promise.resolve() }
  analyses.set(key, analysis)
  if (!url) return analysis
  const run = async () => {
    // Never within the evaluation that asked.
    await nextTask()
    try {
      analysis.result = await analyze(url)
      analysis.status = 'ready'
    } catch {
      analysis.status = 'failed'
    }
    if (analyses.get(key) === analysis) for (const listener of listeners) listener()
  }
  analysis.end = run()
  return analysis
}

function analyzeSound(assetId: string, url: string | undefined, label?: string): Analysis<Float32Array> {
  return startAnalysis(soundsByAsset, assetId, url, async (address) => {
    const analyze = async (task?: TaskHandle) => {
      const sound = await soundOf(address, (progress) => task?.update(progress), decodeWith())
      return runSteps(waveformPeaks(sound), new AbortController().signal)
    }
    return label ? runAsTask(label, analyze) : analyze()
  })
}

function bandKey(assetId: string, low: number, high: number): string {
  return `${assetId}|${Math.round(low)}|${Math.round(high)}`
}

function envelopeOf(assetId: string, url: string | undefined, low: number, high: number): Float32Array | undefined {
  const key = bandKey(assetId, low, high)
  const known = knownAnalysis(envelopes, key, url)
  if (known) return known.result
  startAnalysis(envelopes, key, url, (address) =>
    runAsTask('Analyzing audio', (task) => computeEnvelope(address, low, high, task)),
  )
  return undefined
}

function levelAt(envelope: Float32Array, mediaTime: number): number {
  const position = ENVELOPE_RATE * mediaTime
  if (!(position > 0)) return envelope[0] ?? 0
  const index = Math.floor(position)
  const last = envelope.length - 1
  if (index >= last) return envelope[last] ?? 0
  return envelope[index]! + (envelope[index + 1]! - envelope[index]!) * (position - index)
}

/** Times round 0 that stand for a window, both in seconds. */
export function averagingOffsets(window: number, step: number): number[] {
  if (!(window > 0)) return [0]
  const count = Math.max(2, Math.min(33, Math.round(window / step) + 1))
  return Array.from({ length: count }, (_, k) => -window / 2 + (window * k) / (count - 1))
}

/** The offsets of the window asked for last: sound is added up over thousands of times with the same one. */
let lastOffsets = { window: 0, offsets: [0] }

export function averagedBandLevel(
  assetId: string,
  url: string | undefined,
  low: number,
  high: number,
  mediaTime: number,
  window: number,
): number {
  const envelope = envelopeOf(assetId, url, low, high)
  if (!envelope) return 0
  if (!(window > 0)) return levelAt(envelope, mediaTime)
  if (lastOffsets.window !== window) lastOffsets = { window, offsets: averagingOffsets(window, 1 / ENVELOPE_RATE) }
  const { offsets } = lastOffsets
  let sum = 0
  for (const offset of offsets) sum += levelAt(envelope, mediaTime + offset)
  return sum / offsets.length
}

/** Whether the band's analysis has ended, well or not. */
export function isBandReady(assetId: string, low: number, high: number): boolean {
  const analysis = envelopes.get(bandKey(assetId, low, high))
  return analysis !== undefined && analysis.status !== 'pending'
}

/** Settles when every level that was asked for is known, or can't be. */
export async function soundLevelsSettled(): Promise<void> {
  await Promise.all([...envelopes.values()].map(({ end }) => end))
}

/** Whether this thread still waits for sound that somebody has asked for. */
export function isAnalysingSound(): boolean {
  return [...soundsByAsset.values(), ...envelopes.values()].some(({ status }) => status === 'pending')
}

/** The spectrum at a time, with a gain for all of it; 'pending' while the sound is being decoded, null when it has none. */
export function audioSpectrumAt(
  assetId: string,
  url: string | undefined,
  mediaTime: number,
  gain?: number,
): Spectrum | 'pending' | null {
  const known = knownAnalysis(soundsByAsset, assetId, url) ?? analyzeSound(assetId, url, 'Decoding audio')
  if (known.status !== 'ready') return known.status === 'pending' ? 'pending' : null
  const sound = known.url && keptSound(known.url)
  if (sound) return spectrumAt(sound, mediaTime, gain)
  // Other sounds needed its memory.
  analyzeSound(assetId, url ?? known.url, 'Decoding audio')
  return 'pending'
}

/** What timelines draw; null while the sound is being decoded, and for assets without sound. */
export function audioWaveformPeaks(
  assetId: string,
  url: string | undefined,
): { peaks: Float32Array; hz: number } | null {
  const known = knownAnalysis(soundsByAsset, assetId, url) ?? analyzeSound(assetId, url, 'Generating audio waveform')
  return known.result ? { peaks: known.result, hz: PEAKS_PER_SECOND } : null
}

/** Resolves when the asset's sound is decoded or can't be. */
export async function ensureAssetPcm(assetId: string, url: string | undefined): Promise<void> {
  await (knownAnalysis(soundsByAsset, assetId, url) ?? analyzeSound(assetId, url)).end
}

/** Forgets all assets but these. */
export function pruneAudioAnalysis(keptAssetIds: ReadonlySet<string>): void {
  keepAnalyses((assetId) => keptAssetIds.has(assetId))
}

/** For an asset that has other media now, or is gone. */
export function forgetAudioAnalysis(forgottenId: string): void {
  keepAnalyses((assetId) => assetId !== forgottenId)
}

function keepAnalyses(isKept: (assetId: string) => boolean) {
  const keptUrls = new Set<string>()
  for (const analyses of [soundsByAsset, envelopes]) {
    for (const [key, { url }] of analyses) {
      const [assetId] = key.split('|', 1)
      if (!isKept(assetId!)) analyses.delete(key)
      else if (url) keptUrls.add(url)
    }
  }
  pruneSounds(keptUrls)
}

/** Called whenever sound was decoded or analysed, or could not be. Returns the function that ends it. */
export function onAudioAnalysisReady(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Lets properties follow the sound; once per thread. */
export function installAudioAnalysis(): void {
  setAudioAnalysis({ averagedBandLevel, isBandReady })
}
