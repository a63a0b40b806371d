import { expect, it } from 'vitest'
import { agreementBlocks, parseAgreement } from './agreement-document.ts'

it('finds title, date, sections and lists in a plain text', () => {
  const text =
    '----------\r\nTitle \r\n\r\nLAST UPDATED:  May\r\n1.Not one\r\n2. Use\r\n- a\r\n- b\r\n3. neither\r\n- c'
  const { sections, ...head } = parseAgreement(text)
  expect(head).toEqual({ title: 'Title', lastUpdated: 'May', preamble: ['1.Not one'] })
  expect(sections.map(({ heading, lines }) => [heading, agreementBlocks(lines)])).toEqual([
    ['2. Use', [['a', 'b'], '3. neither', ['c']]],
  ])
})
