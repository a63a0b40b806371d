import { expect, it } from 'vitest'
import { SPLASH_TIPS } from './splash-tips.ts'

it('has different tips, each a sentence that fits the card', () => {
  expect(new Set(SPLASH_TIPS).size).toBe(SPLASH_TIPS.length)
  expect(SPLASH_TIPS.filter((tip) => !/^.{68,144}\.$/.test(tip))).toEqual([])
})
