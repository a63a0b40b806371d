import { checkbox, choice, number, point, type EffectRecord } from './param-records.ts'

export const PATH_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'inflate',
    name: 'Inflate',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-200, 200, 0.1], {
        tooltip: 'Bulges the shape outward. Negative values pinch it inward.',
      }),
    ],
  },
  {
    id: 'offset-path',
    name: 'Offset Path',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-1000, 1000, 0.1], {
        tooltip: 'Moves the outline, in pixels. Positive values grow the shape, negative values shrink it.',
      }),
      number('copies', 'Copies', 1, [1, 50, 1], {
        integer: true,
        perPixel: 0.1,
        tooltip: 'Sets how many outlines are made, each further away than the one before.',
      }),
      number('copyOffset', 'Copy Offset', 0, [-50, 50, 1], {
        integer: true,
        tooltip: 'Shifts the row of outlines, so that it begins closer or further away.',
      }),
      number('miterLimit', 'Miter Limit', 4, [1, 100, 0.1], {
        tooltip: 'Sets how far sharp corners may reach before they are cut off.',
      }),
      checkbox('union', 'Union', 1, { tooltip: 'Merges overlapping outlines into one.' }),
    ],
  },
  {
    id: 'swiggle',
    name: 'Swiggle',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-500, 500, 0.1], { tooltip: 'Sets how far the outline wiggles, in pixels.' }),
      number('detail', 'Detail', 3, [0.05, 40, 0.05], {
        tooltip: 'Sets how many wiggles there are on 100 pixels of the outline.',
      }),
      number('phase', 'Phase', 0, [-3600, 3600, 1], {
        tooltip: 'Changes the wiggles continuously. Animate this value to keep them in motion.',
      }),
      number('seed', 'Seed', 0, [0, 9999, 1], { integer: true }),
      checkbox('points', 'Corner Points', 0, {
        tooltip: 'Connects the wiggles with straight lines instead of curves.',
      }),
    ],
  },
  {
    id: 'wave-path',
    name: 'Wave',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('amount', 'Amount', 0, [-500, 500, 0.1], { tooltip: 'Sets the height of the waves, in pixels.' }),
      number('wavelength', 'Wavelength', 40, [1, 1000, 1], {
        tooltip: 'Sets the length of a wave along the outline, in pixels.',
      }),
      choice('shape', 'Shape', 0, ['Sine', 'Square', 'Triangle', 'Sawtooth'], {
        tooltip: 'Selects the shape of the waves.',
      }),
      number('phase', 'Phase', 0, [-3600, 3600, 1], {
        tooltip: 'Moves the waves along the outline. Animate this value to make them run; 360° equals one wave.',
      }),
      checkbox('points', 'Corner Points', 0, { tooltip: 'Connects the waves with straight lines instead of curves.' }),
    ],
  },
  {
    id: 'twist',
    name: 'Twist',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('angle', 'Angle', 0, [-3600, 3600, 0.1], {
        tooltip: 'Sets how far the outermost points are turned, in degrees.',
      }),
      point('center', 'Center', [0, 0], { tooltip: 'Sets the point around which the shape is twisted.' }),
    ],
  },
  {
    id: 'round-corners',
    name: 'Round Corners',
    category: 'Paths',
    pathOnly: true,
    params: [
      number('radius', 'Radius', 0, [0, 1000, 0.1], { tooltip: 'Sets how far corners are rounded, in pixels.' }),
    ],
  },
]
