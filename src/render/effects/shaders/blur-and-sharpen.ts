import type { EffectPassTable } from './pass-conventions.ts'

export const BLUR_AND_SHARPEN_PASSES: EffectPassTable = {
  'gaussian-blur': [],
  'lens-blur': [],
  'blur-map': [],
  'high-pass-filter': [],
  sharpen: [],
  'unsharp-mask': [],
  'detail-sharpen': [],
  'cc-cross-blur': [],
  'radial-blur': [],
  'fast-box-blur': [],
  'directional-blur': [],
  'channel-blur': [],
  'zoom-blur': [],
}
