import { expect, it } from 'vitest'
import { buildCommandCatalog } from './command-catalog.ts'
import { registerCommandHandler } from './command-handlers.ts'

it('begins with what is done to files, as far as the page offers it', () => {
  const remove = registerCommandHandler('file.open', () => {})
  const files = buildCommandCatalog().slice(0, 6)
  remove()
  expect(files.map(({ id, enabled }) => [id, enabled])).toEqual([
    ['file.new', false],
    ['file.open', true],
    ['file.save', false],
    ['file.saveAs', false],
    ['file.saveIncrement', false],
    ['file.newComp', false],
  ])
})
