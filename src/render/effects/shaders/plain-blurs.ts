import { asNumber } from '../catalogue/param-values.ts'
import { repeatsEdge } from './axis-blurs.ts'
import { blurDirection, gaussianBlur, plainBlurPass } from './gaussian-blur.ts'

export const GAUSSIAN_BLUR_PASS = plainBlurPass({
  blurOf: (params) => gaussianBlur(asNumber(params['radius']), params),
  keepsAlpha: repeatsEdge,
})

export const DIRECTIONAL_BLUR_PASS = plainBlurPass({
  blurOf: (params) => {
    const angle = (asNumber(params['direction']) * Math.PI) / 180
    const direction = blurDirection(Math.sin(angle), Math.cos(angle))
    return { ...gaussianBlur(asNumber(params['length']), params), direction }
  },
  keepsAlpha: repeatsEdge,
})
