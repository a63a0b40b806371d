import { checkbox, number, type EffectRecord } from './param-records.ts'

export const AUDIO_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'audio-reverb',
    name: 'Reverb',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('mix', 'Mix', 30, [0, 100, 0.1]),
      number('roomSize', 'Room Size', 50, [0, 100, 0.1]),
      number('decay', 'Decay (seconds)', 2, [0.1, 10, 0.01]),
      number('damping', 'Damping', 50, [0, 100, 0.1]),
      number('preDelay', 'Pre-delay (milliseconds)', 0, [0, 200, 0.1]),
    ],
  },
  {
    id: 'audio-delay',
    name: 'Delay',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('time', 'Delay Time (milliseconds)', 300, [0, 2000, 0.1]),
      number('feedback', 'Feedback', 30, [0, 95, 0.1]),
      number('mix', 'Mix', 30, [0, 100, 0.1]),
      number('stereoOffset', 'Stereo Offset', 0, [-100, 100, 0.1]),
    ],
  },
  {
    id: 'audio-pitch',
    name: 'Pitch',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('semitones', 'Semitones', 0, [-24, 24, 1], { perPixel: 0.05, integer: true }),
      number('cents', 'Fine (cents)', 0, [-100, 100, 1], { perPixel: 0.5 }),
      checkbox('highQuality', 'High Quality', 0, { static: true }),
    ],
  },
  {
    id: 'audio-bitcrusher',
    name: 'Bitcrusher',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('bits', 'Bit Depth', 8, [1, 16, 1], { integer: true }),
      number('reduction', 'Sample Rate Reduction', 4, [1, 50, 1], { integer: true }),
      number('mix', 'Mix', 100, [0, 100, 0.1]),
    ],
  },
  {
    id: 'audio-distortion',
    name: 'Distortion',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('drive', 'Drive', 30, [0, 100, 0.1]),
      number('tone', 'Tone', 50, [0, 100, 0.1]),
      number('outputGain', 'Output Gain (dB)', 0, [-24, 24, 0.1]),
      number('mix', 'Mix', 100, [0, 100, 0.1]),
    ],
  },
  {
    id: 'audio-pan',
    name: 'Pan',
    category: 'Audio',
    audioOnly: true,
    params: [number('pan', 'Left/Right Pan', 0, [-100, 100, 0.1]), number('width', 'Stereo Width', 100, [0, 200, 0.1])],
  },
  {
    id: 'audio-bass-treble',
    name: 'Bass & Treble',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('bass', 'Bass (dB)', 0, [-24, 24, 0.1]),
      number('treble', 'Treble (dB)', 0, [-24, 24, 0.1]),
      number('outputGain', 'Output Gain (dB)', 0, [-24, 24, 0.1]),
    ],
  },
]
