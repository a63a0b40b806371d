import { userEvent } from 'vitest/browser'
import { afterEach, expect, it } from 'vitest'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { openTestComp } from '../../state/testing/test-store.ts'
import { CompositionOverlayGuides } from './composition-overlay-guides.tsx'
import { CompositionOverlayMenu } from './composition-overlay-menu.tsx'

afterEach(unmount)

it('shows one overlay at a time, and turns the spiral when it is chosen again', async () => {
  openTestComp([], { width: 1000, height: 2000 })
  const props = { scale: 0.1, suspended: false, compId: 'comp', compWidth: 1000, compHeight: 2000 }
  mount(
    <>
      <CompositionOverlayMenu />
      <CompositionOverlayGuides {...props} />
    </>,
  )
  const shown = () => document.querySelector('[data-comp-overlay]')?.getAttribute('data-comp-overlay')
  const choose = (label: string) =>
    mouse.click([...document.querySelectorAll('[role="option"]')].find(({ textContent }) => textContent === label)!)
  await mouse.click(document.querySelector('button')!)
  await choose('Grid')
  expect(shown()).toBe('grid')
  await choose('Golden Spiral')
  const variants = [editorStore.getState().compOverlayVariant]
  await choose('Golden Spiral')
  expect([shown(), ...variants, editorStore.getState().compOverlayVariant]).toEqual(['golden-spiral', 4, 5])
  await userEvent.keyboard('{Escape}')
  expect([document.querySelector('[role="listbox"]'), shown()]).toEqual([null, 'golden-spiral'])

  document.querySelector('button')!.focus()
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}{Escape}')
  expect([shown(), document.activeElement]).toEqual(['diagonal', document.querySelector('button')])
})
