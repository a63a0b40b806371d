import { bench } from 'vitest'
import { filterOptions } from './select-options.ts'
import { layOutRows } from './use-row-window.ts'

const fonts = Array.from({ length: 2000 }, (_, index) => ({ value: `f${index}`, label: `Family ${index}` }))

bench('search and lay out 2,000 fonts', () => {
  layOutRows(filterOptions(fonts, '1'))
})
