import { asNumber } from '../catalogue/param-values.ts'
import { CHANNEL_BLUR_PASSES, CROSS_BLUR_PASS, FAST_BOX_BLUR_PASSES } from './axis-blurs.ts'
import { BLUR_MAP_PASS } from './blur-map-shader.ts'
import { blurAlong, gaussianBlur } from './gaussian-blur.ts'
import { LENS_BLUR_PASS } from './lens-blur-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { RADIAL_BLUR_PASS, ZOOM_BLUR_PASS } from './path-blurs.ts'
import { DETAIL_PASSES, HIGH_PASS_PASSES, SHARPEN_PASS, UNSHARP_MASK_PASSES } from './sharpen.ts'

const RADIANS = Math.PI / 180

/** Straight angles stay exact, so that the blur reads whole pixels. */
const direction = (angle: number): [number, number] => {
  const exact = (value: number) => (Math.abs(value) < 1e-9 ? 0 : value)
  return [exact(Math.sin(angle * RADIANS)), exact(Math.cos(angle * RADIANS))]
}

export const BLUR_AND_SHARPEN_PASSES: EffectPassTable = {
  'gaussian-blur': gaussianBlur((params) => ({
    radius: asNumber(params['radius']),
    keepsAlpha: asNumber(params['repeatEdge']) > 0.5,
    quality: params['quality'],
  })),
  'lens-blur': [LENS_BLUR_PASS],
  'blur-map': [BLUR_MAP_PASS],
  'high-pass-filter': HIGH_PASS_PASSES,
  sharpen: [SHARPEN_PASS],
  'unsharp-mask': UNSHARP_MASK_PASSES,
  'detail-sharpen': DETAIL_PASSES,
  'cc-cross-blur': [CROSS_BLUR_PASS],
  'radial-blur': [RADIAL_BLUR_PASS],
  'fast-box-blur': FAST_BOX_BLUR_PASSES,
  'directional-blur': blurAlong(
    'blur-h',
    (params) => direction(asNumber(params['direction'])),
    (params) => ({
      radius: asNumber(params['length']),
      keepsAlpha: asNumber(params['repeatEdge']) > 0.5,
      quality: params['quality'],
    }),
  ),
  'channel-blur': CHANNEL_BLUR_PASSES,
  'zoom-blur': [ZOOM_BLUR_PASS],
}
