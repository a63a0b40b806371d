const GOLDEN_ANGLE = 137.508
/** Between the channels of a property. */
const CHANNEL_HUE_STEP = 26
/** How far all curves keep from the interface's accent colour. */
const ACCENT_CLEARANCE = 45
const HUE_CANDIDATES = 720

function hueDistance(a: number, b: number): number {
  const apart = Math.abs(a - b) % 360
  return Math.min(apart, 360 - apart)
}

function baseHue(slot: number, accentHue: number | null, channelCount: number): number {
  const hueOf = (index: number) => (GOLDEN_ANGLE * index) % 360
  if (accentHue === null) return hueOf(slot)
  let accepted = 0
  for (let candidate = 0; candidate < HUE_CANDIDATES; candidate++) {
    const hue = hueOf(candidate)
    const isClear = Array.from({ length: channelCount }, (_, channel) => hue + CHANNEL_HUE_STEP * channel).every(
      (channelHue) => hueDistance(channelHue, accentHue) >= ACCENT_CLEARANCE,
    )
    if (isClear && accepted++ === slot) return hue
  }
  return hueOf(slot)
}

interface GraphPalette {
  /** Degrees; null when the accent is to be ignored. */
  accentHue: number | null
  channelCount: number
}

/** The colour of a property's curve. Properties in different slots differ clearly, their channels less. */
export function graphChannelColor(
  slot: number,
  channelIndex: number,
  { accentHue, channelCount }: GraphPalette,
): string {
  const hue = (baseHue(slot, accentHue, channelCount) + CHANNEL_HUE_STEP * channelIndex) % 360
  return `oklch(0.74 0.17 ${hue.toFixed(1)})`
}

/** Gives plotted properties their slots and takes back those of others: each keeps its own while it is plotted. */
export function assignColorSlots(slots: Map<string, number>, plottedKeys: readonly string[]): void {
  const plotted = new Set(plottedKeys)
  for (const key of slots.keys()) {
    if (!plotted.has(key)) slots.delete(key)
  }
  const used = new Set(slots.values())
  let free = 0
  for (const key of plotted) {
    if (slots.has(key)) continue
    while (used.has(free)) free++
    used.add(free)
    slots.set(key, free)
  }
}
