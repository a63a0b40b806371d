import { checkbox, number, type EffectRecord } from './param-records.ts'
import { HELP_MIX } from './shared-help.ts'

export const AUDIO_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'audio-reverb',
    name: 'Reverb',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('mix', 'Mix', 30, [0, 100, 0.1], { tooltip: HELP_MIX }),
      number('roomSize', 'Room Size', 50, [0, 100, 0.1], {
        tooltip: 'Sets the size of the room. Larger rooms ring longer.',
      }),
      number('decay', 'Decay (seconds)', 2, [0.1, 10, 0.01], {
        tooltip: 'Sets how long the reverb takes to fade, in seconds.',
      }),
      number('damping', 'Damping', 50, [0, 100, 0.1], {
        tooltip: 'Sets how much the room absorbs high frequencies. Higher values sound darker.',
      }),
      number('preDelay', 'Pre-delay (milliseconds)', 0, [0, 200, 0.1], {
        tooltip: 'Sets the time before the reverb begins, in milliseconds.',
      }),
    ],
  },
  {
    id: 'audio-delay',
    name: 'Delay',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('time', 'Delay Time (milliseconds)', 300, [0, 2000, 0.1], {
        tooltip: 'Sets the time between echoes, in milliseconds.',
      }),
      number('feedback', 'Feedback', 30, [0, 95, 0.1], {
        tooltip: 'Sets how much of each echo is repeated. Higher values give more echoes.',
      }),
      number('mix', 'Mix', 30, [0, 100, 0.1], { tooltip: HELP_MIX }),
      number('stereoOffset', 'Stereo Offset', 0, [-100, 100, 0.1], {
        tooltip: 'Gives the left and right channels different delays, which widens the sound.',
      }),
    ],
  },
  {
    id: 'audio-pitch',
    name: 'Pitch',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('semitones', 'Semitones', 0, [-24, 24, 1], {
        perPixel: 0.05,
        integer: true,
        tooltip: 'Shifts pitch in semitones without changing duration. A shift of 12 semitones equals one octave.',
      }),
      number('cents', 'Fine (cents)', 0, [-100, 100, 1], {
        perPixel: 0.5,
        tooltip: 'Fine-tunes the pitch in hundredths of a semitone.',
      }),
      checkbox('highQuality', 'High Quality', 0, {
        static: true,
        tooltip: 'Shifts the pitch more smoothly, which takes more computing power.',
      }),
    ],
  },
  {
    id: 'audio-bitcrusher',
    name: 'Bitcrusher',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('bits', 'Bit Depth', 8, [1, 16, 1], {
        integer: true,
        tooltip: 'Sets how many bits each sample has. Lower values sound rougher.',
      }),
      number('reduction', 'Sample Rate Reduction', 4, [1, 50, 1], {
        integer: true,
        tooltip: 'Sets how many samples each value is held for. Higher values sound duller and more metallic.',
      }),
      number('mix', 'Mix', 100, [0, 100, 0.1], { tooltip: HELP_MIX }),
    ],
  },
  {
    id: 'audio-distortion',
    name: 'Distortion',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('drive', 'Drive', 30, [0, 100, 0.1], { tooltip: 'Sets how strongly the sound is saturated.' }),
      number('tone', 'Tone', 50, [0, 100, 0.1], {
        tooltip: 'Sets how bright the distorted sound is. Lower values remove high frequencies.',
      }),
      number('outputGain', 'Output Gain (dB)', 0, [-24, 24, 0.1], {
        tooltip: 'Adjusts the volume after the distortion, in decibels.',
      }),
      number('mix', 'Mix', 100, [0, 100, 0.1], { tooltip: HELP_MIX }),
    ],
  },
  {
    id: 'audio-pan',
    name: 'Pan',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('pan', 'Left/Right Pan', 0, [-100, 100, 0.1], {
        tooltip:
          'Moves the sound between the left and right speakers. Negative values move it left, positive values right.',
      }),
      number('width', 'Stereo Width', 100, [0, 200, 0.1], {
        tooltip: 'Sets how wide the stereo image is. At 0, the sound is mono; at 100, it is unchanged.',
      }),
    ],
  },
  {
    id: 'audio-bass-treble',
    name: 'Bass & Treble',
    category: 'Audio',
    audioOnly: true,
    params: [
      number('bass', 'Bass (dB)', 0, [-24, 24, 0.1], { tooltip: 'Raises or lowers low frequencies, in decibels.' }),
      number('treble', 'Treble (dB)', 0, [-24, 24, 0.1], {
        tooltip: 'Raises or lowers high frequencies, in decibels.',
      }),
      number('outputGain', 'Output Gain (dB)', 0, [-24, 24, 0.1], {
        tooltip: 'Adjusts the volume after the filters, in decibels.',
      }),
    ],
  },
]
