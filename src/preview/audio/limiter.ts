const THRESHOLD_DB = -1
const RATIO = 20
/** Compressors make everything louder by themselves: by 0.6 of what they take from the loudest sound. */
const MAKE_UP_DB = -0.6 * THRESHOLD_DB * (1 - 1 / RATIO)
/** Compressors look ahead, so that sound leaves them later than it came; in seconds. */
export const LIMITER_DELAY = 0.006
/** A new compressor holds sound down, and has let go after so many seconds. */
export const LIMITER_OPENING = 0.25

/** Keeps the sum of all voices from clipping, and leaves the rest as loud as it is. Answers where voices connect. */
export function createLimiter(graph: BaseAudioContext, destination: AudioNode): AudioNode {
  const settings = { threshold: THRESHOLD_DB, knee: 0, ratio: RATIO, attack: 0.002, release: 0.1 }
  const compressor = new DynamicsCompressorNode(graph, settings)
  compressor.connect(new GainNode(graph, { gain: 10 ** (-MAKE_UP_DB / 20) })).connect(destination)
  return compressor
}
