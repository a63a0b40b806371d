import { readsAround } from '../shaders/pass-reach.ts'
import { checkbox, choice, number, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'
import { temporalBlurSettings } from './temporal-blur-settings.ts'

export const TIME_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'ghosts',
    name: 'Ghosts',
    category: 'Time',
    timeEffect: true,
    params: [
      number('echoTime', 'Echo Time (ms)', -33, [-5000, 5000, 1], {
        perPixel: 0.5,
        integer: true,
        tooltip:
          'Sets the time between echoes in milliseconds. Negative values show earlier moments, positive values later ones.',
      }),
      number('numEchoes', 'Number Of Echoes', 1, [0, 32, 1], {
        perPixel: 0.1,
        tooltip: 'Sets how many echoes are shown besides the current image.',
      }),
      number('substeps', 'Substeps', 1, [1, 64, 1], {
        perPixel: 0.1,
        integer: true,
        tooltip: 'Adds images between the echoes, which turns separate echoes into a continuous trail.',
      }),
      number('startingIntensity', 'Starting Intensity', 1, [0, 1, 0.01], {
        tooltip: 'Sets the intensity of the current image, from which the echoes decay.',
      }),
      number('decay', 'Decay', 1, [0, 1, 0.01], {
        tooltip: 'Sets how much of its intensity each echo keeps from the one before. At 1, all are equally strong.',
      }),
      choice(
        'operator',
        'Echo Operator',
        0,
        ['Add', 'Maximum', 'Minimum', 'Screen', 'Composite in Back', 'Composite in Front', 'Blend'],
        { tooltip: 'Selects how the echoes are combined with each other.' },
      ),
    ],
  },
  {
    id: 'stutter',
    name: 'Frame Drop',
    category: 'Time',
    timeEffect: true,
    params: [
      number('frameRate', 'Frame Rate', 24, [0.1, 120, 0.1], {
        tooltip: 'Sets how many different images are shown per second. Lower values make the motion more jerky.',
      }),
    ],
  },
  {
    id: 'temporal-blur',
    name: 'Temporal Blur',
    category: 'Time',
    aliases: ['Vector Blur', 'Optical Flow Blur', 'Pixel Motion Blur', 'Motion Vector Blur'],
    timeEffect: true,
    reach: [{ reads: readsAround((params) => 250 * temporalBlurSettings(params).exposure) }],
    params: [
      QUALITY_PARAM,
      number('vectorDetail', 'Vector Detail', 50, [0, 100, 1], {
        unit: '%',
        tooltip: 'Sets how precisely motion is analyzed. Higher values follow smaller parts but take longer to render.',
      }),
      number('shutterAngle', 'Shutter Angle', 180, [0, 3600, 1], {
        unit: '°',
        tooltip: 'Sets the length of the blur. At 360°, it covers the motion of one whole frame.',
      }),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
]
