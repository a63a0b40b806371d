/*
 * Translates a Photoshop adjustment into an effect id with a flat set of parameters. The
 * adjustment's type picks the effect, settings it lacks take defaults, and null tells the caller
 * that there is no counterpart. Levels and curves share one step that runs a mapper over the
 * channels and merges what comes back into a single object, so the channel name at the front of
 * each key is what keeps red, green and blue apart.
 */
import type { AdjustmentLayer, CurvesAdjustmentChannel, LevelsAdjustmentChannel } from 'ag-psd'
import { clamp } from '../../base/clamp.ts'
import type { PathValue } from '../../document/records/value-types.ts'
import type { ImportedEffect } from './psd-types.ts'

type Params = ImportedEffect['params']

export const MAX_CURVE_POINTS = 8
const CHANNEL_NAMES = ['rgb', 'red', 'green', 'blue']

/** Null for an adjustment that no effect stands for. */
export function mapPsdAdjustment(adjustment: AdjustmentLayer, isGrayscale: boolean): ImportedEffect | null {
  const effect = (effectId: string, params: Params = {}) => ({ effectId, params })
  // The first channel of a grey document is all that there is of its colour.
  const channelNames = isGrayscale ? ['rgb', 'rgb'] : CHANNEL_NAMES
  // Channels are matched to names by position. A missing channel yields undefined, which
  // Object.assign passes over, and where two channels give the same key the later one wins.
  const perChannel = <Channel>(channels: Channel[] = [], map: (name: string, channel: Channel) => Params): Params =>
    Object.assign({}, ...channelNames.map((name, index) => channels[index] && map(name, channels[index])))
  switch (adjustment.type) {
    case 'levels':
      return effect('levels-rgba', perChannel(adjustment.channels, levelsParams))
    case 'curves':
      return effect('curves', perChannel(adjustment.channels, curveParams))
    case 'invert':
      return effect('invert')
    case 'threshold':
      return effect('threshold', { level: adjustment.level ?? 128 })
    case 'brightness/contrast': {
      const { brightness = 0, contrast = 0 } = adjustment
      return effect('brightness-contrast', { brightness, contrast })
    }
    case 'exposure': {
      const { exposure = 0, offset = 0, gamma = 1 } = adjustment
      return effect('exposure', { exposure, offset, gamma })
    }
    case 'hue/saturation': {
      const { hue = 0, saturation = 0, lightness = 0 } = adjustment.master ?? {}
      return adjustment.colorize ? null : effect('hue-saturation', { hue, saturation, lightness })
    }
    case 'black & white': {
      const { reds = 40, yellows = 60, greens = 40, cyans = 60, blues = 20, magentas = 80 } = adjustment
      return adjustment.useTint ? null : effect('black-white', { reds, yellows, greens, cyans, blues, magentas })
    }
    default:
      return null
  }
}

/** Nothing for a channel that was left as it is. */
function levelsParams(name: string, levels: LevelsAdjustmentChannel): Params {
  const { shadowInput, highlightInput, shadowOutput, highlightOutput, midtoneInput } = levels
  const isWhole = shadowInput === 0 && highlightInput === 255 && shadowOutput === 0 && highlightOutput === 255
  // Black and white points alone don't decide it: a changed midtone on an otherwise full range
  // must still be written out.
  if (isWhole && midtoneInput === 1) return {}
  return {
    [`${name}InputBlack`]: shadowInput / 255,
    [`${name}InputWhite`]: highlightInput / 255,
    [`${name}OutputBlack`]: shadowOutput / 255,
    [`${name}OutputWhite`]: highlightOutput / 255,
    [`${name}Gamma`]: midtoneInput,
  }
}

function curveParams(name: string, points: CurvesAdjustmentChannel): Params {
  if (points.length < 2) return {}
  const sorted = points.toSorted((a, b) => a.input - b.input)
  const count = Math.min(sorted.length, MAX_CURVE_POINTS)
  const vertices = Array.from({ length: count }, (_, index) => {
    // Picks points evenly by their place in the sorted list, keeping the first and the last. Ten
    // points give the indexes 0, 1, 3, 4, 5, 6, 8 and 9; eight or fewer are all taken. The return
    // for fewer than two points keeps the divisor above zero.
    const { input, output } = sorted[Math.round((index * (sorted.length - 1)) / (count - 1))]!
    return { p: { x: clamp(input / 255, 0, 1), y: clamp(output / 255, 0, 1) }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }
  })
  return { [`${name}Curve`]: { closed: false, vertices } satisfies PathValue }
}
