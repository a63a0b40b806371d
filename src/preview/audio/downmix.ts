/** Web Audio mixes these down itself; of every other layout it keeps only the first two channels. */
const KNOWN_CHANNEL_COUNTS = [1, 2, 4, 6]

/** Where each channel goes: left, right, both, or nowhere, as the low-frequency channel of 5.1 does. */
const LAYOUTS = new Map([
  [3, 'LRB'],
  [5, 'LRBLR'],
  [7, 'LRB-BLR'],
  [8, 'LRB-LRLR'],
])

/** Sound of which every channel is heard in stereo. */
export function withAllChannelsHeard(buffer: AudioBuffer): AudioBuffer {
  const { numberOfChannels, length, sampleRate } = buffer
  if (KNOWN_CHANNEL_COUNTS.includes(numberOfChannels)) return buffer
  const places = LAYOUTS.get(numberOfChannels) ?? 'LRB-'.padEnd(numberOfChannels, 'LR')
  const stereo = new AudioBuffer({ numberOfChannels: 2, length, sampleRate })
  for (const [side, name] of ['L', 'R'].entries()) {
    const sum = stereo.getChannelData(side)
    for (let channel = 0; channel < numberOfChannels; channel++) {
      if (places[channel] !== name && places[channel] !== 'B') continue
      const gain = channel < 2 ? 1 : Math.SQRT1_2
      const samples = buffer.getChannelData(channel)
      for (let at = 0; at < length; at++) sum[at]! += samples[at]! * gain
    }
  }
  return stereo
}
