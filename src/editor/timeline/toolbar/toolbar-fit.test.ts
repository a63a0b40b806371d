/*
 * Checks the order in which the toolbar gives up room and its reluctance to grow back.
 */
import { expect, it } from 'vitest'
import { fitTimelineToolbar, FULL_TOOLBAR_FIT, nextToolbarFit } from './toolbar-fit.ts'

const measured = { zoomButtons: 80, frameCounter: 64 }
/**
 * Each form builds on the one before, as the steps do. They save 72, 192 and 292 pixels.
 */
const buttons = { ...FULL_TOOLBAR_FIT, segmentedMode: false }
const compact = { ...buttons, compactPlayback: true }
const noSlider = { ...compact, sliderWidth: null }

it.each([
  [0, FULL_TOOLBAR_FIT],
  [50, buttons],
  [100, compact],
  [200, { ...compact, sliderWidth: 88 }],
  [270, noSlider],
  [300, { ...noSlider, zoomButtons: false }],
  [400, { ...noSlider, zoomButtons: false, frameCounter: false }],
])('gives up what %d missing pixels need', (overflow, fit) => {
  expect(fitTimelineToolbar(overflow, measured)).toEqual(fit)
})

it('grows back only with room to spare', () => {
  // With the reserve of 8, 70 becomes 78, more than the 72 that `buttons` saves; 64 becomes
  // exactly 72.
  expect(nextToolbarFit(compact, 70, measured)).toEqual(compact)
  expect(nextToolbarFit(compact, 64, measured)).toEqual(buttons)
  expect(nextToolbarFit(buttons, 73, measured)).toEqual(compact)
})
