import { emptyPath } from '../../../document/layers/layer-factory.ts'
import { CHROMA_KEY_PASSES } from '../shaders/chroma-key-shaders.ts'
import { ALPHA_OFFSET_PASSES, LINEAR_COLOR_KEY_PASS, STENCIL_PASS } from '../shaders/keying-shaders.ts'
import { checkbox, choice, color, layer, number, other, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'
import { HELP_BLEND_WITH_ORIGINAL } from './shared-help.ts'

export const KEYING_AND_MASK_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'chroma-key',
    name: 'Chroma Key',
    category: 'Keying',
    inDisplayColors: true,
    params: [
      color('keyColor', 'Key Color', [0.1, 0.75, 0.2], {
        isSourceColor: true,
        tooltip: 'Sets the color of the screen to remove. Pick it close to the subject.',
      }),
      number('screenGain', 'Screen Gain', 100, [10, 200, 1], {
        tooltip: 'Sets how strongly the screen color is removed. Raise it until the screen is fully transparent.',
      }),
      number('screenBalance', 'Screen Balance', 50, [0, 100, 1], {
        tooltip:
          'Balances the two other color channels against the screen. Adjust it when parts of the subject turn transparent.',
      }),
      number('clipBlack', 'Clip Black', 0, [0, 100, 0.5], {
        tooltip: 'Makes everything below this opacity fully transparent. Raise it to clean up the screen.',
      }),
      number('clipWhite', 'Clip White', 100, [0, 100, 0.5], {
        tooltip: 'Makes everything above this opacity fully opaque. Lower it to close holes in the subject.',
      }),
      number('spillSuppression', 'Spill Suppression', 66, [0, 100, 1], {
        tooltip: 'Removes the color that the screen casts on the subject.',
      }),
      number('despillBias', 'Despill Bias', 50, [0, 100, 1], {
        tooltip: 'Sets how much of the brightness lost with the spill is given back.',
      }),
      number('matteChoke', 'Matte Shrink/Grow', 0, [-100, 100, 0.1], {
        unit: '%',
        tooltip: 'Moves the edge of the subject. Positive values shrink it, negative values grow it.',
      }),
      number('matteSoftness', 'Matte Softness', 0, [0, 50, 0.1], {
        unit: 'px',
        tooltip: 'Softens the edge of the subject, in pixels.',
      }),
      choice('view', 'View', 0, ['Final Result', 'Matte', 'Screen Matte', 'Despilled Source'], {
        static: true,
        tooltip: 'Selects what is shown: the result, or an aid for adjusting the key.',
      }),
    ],
    passes: CHROMA_KEY_PASSES,
  },
  {
    id: 'linear-color-key',
    name: 'Linear Color Key',
    category: 'Keying',
    inDisplayColors: true,
    params: [
      color('keyColor', 'Key Color', [0.1, 0.75, 0.2], {
        isSourceColor: true,
        tooltip: 'Sets the color to remove or keep.',
      }),
      choice('matchColors', 'Match Colors', 0, ['Using RGB', 'Using Hue', 'Using Chroma'], {
        tooltip: 'Selects whether colors are compared as a whole, by their hue or by their color without brightness.',
      }),
      number('tolerance', 'Matching Tolerance', 10, [0, 100, 0.1], {
        unit: '%',
        tooltip: 'Sets how similar colors must be to match. Higher values match more of them.',
      }),
      number('softness', 'Matching Softness', 0, [0, 100, 0.1], {
        unit: '%',
        tooltip: 'Sets how gradually colors beyond the tolerance become opaque.',
      }),
      choice('keyOperation', 'Key Operation', 0, ['Key Colors', 'Keep Colors'], {
        tooltip: 'Selects whether matching colors are removed or are the only ones kept.',
      }),
      choice('view', 'View', 0, ['Final Output', 'Matte Only'], {
        static: true,
        tooltip: 'Selects whether the result or only the matte is shown.',
      }),
    ],
    passes: [LINEAR_COLOR_KEY_PASS],
  },
  {
    id: 'alpha-offset',
    name: 'Alpha Offset',
    category: 'Keying',
    params: [
      QUALITY_PARAM,
      number('choke', 'Choke Matte', 0, [-100, 100, 0.5], {
        tooltip: "Moves the layer's edge, in pixels. Positive values shrink the layer, negative values grow it.",
      }),
    ],
    passes: ALPHA_OFFSET_PASSES,
  },
  {
    id: 'mask',
    name: 'Mask',
    category: 'Mask',
    hidden: true,
    params: [
      other('path', 'path', 'Mask Path', emptyPath(), { tooltip: 'Sets the outline of the mask.' }),
      choice('mode', 'Mode', 0, ['Add', 'Subtract', 'None'], {
        tooltip: 'Selects whether the mask adds to the visible area, cuts out of it or does nothing.',
      }),
      number('feather', 'Mask Feather', 0, [0, 500, 0.5], { tooltip: 'Softens the edge of the mask, in pixels.' }),
      number('opacity', 'Mask Opacity', 100, [0, 100, 1], { tooltip: 'Sets how strongly the mask applies.' }),
      number('expansion', 'Mask Expansion', 0, [-500, 500, 0.5], {
        tooltip: 'Moves the edge of the mask, in pixels. Positive values grow it, negative values shrink it.',
      }),
      checkbox('inverted', 'Inverted', 0, { tooltip: 'Exchanges the inside and the outside of the mask.' }),
    ],
  },
  {
    id: 'stencil',
    name: 'Stencil',
    category: 'Misc',
    params: [
      layer('stencilLayer', 'Stencil Layer', {
        tooltip: 'Selects the layer that decides which parts of this one are visible.',
      }),
      choice('channel', 'Stencil Channel', 3, ['Red', 'Green', 'Blue', 'Alpha', 'Luminance'], {
        tooltip: 'Selects which channel of the stencil layer is read. High values keep this layer visible.',
      }),
      checkbox('invert', 'Invert', 0, { tooltip: 'Reverses the stencil, so that its high values hide this layer.' }),
      number('blend', 'Blend With Original', 0, [0, 100, 1], { tooltip: HELP_BLEND_WITH_ORIGINAL }),
    ],
    passes: [STENCIL_PASS],
  },
]
