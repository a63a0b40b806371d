/** Web Audio mixes these down itself; of most other layouts it keeps only the first two channels. */
const KNOWN_CHANNEL_COUNTS = [1, 2, 4]

/** Where each channel goes: left, right, both, or nowhere, as the low-frequency channel of 5.1 does. */
const LAYOUTS = new Map([
  [3, 'LRB'],
  [5, 'LRBLR'],
  [7, 'LRB-BLR'],
  [8, 'LRB-LRLR'],
])

/** How much of each channel is heard on which side: 0 is left, 1 is right. Null for sound that stays as it is. */
export function stereoShares(channelCount: number): { channel: number; side: number; gain: number }[] | null {
  if (KNOWN_CHANNEL_COUNTS.includes(channelCount)) return null
  const places = LAYOUTS.get(channelCount) ?? 'LRB-'.padEnd(channelCount, 'LR')
  return Array.from(places).flatMap((place, channel) =>
    ['L', 'R'].flatMap((name, side) =>
      place === name || place === 'B' ? { channel, side, gain: channel < 2 ? 1 : Math.SQRT1_2 } : [],
    ),
  )
}

/** The same sound with every channel heard in stereo. */
export function withAllChannelsHeard(channels: Float32Array[]): Float32Array[] {
  const shares = stereoShares(channels.length)
  if (!shares) return channels
  const stereo = [0, 1].map(() => new Float32Array(channels[0]!.length))
  for (const { channel, side, gain } of shares) {
    const [sum, samples] = [stereo[side]!, channels[channel]!]
    for (let at = 0; at < sum.length; at++) sum[at]! += samples[at]! * gain
  }
  return stereo
}
