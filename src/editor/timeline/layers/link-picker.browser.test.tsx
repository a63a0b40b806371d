import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { followFocusOrigin } from '../../kit/focus-origin.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import type { LinkOption } from './link-options.ts'
import { LinkPicker } from './link-picker.tsx'

const watchers = new AbortController()
beforeAll(async () => {
  followFocusOrigin(watchers.signal)
  await page.viewport(1000, 600)
})
afterAll(() => watchers.abort())
afterEach(unmount)

const OPTIONS: readonly LinkOption[] = [
  { value: 'a', label: 'Logo' },
  {
    value: 'film',
    label: 'Film',
    children: [
      { value: 'film::picture', label: 'Film', standalone: true },
      { value: 'film::trackers', label: 'Trackers' },
    ],
  },
]

const onChange = vi.fn<(value: string) => void>()
const button = () => document.querySelector('button')!
const option = (label: string) =>
  [...document.querySelectorAll('[role="option"], [role="menuitemradio"]')].find((each) => each.textContent === label)!

function show(value: string, options: readonly LinkOption[] | (() => readonly LinkOption[]) = OPTIONS) {
  onChange.mockClear()
  mount(<LinkPicker {...{ value, options, onChange }} placeholder="None" label="Parent" title="" />)
}

it('says how the layer is linked, and asks for its options only when it opens', async () => {
  show('film::trackers')
  expect(button().textContent).toBe('Film · Trackers')
  show('film::picture')
  expect(button().textContent).toBe('Film')
  const list = vi.fn<() => readonly LinkOption[]>(() => OPTIONS)
  show('a', list)
  expect(button().textContent).toBe('None')
  expect(list).not.toHaveBeenCalled()
  await mouse.click(button())
  expect(option('Logo').getAttribute('aria-selected')).toBe('true')
})

it('chooses by pointer, through the submenu of a layer with several ways, and then leaves the arrow keys alone', async () => {
  show('')
  await mouse.click(button())
  await mouse.moveTo(option('Film'))
  await expect.poll(() => option('Trackers')).toBeDefined()
  await mouse.click(option('Trackers'))
  expect(onChange).toHaveBeenCalledExactlyOnceWith('film::trackers')
  await userEvent.keyboard('{ArrowDown}')
  expect(document.querySelector('[role="listbox"]')).toBeNull()
})

it('opens the next submenu when the pointer goes straight on to another such layer', async () => {
  show('', [...OPTIONS, { value: 'take', label: 'Take', children: [{ value: 'take::motion', label: 'Motion' }] }])
  await mouse.click(button())
  await mouse.moveTo(option('Film'))
  await expect.poll(() => option('Trackers')).toBeDefined()
  await mouse.moveTo(option('Take'))
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('Take options')
  await mouse.moveTo(option('Logo'))
  await expect.poll(() => document.querySelector('[role="menu"]')).toBeNull()
})

it('opens a long list with the linked layer in view', async () => {
  const layers = Array.from({ length: 60 }, (_, index) => ({ value: `${index}`, label: `Layer ${index}` }))
  show('40', layers)
  await mouse.click(button())
  const { x, y, width, height } = option('Layer 40').getBoundingClientRect()
  expect(document.elementFromPoint(x + width / 2, y + height / 2)?.textContent).toBe('Layer 40')
})

it('chooses by keys, and closes with Escape', async () => {
  show('a')
  await userEvent.keyboard('{Tab}')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowRight}{ArrowDown}{ArrowLeft}{ArrowUp}{Enter}')
  expect(onChange).toHaveBeenCalledExactlyOnceWith('a')
  expect(document.activeElement).toBe(button())
  await userEvent.keyboard('{Enter}{Escape}')
  expect(document.querySelector('[role="listbox"]')).toBeNull()
})
