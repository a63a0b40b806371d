import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startDragAutoScroll, type AutoScrollOptions } from '../drag-auto-scroll.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { SearchField } from './search-field.tsx'
import { SegmentedControl } from './segmented-control.tsx'

afterEach(unmount)

it('clears a search with Escape before the window around it hears the key', async () => {
  const heard = vi.fn<(event: KeyboardEvent) => void>()
  window.addEventListener('keydown', heard)
  function Filter() {
    const [text, setText] = useState('')
    return <SearchField value={text} onChange={setText} ariaLabel="Search effects" />
  }
  mount(<Filter />)
  const input = document.querySelector('input')!
  await userEvent.fill(input, 'glow')
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(input.value).toBe(''))
  expect(heard).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(heard).toHaveBeenCalledOnce()
  window.removeEventListener('keydown', heard)
  await userEvent.fill(input, 'blur')
  await mouse.click(document.querySelector('button')!)
  await vi.waitFor(() => expect(input.value).toBe(''))
})

it('puts the highlight under the chosen segment, at once when nothing was chosen', async () => {
  const segments = (value: string | null, onChange: (value: string) => void = () => {}) => (
    <SegmentedControl
      ariaLabel="View"
      value={value}
      options={['2D', 'Three D'].map((label) => ({ value: label, label }))}
      onChange={onChange}
    />
  )
  mount(segments('none of them'))
  const highlight = document.querySelector<HTMLElement>('[data-shown]')!
  const box = (element: Element) => {
    const { left, width } = element.getBoundingClientRect()
    return { left, width }
  }
  const [first, second] = document.querySelectorAll('[role="radio"]')
  expect(getComputedStyle(highlight).opacity).toBe('0')
  mount(segments('Three D'))
  expect(box(highlight)).toEqual(box(second!))
  mount(segments('2D'))
  expect(box(highlight).left).toBeGreaterThan(box(first!).left)
  await vi.waitFor(() => expect(box(highlight)).toEqual(box(first!)))

  const choose = vi.fn<(value: string) => void>()
  mount(segments('2D', choose))
  await mouse.click(first!)
  await userEvent.keyboard('{ArrowRight}')
  expect(choose.mock.calls).toEqual([['2D']])
  await userEvent.keyboard('{Tab}{ArrowLeft}')
  expect(choose.mock.calls).toEqual([['2D'], ['2D']])
})

/** The scroll positions after one frame with the pointer at a place, in a box of 200 × 200 pixels at 100, 100. */
async function scrolled(x: number, y: number, options?: AutoScrollOptions, headerHeight = 0) {
  const host = mount(
    <div style={{ position: 'fixed', left: 100, top: 100, width: 200, height: 200, overflow: 'auto' }}>
      <div style={{ width: 900, height: 900 }} />
    </div>,
  )
  const container = host.firstElementChild as HTMLElement
  container.scrollTo(300, 300)
  container.style.scrollPaddingTop = `${headerHeight}px`
  const after = await new Promise<number[]>((resolve) => {
    const scroller = startDragAutoScroll(container, finish, options)
    function finish() {
      scroller.stop()
      resolve([container.scrollLeft - 300, container.scrollTop - 300])
    }
    scroller.update(x, y)
    // Nothing to scroll: the frame after the next shows it.
    requestAnimationFrame(() => requestAnimationFrame(finish))
  })
  unmount()
  return after
}

it('scrolls faster the farther a drag goes beyond the edge', async () => {
  expect(await scrolled(200, 284)).toEqual([0, 1])
  expect(await scrolled(200, 300)).toEqual([0, 4])
  expect(await scrolled(200, 332)).toEqual([0, 14])
  expect(await scrolled(200, 900)).toEqual([0, 14])
  expect(await scrolled(60, 60)).toEqual([-14, -14])
  expect(await scrolled(200, 200)).toEqual([0, 0])
  expect(await scrolled(60, 60, { axes: 'y' })).toEqual([0, -14])
  expect(await scrolled(200, 200, { insetLeft: 100, axes: 'x' })).toEqual([-4, 0])
  expect(await scrolled(200, 140)).toEqual([0, 0])
  expect(await scrolled(200, 140, {}, 40)).toEqual([0, -4])
  const scrollBy = vi.fn<(pixels: number) => boolean>(() => false)
  await scrolled(200, 50, { vertical: { bounds: () => ({ top: 50, bottom: 300 }), scrollBy } })
  expect(scrollBy).toHaveBeenCalledWith(-4)
})
