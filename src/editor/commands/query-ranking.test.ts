import { expect, it } from 'vitest'
import { rankQueryMatches, scoreQueryMatch } from './query-ranking.ts'

it.each([
  [' Blur', 'Blur', 999.96],
  ['gaus', 'Gaussian Blur', 899.87],
  ['blur', 'Gaussian Blur', 799.87],
  ['ssian', 'Gaussian Blur', 699.87],
  ['gb', 'Gaussian Blur', 649.87],
  ['gblr', 'Gaussian Blur', 499.78],
  ['g b', 'Gaussian Blur', null],
  ['glr', 'Gaussian Blur', null],
  ['sel inv', 'Select Inverse Layers', null],
])('scores "%s" against %s', (query, name, score) => {
  expect(scoreQueryMatch(query, name)?.toFixed(2)).toBe(score?.toFixed(2))
})

it('ranks by the best of name and aliases, then by recent use, then by name', () => {
  const items = [{ name: 'Glow B' }, { name: 'Glow A' }, { name: 'Fill' }, { name: 'Afterglow', aliases: ['glow'] }]
  const ranked = (...recents: string[]) => rankQueryMatches(items, 'glow', recents).map(({ name }) => name)
  expect(ranked()).toEqual(['Afterglow', 'Glow A', 'Glow B'])
  expect(ranked('Glow B', 'Glow A', 'Fill')).toEqual(['Afterglow', 'Glow B', 'Glow A'])
})
