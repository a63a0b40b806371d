/** Each level holds the greatest of two neighbours of the one before, so that long stretches cost no more than short. */
const pyramids = new WeakMap<Float32Array, Float32Array[]>()

function halved(peaks: Float32Array): Float32Array {
  const half = new Float32Array(Math.ceil(peaks.length / 2))
  for (let i = 0; i < half.length; i++) half[i] = Math.max(peaks[2 * i]!, peaks[2 * i + 1] ?? 0)
  return half
}

function levelOf(peaks: Float32Array, level: number): Float32Array {
  if (level === 0) return peaks
  const levels = pyramids.get(peaks) ?? []
  pyramids.set(peaks, levels)
  return (levels[level - 1] ??= halved(levelOf(peaks, level - 1)))
}

/** The greatest peak from `start` up to, not at, `end`, but of one at least; 0 outside of the sound. */
export function greatestPeak(peaks: Float32Array, start: number, end: number): number {
  let from = Math.max(0, start)
  let to = Math.min(peaks.length, Math.max(start + 1, end))
  let greatest = 0
  // An end that lies within a pair is read at its own level; the rest goes up to the next.
  for (let level = 0; from < to; level++) {
    const list = levelOf(peaks, level)
    if (from % 2 === 1) greatest = Math.max(greatest, list[from++]!)
    if (to % 2 === 1) greatest = Math.max(greatest, list[--to]!)
    from /= 2
    to /= 2
  }
  return greatest
}
