import { evaluateProperty } from '../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../document/evaluation/evaluation-context.ts'
import { layerVolumeGain } from '../document/evaluation/layer-volume.ts'
import { layerSourceTime } from '../document/evaluation/time-remap.ts'
import type { Asset, Composition } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { mediumOf } from '../document/records/value-predicates.ts'
import { audioSpectrumAt, averagingOffsets } from './audio-analysis.ts'
import type { Spectrum } from './spectrum.ts'

/**
 * Raises each band to the level that a spectrum gives it. The bands divide the way from one frequency to the other
 * as the ear does: each spans the same interval.
 */
export function accumulateSpectrumBands(
  { mags, binHz }: Spectrum,
  frequencyA: number,
  frequencyB: number,
  bands: Float32Array,
): void {
  const lowest = Math.max(1, Math.min(frequencyA, frequencyB))
  const highest = Math.max(1.0001 * lowest, frequencyA, frequencyB)
  const last = mags.length - 1
  const binAt = (band: number) => (lowest * (highest / lowest) ** (band / bands.length)) / binHz
  for (let band = 0; band < bands.length; band++) {
    const start = binAt(band)
    const end = binAt(band + 1)
    let level = 0
    if (end - start < 1) {
      const middle = (start + end) / 2
      const bin = Math.floor(middle)
      const [a, b] = [mags[Math.min(last, bin)]!, mags[Math.min(last, bin + 1)]!]
      level = a + (b - a) * (middle - bin)
    } else {
      for (let bin = Math.floor(start); bin <= Math.min(last, Math.ceil(end)); bin++)
        level = Math.max(level, mags[bin]!)
    }
    bands[band] = Math.max(bands[band]!, level)
  }
}

interface SpectrumRequest {
  frequencies: { x: number; y: number }
  bandCount: number
  /** Seconds. */
  offset: number
  averageTime: number
  /** Each moment counts with the loudest of three, 45 ms apart. */
  holdsPeaks: boolean
}

export interface BandLevels {
  /** From 0 to 1, from low to high. */
  levels: Float32Array
  /** The sound is still being decoded. */
  isPending: boolean
}

/** How loud each band of a layer's sound is at a time of its composition; silence for what can't be heard. */
export function spectrumBandsOf(
  comp: Composition,
  layer: Layer | null,
  assets: ReadonlyMap<string, Asset>,
  t: number,
  request: SpectrumRequest,
): BandLevels {
  const levels = new Float32Array(request.bandCount)
  const medium = layer ? mediumOf(layer) : null
  const asset = medium && assets.get(medium.assetId)
  const context = makeEvaluationContext(comp)
  const gain = layer && layerVolumeGain(layer, t, context, evaluateProperty)
  if (!layer || !medium || !asset?.objectUrl || !gain) return { levels, isPending: false }
  const { id, objectUrl } = asset
  const time = layerSourceTime(layer, medium.startTime, t, context) + request.offset
  const { x, y } = request.frequencies
  const moments = averagingOffsets(request.averageTime, 0.01)
  const neighbours = request.holdsPeaks ? [-0.045, 0, 0.045] : [0]
  for (const moment of moments) {
    const bands = new Float32Array(request.bandCount)
    for (const neighbour of neighbours) {
      const spectrum = audioSpectrumAt(id, objectUrl, time + moment + neighbour, gain)
      if (spectrum === 'pending') return { levels, isPending: true }
      if (spectrum) accumulateSpectrumBands(spectrum, x, y, bands)
    }
    for (const [band, level] of bands.entries()) levels[band]! += level / moments.length
  }
  return { levels, isPending: false }
}
