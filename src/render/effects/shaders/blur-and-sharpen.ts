import { asNumber } from '../catalogue/param-values.ts'
import { CHANNEL_BLUR_PASSES, CROSS_BLUR_PASS, FAST_BOX_BLUR_PASS, repeatsEdge } from './axis-blurs.ts'
import { BLUR_MAP_PASS } from './blur-map-shader.ts'
import { blurDirection, gaussianBlur, plainBlurPass } from './gaussian-blur.ts'
import { LENS_BLUR_PASS } from './lens-blur-shaders.ts'
import type { EffectPassTable } from './pass-conventions.ts'
import { RADIAL_BLUR_PASSES, ZOOM_BLUR_PASSES } from './path-blurs.ts'
import { DETAIL_PASS, HIGH_PASS_PASS, SHARPEN_PASS, UNSHARP_MASK_PASS } from './sharpen.ts'

const GAUSSIAN_BLUR_PASS = plainBlurPass({
  blurOf: (params) => gaussianBlur(asNumber(params['radius']), params),
  keepsAlpha: repeatsEdge,
})

const DIRECTIONAL_BLUR_PASS = plainBlurPass({
  blurOf: (params) => {
    const angle = (asNumber(params['direction']) * Math.PI) / 180
    const direction = blurDirection(Math.sin(angle), Math.cos(angle))
    return { ...gaussianBlur(asNumber(params['length']), params), direction }
  },
  keepsAlpha: repeatsEdge,
})

export const BLUR_AND_SHARPEN_PASSES: EffectPassTable = {
  'gaussian-blur': [GAUSSIAN_BLUR_PASS],
  'lens-blur': [LENS_BLUR_PASS],
  'blur-map': [BLUR_MAP_PASS],
  'high-pass-filter': [HIGH_PASS_PASS],
  sharpen: [SHARPEN_PASS],
  'unsharp-mask': [UNSHARP_MASK_PASS],
  'detail-sharpen': [DETAIL_PASS],
  'cc-cross-blur': [CROSS_BLUR_PASS],
  'radial-blur': RADIAL_BLUR_PASSES,
  'fast-box-blur': [FAST_BOX_BLUR_PASS],
  'directional-blur': [DIRECTIONAL_BLUR_PASS],
  'channel-blur': CHANNEL_BLUR_PASSES,
  'zoom-blur': ZOOM_BLUR_PASSES,
}
