import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { firePageEventWhenHeard } from '../../kit/page-events.ts'
import { mount, mouse, redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PseudoEffectEditorHost } from './editor-window.tsx'

const CONTROLS: PseudoControl[] = [
  { id: 'p1', name: 'Mode', type: 'popup', options: ['A', 'B', 'C'], defaultNumber: 2 },
  { id: 'p2', name: 'Tint', type: 'color', group: 'LOOK' },
]

const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
const button = (text: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === text)!
const rows = () => [...named('Property list').querySelectorAll('[aria-current]')].map((row) => row.textContent)
const stored = () => layerNamed('a').effects[0]!.pseudoParams!
const status = () => document.querySelector('[role="status"]')!.textContent

beforeEach(async () => {
  await page.viewport(1280, 720)
  openTestComp([
    testLayer('solid', 'a', { effects: [{ id: 'fx', effectId: 'pseudo-effect', enabled: true, params: {} }] }),
  ])
  actions.setPseudoParams('a', 'fx', CONTROLS)
  mount(<PseudoEffectEditorHost />)
  firePageEventWhenHeard('quorvel:open-pseudo-effect', { layerId: 'a', fxId: 'fx' })
  await vi.waitUntil(() => named('Property list'))
})
afterEach(unmount)

it('applies nothing while there is an issue, and all at once when there is none', async () => {
  await mouse.click(named('Remove item 1'))
  await mouse.click(named('Add Subpanel'))
  await userEvent.keyboard('look{Control>}{Enter}{/Control}')
  expect(status()).toBe('1 issue to fix')
  expect(stored()).toEqual(CONTROLS)
  await userEvent.keyboard('s')
  await mouse.click(named('Add Angle'))
  await mouse.click(named('Limit the angle to a range'))
  await mouse.click(button('Apply'))
  expect(stored()).toEqual([
    { ...CONTROLS[0], options: ['B', 'C'], defaultNumber: 1 },
    { id: 'p3', name: 'Angle', type: 'angle', group: 'LOOKS', defaultNumber: 0, limitRange: true, min: -360, max: 360 },
    CONTROLS[1],
  ])
})

it('moves, selects and deletes by keys', async () => {
  await mouse.click(button('Tint'))
  await userEvent.keyboard('{Alt>}{ArrowUp}{ArrowUp}{/Alt}')
  expect(rows()).toEqual(['Tint', 'Mode', 'LOOK'])
  await userEvent.keyboard('{ArrowDown}{Delete}')
  expect(rows()).toEqual(['Tint', 'LOOK'])
})

it('takes keys for the control that was dragged out of its subpanel', async () => {
  await mouse.moveTo(button('Tint'))
  await mouse.press()
  await mouse.moveTo(button('Mode'))
  await mouse.moveBy(0, -8)
  await mouse.release()
  await redrawn()
  expect(rows()).toEqual(['Tint', 'Mode', 'LOOK'])
  await userEvent.keyboard('{Delete}')
  expect(rows()).toEqual(['Mode', 'LOOK'])
})

it('ends a drag, then the colour picker, then itself with Escape, and stays at a press beside it', async () => {
  await mouse.moveTo(button('Tint'))
  await mouse.press()
  await mouse.moveBy(0, -66)
  await userEvent.keyboard('{Escape}')
  await mouse.release()
  expect(rows()).toEqual(['Mode', 'LOOK', 'Tint'])
  await mouse.click(named('Edit default color'))
  expect(named('Tint Default')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  expect(named('Tint Default')).toBeNull()
  await mouse.click({ x: 2, y: 2 })
  expect(named('Pseudo Effect')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  expect(named('Pseudo Effect')).toBeNull()
})

it('follows the lock of its effect, and closes when the effect is gone', async () => {
  actions.updateLayer('a', ({ effects }) => void (effects[0]!.locked = true))
  await redrawn()
  expect([status(), button('Apply').disabled]).toEqual(['This effect is locked.', true])
  actions.updateLayer('a', (layer) => void (layer.effects = []))
  await redrawn()
  actions.undo()
  await redrawn()
  expect(named('Pseudo Effect')).toBeNull()
})
