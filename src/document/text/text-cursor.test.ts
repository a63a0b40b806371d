import { expect, it } from 'vitest'
import { drawTextCursor, type TextCursorCanvas, textCursorMetrics } from './text-cursor.ts'

it('measures cursors by the size of the font', () => {
  // 0.8 px would be too thin to see.
  expect(textCursorMetrics(10)).toEqual({ shape: 'Line', width: 1, height: 10, thickness: 1, top: -5 })
  expect(textCursorMetrics(100, 'Underline')).toMatchObject({ width: 60, height: 8, top: 42 })
  expect(textCursorMetrics(100, 'Circle')).toMatchObject({ width: 60, height: 60, top: -30 })
})

it('leaves a hole in an outlined block only when there is room for one', () => {
  const rectsOf = (size: number, thickness: number) => {
    const rects: number[][] = []
    const canvas = { beginPath() {}, fill() {}, rect: (...rect: number[]) => rects.push(rect) }
    const metrics = textCursorMetrics(size, 'Outline Block', thickness)
    drawTextCursor(canvas as unknown as TextCursorCanvas, 10, 0, metrics)
    return rects
  }
  expect(rectsOf(100, 0.1)).toEqual([
    [10, -50, 60, 100],
    [20, -40, 40, 80],
  ])
  expect(rectsOf(100, 0.5)).toHaveLength(1)
})
