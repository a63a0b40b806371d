import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { TEXT_CURSOR_SHAPES } from '../../../document/text/text-cursor-shapes.ts'
import { checkbox, choice, color, layer, number, point, type EffectRecord } from './param-records.ts'
import { TEXT_ANIMATOR_EASINGS, TEXT_EASING_LINEAR } from './text-easings.ts'
import { DECODE_CHARSETS } from './text-scrambling.ts'

/** The state that each letter or word comes from. */
const TRANSITION_PARAMS: readonly EffectParamDefinition[] = [
  number('completion', 'Progress', 100, [0, 100, 0.1]),
  number('softness', 'Transition Softness', 30, [0, 100, 1]),
  choice('order', 'Order', 0, ['Sequential', 'Random']),
  number('seed', 'Random Seed', 0, [0, 1000, 1], { integer: true, showIf: { param: 'order', equals: 1 } }),
  choice('easing', 'Easing', TEXT_EASING_LINEAR, TEXT_ANIMATOR_EASINGS),
  number('easingAmount', 'Easing Intensity', 100, [0, 100, 1], {
    showIf: { param: 'easing', notEquals: TEXT_EASING_LINEAR },
  }),
  point('position', 'Position', [0, -60]),
  checkbox('uniformScale', 'Uniform Scale', 1),
  point('scale', 'Scale', [100, 100], { linkParam: 'uniformScale' }),
  number('rotation', 'Rotation', 0, [-3600, 3600, 0.1]),
  number('opacity', 'Opacity', 0, [0, 100, 0.1]),
  number('blur', 'Blur', 0, [0, 200, 0.1]),
  checkbox('colorize', 'Override Color'),
  color('color', 'Color', [1, 0.25, 0.25], { showIf: { param: 'colorize', equals: 1 } }),
]

/** How far letters or words may differ; the wavelength counts letters or words. */
function variationParams(wavelength: number): readonly EffectParamDefinition[] {
  return [
    choice('mode', 'Mode', 0, ['Random', 'Waves', 'Uniform', 'Pulse']),
    number('progress', 'Progress', 50, [0, 100, 0.1], { showIf: { param: 'mode', equals: 3 } }),
    number('waveWidth', 'Wavelength', wavelength, [1, 1000, 0.1], {
      perPixel: 0.1,
      showIf: { param: 'mode', in: [1, 3] },
    }),
    number('pulseSmoothness', 'Smoothness', 100, [0, 100, 0.1], { showIf: { param: 'mode', equals: 3 } }),
    number('seed', 'Random Seed', 0, [0, 1000, 1], { integer: true, showIf: { param: 'mode', equals: 0 } }),
    number('evolution', 'Evolution', 0, null, { step: 1, showIf: { param: 'mode', notIn: [2, 3] } }),
    checkbox('bidirectional', 'Both Directions', 0, { showIf: { param: 'mode', notIn: [2, 3] } }),
    point('position', 'Position', [0, 0]),
    checkbox('uniformScale', 'Uniform Scale', 1),
    point('scale', 'Scale', [0, 0], { linkParam: 'uniformScale' }),
    number('rotation', 'Rotation', 0, [-3600, 3600, 0.1]),
    number('opacity', 'Opacity', 0, [0, 100, 0.1]),
    number('blur', 'Blur', 0, [0, 200, 0.1]),
    checkbox('colorize', 'Override Color'),
    color('color', 'Color', [1, 0.25, 0.25], { showIf: { param: 'colorize', equals: 1 } }),
  ]
}

export const TEXT_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'text-typewriter',
    name: 'Typewriter',
    category: 'Text',
    textOnly: true,
    params: [
      number('completion', 'Progress', 100, [0, 100, 0.1]),
      choice('cursor', 'Cursor', 1, ['None', 'Blink', 'Solid']),
      choice('cursorShape', 'Cursor Shape', 0, TEXT_CURSOR_SHAPES),
      number('blinkRate', 'Blink Rate', 2, [0.5, 10, 0.5]),
      number('cursorGap', 'Cursor Gap', 0, [-50, 200, 0.5]),
      number('cursorSize', 'Cursor Size', 60, [5, 200, 0.5], { showIf: { param: 'cursorShape', notEquals: 0 } }),
      number('cursorWidth', 'Cursor Width', 8, [0.5, 100, 0.5], { showIf: { param: 'cursorShape', notIn: [1, 5, 6] } }),
    ],
  },
  {
    id: 'text-decode',
    name: 'Character Decode',
    category: 'Text',
    textOnly: true,
    params: [
      number('completion', 'Progress', 100, [0, 100, 0.1]),
      number('offset', 'Character Offset', 6, [0, 40, 1]),
      choice(
        'charset',
        'Scramble Charset',
        0,
        DECODE_CHARSETS.map(({ label }) => label),
      ),
      number('rate', 'Scramble Rate', 15, [0, 60, 1]),
    ],
  },
  {
    id: 'text-transform-letter',
    name: 'Transition by Letter',
    category: 'Text',
    textOnly: true,
    params: TRANSITION_PARAMS,
  },
  {
    id: 'text-transform-word',
    name: 'Transition by Word',
    category: 'Text',
    textOnly: true,
    params: TRANSITION_PARAMS,
  },
  {
    id: 'text-random-letter',
    name: 'Variation by Letter',
    category: 'Text',
    textOnly: true,
    params: variationParams(6),
  },
  {
    id: 'text-random-word',
    name: 'Variation by Word',
    category: 'Text',
    textOnly: true,
    params: variationParams(3),
  },
  {
    id: 'text-path',
    name: 'Text on Path',
    category: 'Text',
    textOnly: true,
    params: [
      layer('pathLayer', 'Path Layer', { layerFilter: 'path' }),
      number('offset', 'Offset', 0, [-1e9, 1e9, 0.1], { perPixel: 1 }),
      number('pathOffset', 'Path Offset', 0, [-1000, 1000, 0.5], { perPixel: 1 }),
      checkbox('flip', 'Flip Direction'),
      checkbox('orient', 'Orient Glyphs', 1),
    ],
  },
  {
    id: 'text-tracking',
    name: 'Tracking',
    category: 'Text',
    textOnly: true,
    params: [number('amount', 'Tracking Amount', 0, [-50, 500, 0.1])],
  },
]
