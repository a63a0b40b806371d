import { useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { colorToHex } from '../../../document/color/color-conversions.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { managedColors } from '../../../render/testing/managed-colors.ts'
import { centerOf, mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { changeDocument } from '../../state/document-commit.ts'
import { editorStore } from '../../state/editor-store.ts'
import { ColorPicker } from './color-picker.tsx'

let current: Color
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
const square = () => named('Saturation and brightness').getBoundingClientRect()

function Host({ start, showOpacity }: { start: Color; showOpacity?: boolean }) {
  const [value, setValue] = useState(start)
  return (
    <div style={{ width: 300, padding: 12, background: 'var(--popover)' }}>
      <ColorPicker
        value={value}
        onChange={(color) => {
          current = color
          setValue(color)
        }}
        showOpacity={showOpacity}
      />
    </div>
  )
}
const show = (start: Color, showOpacity = true) => mount(<Host start={start} showOpacity={showOpacity} />)

beforeEach(() => editorStore.getState().newProject())
afterEach(unmount)

it('keeps hue and saturation while a colour is dragged to black and back', async () => {
  show({ r: 0, g: 0.5, b: 1, a: 0.4 })
  const { x, y, height } = square()
  const hue = named('Hue').getAttribute('aria-valuenow')
  await mouse.moveTo({ x: x + 96, y: y + 10 })
  await mouse.press()
  await mouse.moveTo({ x: x + 96, y: y + height + 40 })
  await vi.waitFor(() => expect(current).toMatchObject({ r: 0, g: 0, b: 0 }))
  await mouse.moveTo({ x: x + 96, y })
  await mouse.release()
  await vi.waitFor(() => expect(colorToHex(current)).toMatch(/^(7F|80)BFFF$/))
  expect(named('Hue').getAttribute('aria-valuenow')).toBe(hue)
})

it('is moved by arrow keys, of which a held one is one undo step', async () => {
  editorStore.getState().addSwatch({ r: 1, g: 0, b: 0, a: 1 })
  const swatch = () => editorStore.getState().project.swatches![0]!
  function Stored() {
    const value = useEditor(({ project }) => project.swatches![0]!)
    return (
      <ColorPicker
        value={value}
        onChange={(color) => changeDocument((draft) => void (draft.project.swatches = [color]))}
      />
    )
  }
  mount(<Stored />)
  named('Hue').focus()
  await userEvent.keyboard('{Shift>}{ArrowDown>6/}{/Shift}')
  expect(colorToHex(swatch())).toBe('FFFF00')
  editorStore.getState().undo()
  expect(colorToHex(swatch())).toBe('FF0000')
})

it('takes hex digits, and leaves the colour as it was for anything else', async () => {
  show({ r: 0, g: 0, b: 0, a: 1 })
  const type = async (text: string) => {
    await mouse.click(document.querySelector('[aria-label^="Hex color:"]')!)
    await userEvent.keyboard(`${text}{Enter}`)
  }
  await type('f80')
  expect(current).toEqual({ r: 1, g: 136 / 255, b: 0, a: 1 })
  await type('1234')
  expect(current).toEqual({ r: 1, g: 136 / 255, b: 0, a: 1 })
})

it('saves a colour once as swatch, and applies it with its opacity only where that is shown', async () => {
  editorStore.getState().addSwatch({ r: 1, g: 0, b: 0, a: 0.5 })
  show({ r: 0, g: 0, b: 1, a: 1 }, false)
  await mouse.click(named('Save current color as project swatch'))
  await mouse.click(named('Save current color as project swatch'))
  expect(editorStore.getState().project.swatches).toHaveLength(2)
  await mouse.click(named('Apply project swatch #FF0000 at 50% opacity'))
  expect(current).toEqual({ r: 1, g: 0, b: 0, a: 1 })
  expect(named('Apply project swatch #FF0000 at 50% opacity').ariaPressed).toBe('true')
})

it.each([
  ['where the system has no eyedropper', false],
  ['in colour-managed projects, whose view changes colours', true],
])('picks what the editor knows of the point itself %s', async (_name, isManaged) => {
  const open = vi.fn<() => Promise<never>>()
  vi.stubGlobal(
    'EyeDropper',
    isManaged
      ? class {
          open = open
        }
      : undefined,
  )
  if (isManaged) editorStore.getState().setColorManagement(await managedColors())
  show({ r: 0, g: 0, b: 1, a: 0.5 })
  const target = document.createElement('div')
  target.style.cssText = 'position:fixed;left:20px;top:400px;width:50px;height:50px;background:#ff0000'
  document.body.append(target)
  await mouse.click(named('Pick color from screen'))
  await vi.waitFor(() => expect(document.querySelector('[data-color-eyedropper-overlay]')).toBeTruthy())
  await mouse.click(centerOf(target))
  await vi.waitFor(() => expect(current).toEqual({ r: 1, g: 0, b: 0, a: 0.5 }))
  expect(open).not.toHaveBeenCalled()
  target.remove()
  vi.unstubAllGlobals()
})

it('follows colours from outside, also back to one that it had before', () => {
  const red = { r: 1, g: 0, b: 0, a: 1 }
  const hues = [red, { ...red, r: 0, b: 1 }, red].map((value) => {
    mount(<ColorPicker value={value} onChange={() => {}} />)
    return named('Hue').getAttribute('aria-valuenow')
  })
  expect(hues).toEqual(['0', '240', '0'])
})
