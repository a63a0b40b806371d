/*
 * Loads the worklet script into an audio graph once, however often it is asked for, and lets
 * callers check without waiting whether it is there.
 */
import script from './processors/audio-processors.worklet.ts?script-text'

export const PITCH_PROCESSOR = 'zel-pitch-processor'
export const BITCRUSHER_PROCESSOR = 'zel-bitcrusher-processor'

let scriptUrl: string | undefined
const outcomes = new WeakMap<BaseAudioContext, Promise<boolean>>()
const ready = new WeakSet<BaseAudioContext>()

/** Loads the processors that some effects need on the audio thread. False when the graph can't have them. */
export function ensureAudioProcessors(graph: BaseAudioContext): Promise<boolean> {
  let outcome = outcomes.get(graph)
  if (!outcome) {
    // The promise is stored before loading ends, so calls meanwhile share it. A failure stays
    // stored as false and isn't tried again for this graph.
    outcome = loadProcessors(graph).catch(() => false)
    outcomes.set(graph, outcome)
  }
  return outcome
}

async function loadProcessors(graph: BaseAudioContext): Promise<boolean> {
  scriptUrl ??= URL.createObjectURL(new Blob([script], { type: 'text/javascript' }))
  await graph.audioWorklet.addModule(scriptUrl)
  ready.add(graph)
  return true
}

export const hasAudioProcessors = (graph: BaseAudioContext): boolean => ready.has(graph)
