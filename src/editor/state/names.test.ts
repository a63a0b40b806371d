/*
 * Pins the numbering and shortening of names to literal results.
 */
import { expect, it } from 'vitest'
import { clampName, nextCopyName, numberedName, uniqueName } from './names.ts'

it('gives new things the smallest free number and copies the next higher one', () => {
  expect(uniqueName('Rectangle', ['Oval'])).toBe('Rectangle')
  expect(uniqueName('Rectangle', ['Rectangle', 'Rectangle 3'])).toBe('Rectangle 2')
  expect(uniqueName('Rectangle 2', ['Rectangle 2'])).toBe('Rectangle 3')
  expect(nextCopyName('Rectangle', ['Rectangle', 'Rectangle 5'])).toBe('Rectangle 6')
  expect(nextCopyName('Comp 1', ['Comp 1'])).toBe('Comp 2')
  expect(nextCopyName('X', [])).toBe('X 2')
  // Only the last number is split off, so the base is "A 1"; "A 7" belongs to "A" and doesn't
  // count.
  expect(nextCopyName('A 1 2', ['A 1', 'A 7'])).toBe('A 1 3')
})

it('keeps typed names within 25 characters, with their number', () => {
  expect(clampName(` ${'a'.repeat(30)}`)).toBe('a'.repeat(25))
  expect(clampName(`${'a'.repeat(24)} b`)).toBe('a'.repeat(24))
  expect(numberedName('Shape ', 0, 1)).toBe('Shape')
  expect(numberedName('Shape', 2, 3)).toBe('Shape 3')
  // The suffix takes 3 of 25 characters, and the space left at the end of the 22-character cut is
  // trimmed.
  expect(numberedName(`${'a'.repeat(21)}  bb`, 11, 12)).toBe(`${'a'.repeat(21)} 12`)
})
