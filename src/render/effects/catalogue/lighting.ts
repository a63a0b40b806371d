import { RAY_BURST_PASSES, SHINE_PASS } from '../shaders/light-shaders.ts'
import { DROP_SHADOW_PASSES, INNER_SHADOW_PASSES, LONG_SHADOW_PASSES } from '../shaders/shadow-shaders.ts'
import { BLEND_MODE_PARAM, LIGHT_RAYS_TRANSFER_MODES, LIGHT_SWEEP_RECEPTION_MODES } from './effect-blend-modes.ts'
import { checkbox, choice, color, number, point, type EffectRecord } from './param-records.ts'
import { QUALITY_PARAM } from './quality.ts'
import { HELP_BLEND_MODE } from './shared-help.ts'

export const LIGHTING_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'drop-shadow',
    name: 'Drop Shadow',
    category: 'Lighting',
    params: [
      QUALITY_PARAM,
      color('shadowColor', 'Shadow Color', [0, 0, 0], { tooltip: 'Sets the color of the shadow.' }),
      number('opacity', 'Opacity', 50, [0, 100, 1], { tooltip: 'Sets how opaque the shadow is.' }),
      number('direction', 'Direction', 135, [-360, 360, 1], {
        tooltip: 'Sets the direction in which the shadow falls. At 0°, it falls upward; at 90°, to the right.',
      }),
      number('distance', 'Distance', 5, [0, 4000, 1], {
        tooltip: 'Sets how far the shadow falls from the layer, in pixels.',
      }),
      number('softness', 'Softness', 0, [0, 2000, 0.5], {
        tooltip: 'Sets how soft the edge of the shadow is, in pixels.',
      }),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only', 0, { tooltip: 'Shows the shadow without the layer.' }),
    ],
    passes: DROP_SHADOW_PASSES,
  },
  {
    id: 'inner-shadow',
    name: 'Inner Shadow',
    category: 'Lighting',
    params: [
      QUALITY_PARAM,
      color('shadowColor', 'Shadow Color', [0, 0, 0], { tooltip: 'Sets the color of the shadow.' }),
      number('opacity', 'Opacity', 50, [0, 100, 1], { tooltip: 'Sets how opaque the shadow is.' }),
      number('direction', 'Direction', 135, [-360, 360, 1], {
        tooltip: 'Sets the direction in which the shadow falls. At 0°, it falls upward; at 90°, to the right.',
      }),
      number('distance', 'Distance', 5, [0, 4000, 1], {
        tooltip: 'Sets how far the shadow reaches into the layer from its edge, in pixels.',
      }),
      number('softness', 'Softness', 10, [0, 2000, 0.5], {
        tooltip: 'Sets how gradually the shadow fades inside the layer, in pixels.',
      }),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only', 0, { tooltip: 'Shows the shadow without the layer.' }),
    ],
    passes: INNER_SHADOW_PASSES,
  },
  {
    id: 'long-shadow',
    name: 'Long Shadow',
    category: 'Lighting',
    params: [
      color('shadowColor', 'Shadow Color', [0, 0, 0], { tooltip: 'Sets the color of the shadow.' }),
      number('opacity', 'Opacity', 75, [0, 100, 1], { tooltip: 'Sets how opaque the shadow is.' }),
      number('direction', 'Direction', 135, [-360, 360, 1], {
        tooltip: 'Sets the direction in which the shadow falls. At 0°, it falls upward; at 90°, to the right.',
      }),
      number('length', 'Length', 100, [0, 2000, 1], { tooltip: 'Sets the length of the shadow, in pixels.' }),
      checkbox('fade', 'Fade Out', 0, { tooltip: 'Lets the shadow fade toward its end.' }),
      BLEND_MODE_PARAM,
      checkbox('shadowOnly', 'Shadow Only', 0, { tooltip: 'Shows the shadow without the layer.' }),
    ],
    passes: LONG_SHADOW_PASSES,
  },
  {
    id: 'cc-light-rays',
    name: 'Ray Burst',
    category: 'Lighting',
    inDisplayColors: true,
    params: [
      number('intensity', 'Intensity', 100, [0, 1000, 1], { tooltip: 'Sets how bright the light is.' }),
      point('center', 'Center', [0, 0], { tooltip: 'Sets the point from which the rays shine.' }),
      number('radius', 'Radius', 40, [1, 500, 0.5], {
        tooltip: 'Sets the size of the light source, in pixels.',
      }),
      number('warpSoftness', 'Warp Softness', 50, [0, 100, 0.5], {
        tooltip: 'Sets how soft the rays are. Higher values give fewer, broader ones.',
      }),
      choice('shape', 'Shape', 0, ['Round', 'Square'], { tooltip: 'Selects the shape of the light source.' }),
      number('direction', 'Direction', 0, [-360, 360, 1], { tooltip: 'Turns a square light source.' }),
      checkbox('colorFromSource', 'Color from Source', 1, {
        tooltip: 'Takes the color of the light from the layer around the center.',
      }),
      checkbox('allowBrightening', 'Allow Brightening', 1, { tooltip: 'Lets the light become brighter than white.' }),
      color('color', 'Color', [1, 1, 1], {
        tooltip: 'Sets the color of the light when it is not taken from the layer.',
      }),
      choice('transfer', 'Transfer Mode', 1, LIGHT_RAYS_TRANSFER_MODES.options, { tooltip: HELP_BLEND_MODE }),
    ],
    passes: RAY_BURST_PASSES,
  },
  {
    id: 'cc-light-sweep',
    name: 'Shine',
    category: 'Lighting',
    inDisplayColors: true,
    params: [
      point('center', 'Center', [0, 0], {
        tooltip: 'Sets a point in the middle of the light band. Animate it to let the light sweep across the layer.',
      }),
      number('direction', 'Direction', 0, [-360, 360, 1], {
        tooltip: 'Turns the light band. At 0°, it stands upright.',
      }),
      choice('shape', 'Shape', 0, ['Sharp', 'Smooth'], {
        tooltip: 'Selects how the light falls off toward the sides of the band.',
      }),
      number('width', 'Width', 50, [1, 1000, 0.5], {
        tooltip: 'Sets the width of the light band, in pixels.',
      }),
      number('sweepIntensity', 'Sweep Intensity', 20, [0, 100, 0.5], { tooltip: 'Sets how bright the light is.' }),
      number('edgeIntensity', 'Edge Intensity', 50, [0, 200, 0.5], {
        tooltip: "Sets how much the layer's edges light up within the band.",
      }),
      number('edgeThickness', 'Edge Thickness', 4, [0, 20, 0.05], {
        tooltip: 'Sets how wide the lit edges are, in pixels.',
      }),
      color('lightColor', 'Light Color', [1, 0.98, 0.92], { tooltip: 'Sets the color of the light.' }),
      choice('reception', 'Light Reception', 0, LIGHT_SWEEP_RECEPTION_MODES.options, {
        tooltip: 'Selects how the layer takes on the light.',
      }),
    ],
    passes: [SHINE_PASS],
  },
]
