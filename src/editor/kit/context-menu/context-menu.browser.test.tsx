import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, mouse, redrawn, unmount } from '../testing/browser-input.ts'
import { ContextMenuStore, openContextMenu, type ContextMenuItem } from './context-menu-store.ts'
import { ContextMenu } from './context-menu.tsx'

const log = vi.fn<(entry: string) => void>()
const logged = () => log.mock.calls.flat()
const action = (label: string): ContextMenuItem => ({
  label,
  onSelect: () => log(`${label} ${ContextMenuStore.get().open}`),
})
const items: ContextMenuItem[] = [
  { type: 'separator' },
  action('Cut'),
  { type: 'separator' },
  { type: 'separator' },
  { type: 'submenu', label: 'Arrange', items: [action('Front'), { type: 'submenu', label: 'More', items: [] }] },
  { type: 'submenu', label: 'Track', disabled: true, items: [action('Never')] },
  { label: 'Delete', disabled: true, onSelect: () => log('never') },
  { type: 'iconRow', options: [{ label: 'Left', icon: 'L', active: true, onSelect: () => log('left') }] },
  { type: 'separator' },
]

const menus = () => document.querySelectorAll<HTMLElement>('[role="menu"]')
const row = (label: string) => [...document.querySelectorAll('[role="menuitem"]')].find((r) => r.textContent === label)!

beforeEach(() => {
  log.mockClear()
  mount(
    <>
      <div
        className="area"
        tabIndex={0}
        style={{ height: 500, overflow: 'auto' }}
        onContextMenu={(event) => openContextMenu(event, items)}
      >
        <div style={{ height: 900 }} />
      </div>
      <ContextMenu />
    </>,
  )
})
afterEach(() => {
  vi.useRealTimers()
  ContextMenuStore.hide()
  unmount()
})

it('opens inside the window and closes before the chosen action runs', async () => {
  await mouse.click({ x: innerWidth - 20, y: 100 }, 'right')
  await vi.waitFor(() => expect(menus()).toHaveLength(1))
  expect(menus()[0]!.getBoundingClientRect()).toMatchObject({ right: innerWidth - 8, top: 100 })
  expect([...menus()[0]!.children].findIndex(({ role }) => role === 'separator')).toBe(1)
  expect(document.querySelectorAll('[role="separator"]')).toHaveLength(1)
  await mouse.click(row('Delete'))
  await mouse.click(row('Cut'))
  expect(logged()).toEqual(['Cut false'])
  expect(menus()).toHaveLength(0)
})

it('holds a submenu open while the pointer cuts the corner to it, or clicks its row', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await mouse.click({ x: 20, y: 100 }, 'right')
  await mouse.moveTo(row('Arrange'))
  await vi.waitFor(() => expect(menus()).toHaveLength(2))
  await mouse.moveTo(row('Track'))
  await mouse.moveTo(row('Front'))
  vi.advanceTimersByTime(300)
  await redrawn()
  expect(menus()).toHaveLength(2)
  await mouse.moveTo(row('Cut'))
  expect(menus()).toHaveLength(2)
  await vi.waitFor(() => expect(menus()).toHaveLength(1))
  await mouse.click(row('Track'))
  expect(menus()).toHaveLength(1)
  await mouse.click(row('Arrange'))
  await redrawn()
  expect(menus()).toHaveLength(2)
  await mouse.moveTo({ x: 25, y: 105 })
})

it('closes on Escape, a press outside, a resize and when the user scrolls, not when a panel does so itself', async () => {
  const area = document.querySelector('.area')!
  const closings = [
    () => userEvent.keyboard('{Escape}'),
    () => mouse.click({ x: 300, y: 480 }),
    async () => {
      await mouse.moveTo({ x: 300, y: 480 })
      await mouse.wheel(0, 20)
    },
    () => window.dispatchEvent(new Event('resize')),
  ]
  for (const close of closings) {
    await mouse.click({ x: 20, y: 100 }, 'right')
    await vi.waitFor(() => expect(menus()).toHaveLength(1))
    area.scrollTop += 10
    await redrawn()
    expect(menus()).toHaveLength(1)
    await close()
    await vi.waitFor(() => expect(menus()).toHaveLength(0))
  }
})

it('can be used with the keys alone', async () => {
  const area = document.querySelector<HTMLElement>('.area')!
  area.focus()
  await userEvent.keyboard('{ContextMenu}')
  await vi.waitFor(() => expect(document.activeElement).toBe(row('Cut')))
  await userEvent.keyboard('{ArrowDown}{ArrowRight}')
  expect(document.activeElement).toBe(row('Front'))
  await userEvent.keyboard('{ArrowLeft}')
  expect([document.activeElement, menus().length]).toEqual([row('Arrange'), 1])
  await userEvent.keyboard('{Enter}{Enter}')
  expect(logged()).toEqual(['Front false'])
  expect(document.activeElement).toBe(area)
})
