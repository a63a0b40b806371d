import { checkbox, choice, color, number, point, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'
import { BLEND_MODE_PARAM, LIGHT_RAYS_TRANSFER_MODES, LIGHT_SWEEP_RECEPTION_MODES } from './effect-blend-modes.ts'

export const LIGHTING_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'drop-shadow',
    name: 'Drop Shadow',
    category: 'Lighting',
    params: [
      QUALITY_PARAM,
      color('shadowColor', 'Shadow Color', [0, 0, 0]),
      number('opacity', 'Opacity', 50, [0, 100, 1]),
      number('direction', 'Direction', 135, [-360, 360, 1]),
      number('distance', 'Distance', 5, [0, 4000, 1]),
      number('softness', 'Softness', 0, [0, 2000, 0.5]),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only'),
    ],
  },
  {
    id: 'inner-shadow',
    name: 'Inner Shadow',
    category: 'Lighting',
    params: [
      QUALITY_PARAM,
      color('shadowColor', 'Shadow Color', [0, 0, 0]),
      number('opacity', 'Opacity', 50, [0, 100, 1]),
      number('direction', 'Direction', 135, [-360, 360, 1]),
      number('distance', 'Distance', 5, [0, 4000, 1]),
      number('softness', 'Softness', 10, [0, 2000, 0.5]),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only'),
    ],
  },
  {
    id: 'long-shadow',
    name: 'Long Shadow',
    category: 'Lighting',
    params: [
      color('shadowColor', 'Shadow Color', [0, 0, 0]),
      number('opacity', 'Opacity', 75, [0, 100, 1]),
      number('direction', 'Direction', 135, [-360, 360, 1]),
      number('length', 'Length', 100, [0, 2000, 1]),
      checkbox('fade', 'Fade Out'),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only'),
    ],
  },
  {
    id: 'cc-light-rays',
    name: 'Ray Burst',
    category: 'Lighting',
    params: [
      number('intensity', 'Intensity', 100, [0, 1000, 1]),
      point('center', 'Center', [0, 0]),
      number('radius', 'Radius', 40, [1, 500, 0.5]),
      number('warpSoftness', 'Warp Softness', 50, [0, 100, 0.5]),
      choice('shape', 'Shape', 0, ['Round', 'Square']),
      number('direction', 'Direction', 0, [-360, 360, 1]),
      checkbox('colorFromSource', 'Color from Source', 1),
      checkbox('allowBrightening', 'Allow Brightening', 1),
      color('color', 'Color', [1, 1, 1]),
      choice('transfer', 'Transfer Mode', 1, LIGHT_RAYS_TRANSFER_MODES.options),
    ],
  },
  {
    id: 'cc-light-sweep',
    name: 'Shine',
    category: 'Lighting',
    params: [
      point('center', 'Center', [0, 0]),
      number('direction', 'Direction', 0, [-360, 360, 1]),
      choice('shape', 'Shape', 0, ['Sharp', 'Smooth']),
      number('width', 'Width', 50, [1, 1000, 0.5]),
      number('sweepIntensity', 'Sweep Intensity', 20, [0, 100, 0.5]),
      number('edgeIntensity', 'Edge Intensity', 50, [0, 200, 0.5]),
      number('edgeThickness', 'Edge Thickness', 4, [0, 20, 0.05]),
      color('lightColor', 'Light Color', [1, 0.98, 0.92]),
      choice('reception', 'Light Reception', 0, LIGHT_SWEEP_RECEPTION_MODES.options),
    ],
  },
]
