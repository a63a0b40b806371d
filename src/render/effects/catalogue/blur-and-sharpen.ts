import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { checkbox, choice, layer, number, point, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'

/** The shape of a lens's opening and how bright spots fill it. */
const LENS_APERTURE_PARAMS: readonly EffectParamDefinition[] = [
  number('blades', 'Aperture Blades', 6, [0, 12, 1], { integer: true }),
  number('rotation', 'Blade Rotation', 0, [-180, 180, 1]),
  number('ratioPercent', 'Blade Ratio', 50, [0, 100, 1], { unit: '%' }),
  number('bloom', 'Highlight Bloom', 3, [1, 8, 0.1]),
]

export const BLUR_AND_SHARPEN_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'gaussian-blur',
    name: 'Gaussian Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('radius', 'Blurriness', 12, [0, 2000, 0.5]),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'lens-blur',
    name: 'Camera Lens Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      choice('mode', 'Focus Mode', 0, ['Uniform', 'Radial', 'Linear']),
      number('radius', 'Blur Radius', 24, [0, 1000, 0.5]),
      ...LENS_APERTURE_PARAMS,
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
      number('innerScale', 'Inner Focus', 0.4, [0, 0.98, 0.01]),
      point('center', 'Center', [0, 0]),
      point('size', 'Radius', [200, 200], { noPointControl: true }),
      point('linearStart', 'Linear Start', [0, -150]),
      point('linearEnd', 'Linear End', [0, 150]),
    ],
  },
  {
    id: 'blur-map',
    name: 'Blur Map',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      choice('blurType', 'Blur Type', 0, ['Gaussian', 'Camera Lens']),
      layer('mapLayer', 'Map Layer'),
      choice('channel', 'Blur Source', 4, ['Red', 'Green', 'Blue', 'Alpha', 'Luminance']),
      number('maxRadius', 'Max Blur', 25, [0, 500, 0.5]),
      ...LENS_APERTURE_PARAMS.map((param) => ({ ...param, showIf: { param: 'blurType', equals: 1 } })),
      checkbox('invert', 'Invert Map'),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'high-pass-filter',
    name: 'High-Pass Filter',
    category: 'Blur & Sharpen',
    aliases: ['High Pass', 'High Pass Filter'],
    params: [
      number('radius', 'Radius', 10, [0, 2000, 0.5]),
      number('amount', 'Amount', 100, [0, 1000, 1], { unit: '%' }),
      choice('mode', 'Mode', 0, ['RGB', 'Luminance']),
      QUALITY_PARAM,
    ],
  },
  {
    id: 'sharpen',
    name: 'Sharpen',
    category: 'Blur & Sharpen',
    params: [number('amount', 'Amount', 50, [0, 1000, 1])],
  },
  {
    id: 'unsharp-mask',
    name: 'Unsharp Mask',
    category: 'Blur & Sharpen',
    params: [
      number('amount', 'Amount', 50, [0, 1000, 1]),
      number('radius', 'Radius', 1, [0.25, 64, 0.25]),
      number('threshold', 'Threshold', 0, [0, 255, 1]),
      choice('mode', 'Mode', 0, ['Luminance', 'RGB']),
      QUALITY_PARAM,
    ],
  },
  {
    id: 'detail-sharpen',
    name: 'Detail',
    category: 'Blur & Sharpen',
    params: [
      number('fine', 'Fine', 60, [-200, 500, 1]),
      number('medium', 'Medium', 30, [-200, 500, 1]),
      number('coarse', 'Coarse', 0, [-200, 500, 1]),
      number('scale', 'Scale', 1, [0.25, 8, 0.05]),
      number('threshold', 'Threshold', 0, [0, 255, 1]),
      QUALITY_PARAM,
    ],
  },
  {
    id: 'cc-cross-blur',
    name: 'Cross Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('radiusX', 'Radius X', 20, [0, 1000, 1]),
      number('radiusY', 'Radius Y', 20, [0, 1000, 1]),
      choice('transfer', 'Transfer Mode', 0, ['Blend', 'Add', 'Screen', 'Lighten']),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'radial-blur',
    name: 'Radial Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      choice('type', 'Type', 0, ['Rotate', 'Straight Zoom', 'Fading Zoom']),
      number('amount', 'Amount', 20, [0, 2000, 0.5]),
      point('center', 'Center', [0, 0]),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'fast-box-blur',
    name: 'Fast Box Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('radius', 'Blur Radius', 10, [0, 2000, 0.5]),
      choice('dimensions', 'Blur Dimensions', 0, ['Horizontal and Vertical', 'Horizontal', 'Vertical']),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'directional-blur',
    name: 'Directional Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('direction', 'Direction', 0, [-360, 360, 1]),
      number('length', 'Blur Length', 10, [0, 4000, 0.5]),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
  {
    id: 'channel-blur',
    name: 'Channel Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('redBlur', 'Red Blurriness', 0, [0, 2000, 0.5]),
      number('greenBlur', 'Green Blurriness', 0, [0, 2000, 0.5]),
      number('blueBlur', 'Blue Blurriness', 0, [0, 2000, 0.5]),
      number('alphaBlur', 'Alpha Blurriness', 0, [0, 2000, 0.5]),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
      choice('dimensions', 'Blur Dimensions', 0, ['Horizontal and Vertical', 'Horizontal', 'Vertical']),
    ],
  },
  {
    id: 'zoom-blur',
    name: 'Zoom Blur',
    category: 'Blur & Sharpen',
    params: [
      QUALITY_PARAM,
      number('amount', 'Amount', 20, [-2000, 2000, 0.5]),
      choice('fade', 'Type', 0, ['Straight Zoom', 'Fading Zoom']),
      point('center', 'Center', [0, 0]),
      checkbox('repeatEdge', 'Repeat Edge Pixels'),
    ],
  },
]
