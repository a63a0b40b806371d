import { emptyPath } from '../../../document/records/layer-factory.ts'
import { checkbox, choice, color, layer, number, other, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'

export const KEYING_AND_MASK_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'chroma-key',
    name: 'Chroma Key',
    category: 'Keying',
    params: [
      color('keyColor', 'Key Color', [0.1, 0.75, 0.2]),
      number('screenGain', 'Screen Gain', 100, [10, 200, 1]),
      number('screenBalance', 'Screen Balance', 50, [0, 100, 1]),
      number('clipBlack', 'Clip Black', 0, [0, 100, 0.5]),
      number('clipWhite', 'Clip White', 100, [0, 100, 0.5]),
      number('spillSuppression', 'Spill Suppression', 66, [0, 100, 1]),
      number('despillBias', 'Despill Bias', 50, [0, 100, 1]),
      number('matteChoke', 'Matte Shrink/Grow', 0, [-100, 100, 0.1], { unit: '%' }),
      number('matteSoftness', 'Matte Softness', 0, [0, 50, 0.1], { unit: 'px' }),
      choice('view', 'View', 0, ['Final Result', 'Matte', 'Screen Matte', 'Despilled Source'], { static: true }),
    ],
  },
  {
    id: 'linear-color-key',
    name: 'Linear Color Key',
    category: 'Keying',
    params: [
      color('keyColor', 'Key Color', [0.1, 0.75, 0.2]),
      choice('matchColors', 'Match Colors', 0, ['Using RGB', 'Using Hue', 'Using Chroma']),
      number('tolerance', 'Matching Tolerance', 10, [0, 100, 0.1], { unit: '%' }),
      number('softness', 'Matching Softness', 0, [0, 100, 0.1], { unit: '%' }),
      choice('keyOperation', 'Key Operation', 0, ['Key Colors', 'Keep Colors']),
      choice('view', 'View', 0, ['Final Output', 'Matte Only'], { static: true }),
    ],
  },
  {
    id: 'alpha-offset',
    name: 'Alpha Offset',
    category: 'Keying',
    params: [QUALITY_PARAM, number('choke', 'Choke Matte', 0, [-100, 100, 0.5])],
  },
  {
    id: 'mask',
    name: 'Mask',
    category: 'Mask',
    hidden: true,
    params: [
      other('path', 'path', 'Mask Path', emptyPath()),
      choice('mode', 'Mode', 0, ['Add', 'Subtract', 'None']),
      number('feather', 'Mask Feather', 0, [0, 500, 0.5]),
      number('opacity', 'Mask Opacity', 100, [0, 100, 1]),
      number('expansion', 'Mask Expansion', 0, [-500, 500, 0.5]),
      checkbox('inverted', 'Inverted'),
    ],
  },
  {
    id: 'stencil',
    name: 'Stencil',
    category: 'Misc',
    params: [
      layer('stencilLayer', 'Stencil Layer'),
      choice('channel', 'Stencil Channel', 3, ['Red', 'Green', 'Blue', 'Alpha', 'Luminance']),
      checkbox('invert', 'Invert'),
      number('blend', 'Blend With Original', 0, [0, 100, 1]),
    ],
  },
]
