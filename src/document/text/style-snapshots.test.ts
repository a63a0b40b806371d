import { expect, it } from 'vitest'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import type { TextProps } from '../records/layer-types.ts'
import { applyStyleSnapshot, pruneStyleSnapshots, recordStyleSnapshot, styleSnapshotAt } from './style-snapshots.ts'

function keyedText(...times: number[]): TextProps {
  const { props } = createLayer('text', createComposition())
  if (props.type !== 'text') throw new Error('Not a text')
  const keyframes = times.map((time) => ({ id: `k${time}`, time, value: `text ${time}`, easing: 'hold' as const }))
  props.text.content = { value: '', keyframes }
  return props.text
}

function restyle(text: TextProps, time: number, edit: () => void) {
  applyStyleSnapshot(text, time)
  edit()
  recordStyleSnapshot(text, time)
}

it('keeps a style for each text, also one that a new key carries on', () => {
  const text = keyedText(2, 4)
  restyle(text, 2.00005, () => {
    text.fontFamily = 'Two'
    text.fontSize.value = 22
    text.styleRuns = [{ start: 0, end: 1, bold: true }]
  })
  expect(text.content.keyframes).toHaveLength(2)
  restyle(text, 4, () => {
    text.fontFamily = 'Four'
    delete text.styleRuns
  })
  restyle(text, 3, () => {
    expect(text).toMatchObject({ fontFamily: 'Two', fontSize: { value: 22 }, styleRuns: [{ bold: true }] })
    text.italic = true
  })
  expect(text.content.keyframes.map(({ time, value }) => [time, value])).toEqual([
    [2, 'text 2'],
    [3, 'text 2'],
    [4, 'text 4'],
  ])
  const [before, third, last] = [0, 3.5, 9].map((t) => styleSnapshotAt(text, t))
  expect(before).toMatchObject({ fontFamily: 'Two', fontSize: 22 })
  expect(before).not.toHaveProperty('italic')
  expect(third).toMatchObject({ fontFamily: 'Two', italic: true })
  expect(last).not.toHaveProperty('styleRuns')
  text.content.keyframes.splice(0, 2)
  pruneStyleSnapshots(text)
  expect(Object.keys(text.styleStates!)).toEqual(['k4'])
})
