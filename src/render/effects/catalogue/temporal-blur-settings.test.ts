import { expect, it } from 'vitest'
import { temporalBlurFrameWindow, temporalBlurSettings } from './temporal-blur-settings.ts'

it('temporal blur looks half a frame to both sides, but never beyond the composition', () => {
  const close = (value: number) => expect.closeTo(value, 9)
  const frame = 1 / 30
  expect(temporalBlurFrameWindow(0, 30, 10)).toEqual({ left: 0, right: close(frame), fraction: 0 })
  expect(temporalBlurFrameWindow(1, 30, 10)).toEqual({
    left: close(1 - frame / 2),
    right: close(1 + frame / 2),
    fraction: close(0.5),
  })
  expect(temporalBlurFrameWindow(10, 30, 10)).toEqual({ left: close(10 - frame), right: 10, fraction: 1 })
  expect(temporalBlurFrameWindow(3, 0, 0)).toEqual({ left: 0, right: frame, fraction: 1 })
})

it('settings of temporal blur stay within what it can do', () => {
  expect(temporalBlurSettings({})).toEqual({ exposure: 0.5, samples: 32, repeatEdge: false, analysisSize: 320 })
  const extreme = { shutterAngle: 9999, quality: 7, repeatEdge: 1, vectorDetail: 400 }
  expect(temporalBlurSettings(extreme)).toEqual({ exposure: 10, samples: 64, repeatEdge: true, analysisSize: 1280 })
})
