import { checkbox, choice, number, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'

export const TIME_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'ghosts',
    name: 'Ghosts',
    category: 'Time',
    timeEffect: true,
    params: [
      number('echoTime', 'Echo Time (ms)', -33, [-5000, 5000, 1], { perPixel: 0.5, integer: true }),
      number('numEchoes', 'Number Of Echoes', 1, [0, 32, 1], { perPixel: 0.1 }),
      number('substeps', 'Substeps', 1, [1, 64, 1], { perPixel: 0.1, integer: true }),
      number('startingIntensity', 'Starting Intensity', 1, [0, 1, 0.01]),
      number('decay', 'Decay', 1, [0, 1, 0.01]),
      choice('operator', 'Echo Operator', 0, [
        'Add',
        'Maximum',
        'Minimum',
        'Screen',
        'Composite in Back',
        'Composite in Front',
        'Blend',
      ]),
    ],
  },
  {
    id: 'stutter',
    name: 'Frame Drop',
    category: 'Time',
    timeEffect: true,
    params: [number('frameRate', 'Frame Rate', 24, [0.1, 120, 0.1])],
  },
  {
    id: 'temporal-blur',
    name: 'Temporal Blur',
    category: 'Time',
    aliases: ['Vector Blur', 'Optical Flow Blur', 'Pixel Motion Blur', 'Motion Vector Blur'],
    timeEffect: true,
    params: [
      QUALITY_PARAM,
      number('vectorDetail', 'Vector Detail', 50, [0, 100, 1], { unit: '%' }),
      number('shutterAngle', 'Shutter Angle', 180, [0, 3600, 1], { unit: '°' }),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
]
