import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { settingsStorage } from '../../../base/settings-storage.ts'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { EasingPanel } from './easing-panel.tsx'

const PATH = 'transform.opacity'
const STORED = 'quorvel.easing.customPresets'
const keys = () => layerNamed('a').transform.opacity.keyframes
const select = (...indexes: number[]) =>
  actions.selectKeyframes(indexes.map((index) => ({ layerId: 'a', path: PATH, kfId: keys()[index]!.id })))
const named = (label: string) => document.querySelector<HTMLElement>(`[aria-label^="${label}"]`)!
const curve = () => named('Easing curve editor').getAttribute('aria-label')!.replace('Easing curve editor: ', '')

beforeEach(() => {
  settingsStorage.remove(STORED)
  openTestComp([testLayer('solid', 'a')])
  for (const time of [0, 1, 2]) actions.addOrUpdateKeyframe('a', PATH, time, 40 * time)
  select(0, 1)
  mount(
    <div style={{ width: 300 }}>
      <EasingPanel />
      <ContextMenu />
    </div>,
  )
})
afterEach(unmount)

it('shapes what lies between the selected keyframes while a handle is dragged, as one undo step', async () => {
  const before = editorStore.getState().project
  await mouse.moveTo(named('Outgoing ease handle'))
  await mouse.press()
  await mouse.moveBy(30, -40)
  await mouse.moveBy(30, -400)
  await mouse.release()
  const [first, second, third] = keys()
  expect(first).toMatchObject({ easing: 'bezier', outHandle: { y: 1 }, inHandle: { x: 2 / 3 } })
  expect(second).toMatchObject({ easing: 'bezier', inHandle: { x: 0.67, y: 1 }, customEase: true })
  expect(third!.easing).toBe('linear')
  actions.undo()
  expect(editorStore.getState().project).toBe(before)
})

it('takes the drag of a handle back with Escape', async () => {
  const { project, selectedKeyframes } = editorStore.getState()
  await mouse.moveTo(named('Outgoing ease handle'))
  await mouse.press()
  await mouse.moveBy(30, -40)
  await expect.poll(() => keys()[0]!.easing).toBe('bezier')
  await userEvent.keyboard('{Escape}')
  await mouse.moveBy(10, 0)
  await mouse.release()
  expect([editorStore.getState().project, editorStore.getState().selectedKeyframes]).toEqual([
    project,
    selectedKeyframes,
  ])
})

it('takes typed coordinates from 0 to 1 and nothing that is no such number', async () => {
  await mouse.click(named('Edit Outgoing X'))
  await userEvent.keyboard('-1.555{Enter}')
  expect(curve()).toBe('cubic-bezier(1.00, 0.00, 0.67, 1.00)')
  await mouse.click(named('Edit Incoming Y'))
  await userEvent.keyboard('0.5{Escape}')
  expect(curve()).toBe('cubic-bezier(1.00, 0.00, 0.67, 1.00)')
  await mouse.click(named('Edit Outgoing X'))
  await userEvent.keyboard('0.2{Tab}0.3{Enter}')
  expect(curve()).toBe('cubic-bezier(0.20, 0.30, 0.67, 1.00)')
})

it('reads the ease between two neighbours, and keeps its own for other selections', async () => {
  actions.setKeyframeEasing('a', PATH, [keys()[0]!.id], 'bezier', { outHandle: { x: 0.9, y: 0.1 } })
  await mouse.click(named('Copy easing'))
  expect(curve()).toBe('cubic-bezier(0.90, 0.10, 0.67, 0.67)')
  select(0, 2)
  await mouse.click(named('Copy easing'))
  select(2)
  await mouse.click(named('Copy easing'))
  expect(curve()).toBe('cubic-bezier(0.90, 0.10, 0.67, 0.67)')
  expect(keys()[2]!.easing).toBe('linear')
})

it('carries a curve that overshoots over to other keyframes', async () => {
  const inHandle = { x: 0.46, y: 1.38 }
  actions.setKeyframeEasing('a', PATH, [keys()[1]!.id], 'bezier', { inHandle })
  await mouse.click(named('Copy easing'))
  await mouse.click(named('Edit Incoming Y'))
  await userEvent.keyboard('{Enter}')
  expect(curve()).toBe('cubic-bezier(0.33, 0.33, 0.46, 1.38)')
  const square = named('Easing curve editor').getBoundingClientRect()
  expect(named('Incoming ease handle').getBoundingClientRect().top).toBeGreaterThan(square.top)
  select(1, 2)
  await mouse.click([...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Apply')!)
  expect(keys()[2]!.inHandle).toEqual(inHandle)

  const middleOf = (label: string) => {
    const { left, top, width, height } = named(label).getBoundingClientRect()
    return [left + width / 2, top + height / 2] as const
  }
  await mouse.moveTo(named('Incoming ease handle'))
  const [x, y] = middleOf('Incoming ease handle')
  await mouse.press()
  await mouse.moveBy(5, 40)
  await mouse.moveBy(5, 40)
  await mouse.release()
  const [newX, newY] = middleOf('Incoming ease handle')
  expect([newX - x, newY - y]).toEqual([expect.closeTo(10, 0), expect.closeTo(80, 0)])
})

it('saves new curves once, deletes them, and survives damaged entries of others', async () => {
  const presets = () => [...document.querySelectorAll('[role="option"]')].slice(5).map((each) => each.ariaLabel)
  await mouse.click(named('Apply Linear'))
  await mouse.click(named('Save current'))
  expect(presets()).toEqual([])
  await mouse.click(named('Flip easing'))
  await mouse.click(named('Apply Glide'))
  await mouse.click(named('Edit Outgoing X'))
  await userEvent.keyboard('0.5{Enter}')
  await mouse.click(named('Save current'))
  await mouse.click(named('Save current'))
  expect(presets()).toEqual(['Apply Custom 1'])
  await mouse.click(named('Apply Custom 1'), 'right')
  await mouse.click(document.querySelector('[role="menuitem"]')!)
  expect(presets()).toEqual([])

  const ease = { x1: 0.1, y1: 0.2, x2: 0.3, y2: 0.4 }
  settingsStorage.set(STORED, JSON.stringify([7, { ease }, { name: 'No ease' }, { id: 'b', name: 'B', ease }]))
  window.dispatchEvent(new StorageEvent('storage', { key: STORED }))
  await vi.waitFor(() => expect(presets()).toEqual(['Apply Custom', 'Apply B']))
})
