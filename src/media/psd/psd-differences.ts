/*
 * Compares a layer as Photoshop stored it with the record made from it, and words what was lost as
 * notes for the user. Each check yields either a sentence or some empty value, and the final
 * filter keeps the sentences. The record must already have its effects and blend mode, because the
 * check on fill opacity depends on both.
 */
import type { AdjustmentLayer, Layer } from 'ag-psd'
import { MAX_CURVE_POINTS } from './psd-adjustments.ts'
import type { PsdLayerRecord } from './psd-types.ts'

const HUE_RANGES = ['reds', 'yellows', 'greens', 'cyans', 'blues', 'magentas'] as const
/** With these, less fill is not the same as less opacity. */
const FILL_SENSITIVE_MODES = new Set([
  'color-burn',
  'color-dodge',
  'vivid-light',
  'linear-light',
  'hard-mix',
  'difference',
  'exclusion',
  'add',
])

/** What the layer has that its record can't show, in words. */
export function layerDifferences(layer: Layer, { effects, blendMode }: PsdLayerRecord): string[] {
  // Fill of 0.5 on a plain normal layer equals opacity of 0.5 and needs no note; the same fill
  // with a layer effect does.
  const isFillSpecial = (layer.fillOpacity ?? 1) !== 1 && (effects.length > 0 || FILL_SENSITIVE_MODES.has(blendMode))
  return [
    (layer.knockout || layer.channelBlendingRestrictions?.length) &&
      'advanced knockout/channel blending is not reproduced.',
    hasBlendIf(layer) && 'Photoshop Blend If ranges are not reproduced.',
    layer.adjustment && adjustmentDifference(layer.adjustment),
    layer.artboard && 'artboard content is retained in document coordinates; artboard cropping/background may differ.',
    isFillSpecial && 'Photoshop Fill opacity is approximated with layer opacity.',
  ].filter((text) => typeof text === 'string')
}

function hasBlendIf({ blendingRanges }: Layer): boolean {
  if (!blendingRanges) return false
  const { compositeGrayBlendSource, compositeGraphBlendDestinationRange, ranges } = blendingRanges
  const ofChannels = ranges.flatMap(({ sourceRange, destRange }) => [sourceRange, destRange])
  // A range that runs 0,0,255,255 hides nothing, so one range that differs is enough to count as
  // Blend If.
  return [compositeGrayBlendSource, compositeGraphBlendDestinationRange, ...ofChannels].some(
    (range) => range.join() !== '0,0,255,255',
  )
}

function adjustmentDifference(adjustment: AdjustmentLayer): string | null {
  if (adjustment.type === 'curves') {
    // Looks at the four channels that can be mapped. The sentence below spells out eight, so it
    // must change together with MAX_CURVE_POINTS.
    const isSimplified = adjustment.channels?.slice(0, 4).some((points) => points?.length > MAX_CURVE_POINTS)
    return isSimplified ? 'tone curves were simplified to eight control points per channel.' : null
  }
  if (adjustment.type !== 'hue/saturation') return null
  if (adjustment.colorize) return 'Hue/Saturation “Colorize” is not supported, so the layer was skipped.'
  const edited = HUE_RANGES.filter((name) => {
    const range = adjustment[name]
    // A range whose three shifts are all zero counts as unedited.
    return range && (range.hue || range.saturation || range.lightness)
  })
  if (edited.length === 0) return null
  return `only the Master Hue/Saturation settings were imported; edits to ${edited.join(', ')} were dropped.`
}
