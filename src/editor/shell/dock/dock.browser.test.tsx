import { useEffect } from 'react'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createMemorySettings, replaceSettingsStorage } from '../../../base/settings-storage.ts'
import { centerOf, mount, mouse, redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { DockDragStore } from '../../state/dock/dock-drag-store.ts'
import { findGroupWithPanel, layoutPanelIds, layoutSignature } from '../../state/dock/dock-layout.ts'
import type { DockPanelId } from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { replacePanelContents } from '../testing/panel-contents.ts'
import { DockWorkspace } from './dock-workspace.tsx'

const mounts: string[] = []
const panel = (name: string) =>
  function Panel() {
    useEffect(() => void mounts.push(name), [])
    return (
      <div id={name} style={{ height: '100%', overflow: 'auto' }}>
        <div style={{ height: 3000 }}>{name}</div>
      </div>
    )
  }
const names = ['project', 'layer', 'viewport', 'view3d', 'inspector', 'timeline', 'inspectorSection']
const restoreContents = replacePanelContents(Object.fromEntries(names.map((name) => [name, panel(name)])))
const restoreSettings = replaceSettingsStorage(createMemorySettings())
afterAll(() => {
  restoreContents()
  DockStore.applyDefault()
  restoreSettings()
})

beforeAll(() => page.viewport(1440, 840))
beforeEach(() => {
  mounts.length = 0
  mount(
    <div style={{ display: 'grid', width: 1212, height: 812 }}>
      <DockWorkspace />
    </div>,
  )
  DockStore.applyDefault()
})
afterEach(unmount)

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const tab = (panel: DockPanelId) => find(`[data-dock-tab="${panel}"]`)
const groupOf = (panel: DockPanelId) => findGroupWithPanel(DockStore.get().layout, panel)!
const frameOf = (panel: DockPanelId) => find(`[data-dock-group="${groupOf(panel).id}"]`)
const widths = () =>
  (['project', 'viewport', 'inspector'] as const).map((panel) => Math.round(frameOf(panel).offsetWidth))

async function drag(from: Element, ...way: { x: number; y: number }[]) {
  await mouse.moveTo(from)
  await mouse.press()
  for (const point of way) await mouse.moveTo(point)
}

it('keeps the live content of panels that are covered or moved', async () => {
  await redrawn()
  const timeline = find('#timeline')
  timeline.scrollTop = 700
  await redrawn()
  DockStore.drop('timeline', { kind: 'group', groupId: groupOf('viewport').id, zone: 'center' })
  await redrawn()
  DockStore.openPanel('viewport')
  await redrawn()
  expect(timeline.closest('[inert]')).not.toBeNull()
  DockStore.openPanel('timeline')
  await redrawn()
  expect([find('#timeline'), frameOf('viewport').contains(timeline), timeline.scrollTop]).toEqual([timeline, true, 700])
  await mouse.click(tab('layer'))
  await mouse.click(tab('project'))
  await redrawn()
  expect(mounts.filter((name) => name === 'timeline')).toHaveLength(1)
  expect(mounts.filter((name) => name === 'project')).toHaveLength(2)
})

it('drags a tab to where the preview shows it, and not at all on a click or after Escape', async () => {
  await mouse.click(tab('layer'))
  expect(groupOf('layer').active).toBe('layer')

  const before = DockStore.get().layout
  const target = centerOf(frameOf('inspector'))
  await drag(tab('project'), target)
  expect(DockDragStore.get()).toMatchObject({ panel: 'project', target: { zone: 'center' } })
  await userEvent.keyboard('{Escape}')
  await mouse.release()
  expect([DockDragStore.get().panel, DockStore.get().layout === before]).toEqual([null, true])

  const layerTab = tab('layer').getBoundingClientRect()
  await drag(tab('project'), { x: layerTab.right - 10, y: layerTab.y + 10 })
  await mouse.release()
  expect(groupOf('layer')).toMatchObject({ tabs: ['layer', 'project'], active: 'project' })

  await drag(tab('project'), { x: 600, y: 300 }, { x: 8, y: 300 })
  expect(DockDragStore.get().preview!.width).toBe(1212 / 4 - 12)
  await mouse.release()
  expect(layoutSignature(DockStore.get().layout)).toBe(
    'row([project]|column(row([layer]|[viewport]|[inspector])|[timeline]))',
  )
})

it('resizes neighbours down to their smallest size; a double click restores the layout', async () => {
  await redrawn()
  expect(widths()).toEqual([312, 588, 288])
  const separator = find('[aria-label="Resize panels horizontally"]')
  const { x, y } = centerOf(separator)
  await drag(separator, { x: x - 50, y }, { x: x + 2000, y })
  await mouse.release()
  expect(widths()).toEqual([620, 280, 288])
  await mouse.moveTo(separator)
  await mouse.press()
  await mouse.release()
  await mouse.press('left', 2)
  await mouse.release(2)
  await redrawn()
  expect(widths()).toEqual([312, 588, 288])
})

it('lets the composition take a change of the window', async () => {
  await redrawn()
  find('[data-dock-root]').parentElement!.style.width = '1412px'
  await redrawn()
  expect(widths()).toEqual([312, 788, 288])
})

it('keeps every panel in a window that has become too small for all of them', async () => {
  DockStore.openPanel('view3d')
  await redrawn()
  const window = find('[data-dock-root]').parentElement!
  window.style.width = '900px'
  window.style.height = '380px'
  await redrawn()
  const { right, bottom } = window.getBoundingClientRect()
  expect(frameOf('inspector').getBoundingClientRect().right).toBeLessThanOrEqual(right)
  expect(frameOf('timeline').getBoundingClientRect().bottom).toBeLessThanOrEqual(bottom)
  expect(frameOf('viewport').offsetHeight).toBeGreaterThan(150)
})

it('offers a handle where there are no tabs, and closes only what may be closed', async () => {
  const handle = () => frameOf('inspector').querySelector<HTMLElement>('[data-dock-handle]')!
  const { x, y } = frameOf('inspector').getBoundingClientRect()
  await mouse.moveTo({ x: x + 100, y: y + 5 })
  await vi.waitFor(() => expect(handle().inert).toBe(false))
  await mouse.moveTo({ x: x + 100, y: y + 200 })
  await vi.waitFor(() => expect(handle().inert).toBe(true))
  expect(document.querySelector('[aria-label="Close Composition panel"]')).toBeNull()
  find('[aria-label="Close Inspector panel"]').click()
  DockStore.openPanel('insp:color')
  await redrawn()
  await mouse.click(tab('layer'), 'middle')
  await mouse.click(tab('insp:color'), 'middle')
  expect(layoutPanelIds(DockStore.get().layout)).toEqual(['project', 'layer', 'viewport', 'timeline'])
})

it('names the Layer panel after the one selected layer', async () => {
  openTestComp([testLayer('solid', 'Sky'), testLayer('solid', 'Sea')])
  actions.selectLayers(['Sky'])
  await vi.waitFor(() => expect(tab('layer').textContent).toBe('Sky'))
  actions.selectLayers(['Sky', 'Sea'])
  await vi.waitFor(() => expect(tab('layer').textContent).toBe('Layer'))
})
