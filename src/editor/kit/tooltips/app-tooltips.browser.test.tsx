import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, mouse, redrawn, unmount } from '../testing/browser-input.ts'
import { AppTooltips } from './app-tooltips.tsx'
import { resolveTooltipText, setModifierSettingDescriptions } from './element-tooltip.ts'

afterEach(() => {
  vi.useRealTimers()
  unmount()
})

const tooltip = () => document.querySelector('[role="tooltip"]:not([data-closed])')
const button = (index: number) => document.querySelectorAll('button')[index]!

it('takes over titles and gives them back', async () => {
  const content = (title: string | undefined, hasTooltips = true) => (
    <>
      <button title={title} />
      <button title="Redo">Redo</button>
      {hasTooltips && <AppTooltips />}
    </>
  )
  mount(content('Undo'))
  const attributes = (index: number) =>
    ['title', 'data-app-tooltip', 'aria-label'].map((name) => button(index).getAttribute(name))
  await vi.waitFor(() =>
    expect([attributes(0), attributes(1)]).toEqual([
      ['', 'Undo', 'Undo'],
      ['', 'Redo', null],
    ]),
  )
  mount(content('Undo move'))
  await vi.waitFor(() => expect(attributes(0)).toEqual(['', 'Undo move', 'Undo move']))
  mount(content(undefined))
  await vi.waitFor(() => expect(attributes(0)).toEqual([null, null, null]))
  mount(content(undefined, false))
  await vi.waitFor(() => expect(attributes(1)).toEqual(['Redo', null, null]))
})

it('shows a tooltip at once for the focus and late for the pointer, and none after a click', async () => {
  const escape = vi.fn<() => void>()
  mount(
    <div style={{ padding: 40 }} onKeyDown={({ key }) => key === 'Escape' && escape()}>
      <button title="Cancel crop (Esc)">×</button>
      <button title="Trackball rotation">R</button>
      <AppTooltips />
    </div>,
  )
  await userEvent.keyboard('{Tab}')
  await vi.waitFor(() => expect(tooltip()?.textContent).toMatch(/^Discard the crop box/))
  expect(button(0).getAttribute('aria-describedby')).toBe(tooltip()!.id)
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(tooltip()).toBeNull())
  expect([escape.mock.calls.length, button(0).hasAttribute('aria-describedby')]).toEqual([0, false])
  await userEvent.keyboard('{Escape}')
  expect(escape).toHaveBeenCalledOnce()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await mouse.click(button(1))
  vi.advanceTimersByTime(1200)
  await redrawn()
  expect(tooltip()).toBeNull()
  await mouse.moveTo({ x: 300, y: 300 })
  button(1).blur()
  await mouse.moveTo(button(1))
  vi.advanceTimersByTime(500)
  await redrawn()
  expect(tooltip()).toBeNull()
  await vi.waitFor(() => expect(tooltip()?.textContent).toBe('Trackball rotation'))
  const below = button(1).getBoundingClientRect().bottom + 5
  await vi.waitFor(() => expect(tooltip()!.getBoundingClientRect().top).toBeCloseTo(below, 0))
})

it('shows none for the focus that a dialog takes, so that Escape reaches it', async () => {
  const escape = vi.fn<() => void>()
  mount(
    <div role="dialog" onKeyDown={({ key }) => key === 'Escape' && escape()}>
      <button title="First">1</button>
      <button title="Second">2</button>
      <AppTooltips />
    </div>,
  )
  await redrawn()
  button(0).focus()
  await redrawn()
  await userEvent.keyboard('{Escape}')
  expect(escape).toHaveBeenCalledOnce()
  await userEvent.keyboard('{Tab}')
  await vi.waitFor(() => expect(tooltip()?.textContent).toBe('Second'))
})

it('knows the group, property and modifier to which a control belongs', () => {
  setModifierSettingDescriptions((type, label) => (type === 'wiggle' ? `${label} of the wiggle.` : null))
  mount(
    <>
      <div role="dialog" aria-label="Save Effects Preset">
        <button>
          <svg />
          Save
        </button>
      </div>
      <div role="listbox" aria-label="Preview Quality">
        <button role="option" aria-selected>
          Half
        </button>
      </div>
      <div data-property-tooltip="How opaque the layer is.">
        <button data-scrub-field="" title="Opacity" />
      </div>
      <div data-modifier-type="wiggle">
        <button aria-label="Speed" />
      </div>
      <button>Unknown thing</button>
    </>,
  )
  const texts = [0, 1, 2, 3, 4].map((index) => resolveTooltipText(button(index)))
  expect(texts.map((text) => text?.slice(0, 25))).toEqual([
    'Store the selected effect',
    'Render the preview at hal',
    'How opaque the layer is.',
    'Speed of the wiggle.',
    undefined,
  ])
  setModifierSettingDescriptions(() => null)
})
