import { checkbox, choice, number, point, type EffectRecord } from './param-records.ts'

export const PATH_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'inflate',
    name: 'Inflate',
    category: 'Paths',
    pathOnly: true,
    params: [number('amount', 'Amount', 0, [-200, 200, 0.1])],
  },
  {
    id: 'offset-path',
    name: 'Offset Path',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-1000, 1000, 0.1]),
      number('copies', 'Copies', 1, [1, 50, 1], { integer: true, perPixel: 0.1 }),
      number('copyOffset', 'Copy Offset', 0, [-50, 50, 1], { integer: true }),
      number('miterLimit', 'Miter Limit', 4, [1, 100, 0.1]),
      checkbox('union', 'Union', 1),
    ],
  },
  {
    id: 'swiggle',
    name: 'Swiggle',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-500, 500, 0.1]),
      number('detail', 'Detail', 3, [0.05, 40, 0.05]),
      number('phase', 'Phase', 0, [-3600, 3600, 1]),
      number('seed', 'Seed', 0, [0, 9999, 1], { integer: true }),
      checkbox('points', 'Corner Points'),
    ],
  },
  {
    id: 'wave-path',
    name: 'Wave',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-500, 500, 0.1]),
      number('wavelength', 'Wavelength', 40, [1, 1000, 1]),
      choice('shape', 'Shape', 0, ['Sine', 'Square', 'Triangle', 'Sawtooth']),
      number('phase', 'Phase', 0, [-3600, 3600, 1]),
      checkbox('points', 'Corner Points'),
    ],
  },
  {
    id: 'twist',
    name: 'Twist',
    category: 'Paths',
    pathOnly: true,
    params: [number('angle', 'Angle', 0, [-3600, 3600, 0.1]), point('center', 'Center', [0, 0])],
  },
  {
    id: 'round-corners',
    name: 'Round Corners',
    category: 'Paths',
    pathOnly: true,
    params: [number('radius', 'Radius', 0, [0, 1000, 0.1])],
  },
]
