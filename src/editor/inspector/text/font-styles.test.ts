/*
 * Checks how the names of styles are read as weight and slant, matched with a wanted style, and
 * thinned out to one for each look.
 */
import { expect, it } from 'vitest'
import { distinctStyleNames, nearestStyleName, styleNameToWeight } from './font-styles.ts'

it.each([
  ['SemiBold Italic', 600, true],
  ['Extra Light', 200, false],
  ['Ultra-Bold', 800, false],
  ['Black Oblique', 900, true],
  ['Book', 400, false],
])('reads the weight and slant of %s', (name, weight, italic) => {
  expect(styleNameToWeight(name)).toEqual({ weight, italic })
})

it('finds the nearest style, of the right slant first', () => {
  const names = ['Regular', 'Black', 'Light Italic']
  expect(nearestStyleName(names, { weight: 800, italic: false })).toBe('Black')
  // "Light Italic" is 500 away in weight, but "Black" is 100 away plus 1000 for the wrong slant.
  expect(nearestStyleName(names, { weight: 800, italic: true })).toBe('Light Italic')
  expect(nearestStyleName([], { weight: 800, italic: true })).toBe('Regular')
})

it('offers only styles that are drawn differently, by their plainest names', () => {
  const names = ['Condensed', 'Condensed Bold', 'Book', 'Bold', 'Condensed Oblique', 'Oblique', 'Heavy', 'Black']
  // "Book" beats "Condensed" by its length. "Heavy" and "Black" are equally long, so the first
  // stays.
  expect(distinctStyleNames(names)).toEqual(['Book', 'Bold', 'Oblique', 'Heavy'])
})
