import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { colorToHex } from '../../../document/color/color-conversions.ts'
import { shapePropsOf } from '../../../document/records/value-predicates.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { ColorSection } from './color-section.tsx'

const store = () => editorStore.getState()
const shape = (id: string) => shapePropsOf(findActiveLayer(store().project, id)!)!
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
const hexField = () => named('Hex color') as HTMLInputElement

beforeEach(() => {
  store().newProject()
  mount(
    <div style={{ width: 260 }}>
      <ColorSection />
    </div>,
  )
})
afterEach(unmount)

it('colours the selected layer, shows the new colour, and takes paint away and back', async () => {
  const id = store().addLayer('shape')!
  store().selectLayers([id])
  await mouse.click(hexField())
  await userEvent.keyboard('{Control>}a{/Control}ff8000{Enter}')
  expect(colorToHex(shape(id).fill.value)).toBe('FF8000')
  await vi.waitFor(() => expect(hexField().value).toBe('FF8000'))
  await mouse.click(named('Remove the fill'))
  expect(shape(id).fillPaint).toEqual({ type: 'none' })
  await mouse.click(named('Restore the fill'))
  expect(shape(id).fillPaint).toBeUndefined()
})

it('leaves a gradient alone while the hex field is only passed through', async () => {
  const id = store().addLayer('shape')!
  const paint = { type: 'linear' as const, stops: [] }
  store().setLayerPaint(id, 'fill', paint)
  store().selectLayers([id])
  await mouse.click(hexField())
  await userEvent.tab()
  expect(shape(id).fillPaint).toMatchObject(paint)
})

it('gives a gradient, and the colour for new layers, back when Escape ends a drag of the wheel', async () => {
  const id = store().addLayer('shape')!
  store().setLayerPaint(id, 'fill', { type: 'linear', stops: [] })
  store().selectLayers([id])
  const { project, currentColor } = store()
  const { left, top, width } = named('Color wheel').getBoundingClientRect()
  await mouse.moveTo({ x: left + 0.96 * width, y: top + width / 2 })
  await mouse.press()
  expect(shape(id).fillPaint).toBeUndefined()
  await mouse.moveBy(0, 30)
  await userEvent.keyboard('{Escape}')
  await mouse.release()
  expect(store().project).toBe(project)
  expect(store().currentColor).toEqual(currentColor)
})

it('keeps the colour for new layers where nothing that is selected has a paint', async () => {
  store().selectLayers([])
  await mouse.click(named('Select stroke as the color target. Double-click to open the color picker.'))
  await mouse.click(hexField())
  await userEvent.keyboard('{Control>}a{/Control}0f0{Enter}')
  expect(colorToHex(store().currentStroke)).toBe('00FF00')
})
