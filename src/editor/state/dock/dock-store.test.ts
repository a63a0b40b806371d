import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../../base/settings-storage.ts'
import { editorStore } from '../editor-store.ts'
import { findGroupWithPanel, layoutPanelIds, layoutSignature, type DockDropTarget } from './dock-layout.ts'
import type { DockPanelId } from './dock-panels.ts'
import { createDockStore, DockStore } from './dock-store.ts'
import { isViewportVisible, onViewportVisibilityChange } from './viewport-visibility.ts'

let restoreSettings = () => {}

beforeEach(() => {
  vi.useFakeTimers()
  restoreSettings = replaceSettingsStorage(createMemorySettings())
})
afterEach(() => {
  vi.useRealTimers()
  restoreSettings()
})

function openDock(width = 1892, height = 1012) {
  const dock = createDockStore()
  dock.setRootSize(width, height)
  const onto = (panel: DockPanelId, index?: number): DockDropTarget => ({
    kind: 'group',
    groupId: findGroupWithPanel(dock.get().layout, panel)!.id,
    zone: 'center',
    ...(index !== undefined && { index }),
  })
  return { dock, onto, layout: () => dock.get().layout }
}

it('builds the first layout for the first real size, and keeps a stored one', () => {
  const { dock, layout } = openDock()
  const first = layout()
  expect(first.kind === 'split' && Math.round(first.sizes[1]! * 1006)).toBe(286)
  dock.setRootSize(1000, 700)
  expect(layout()).toBe(first)
  dock.closePanel('inspector')
  vi.advanceTimersByTime(200)
  expect(layoutSignature(openDock(1500, 900).layout())).toBe(layoutSignature(layout()))
})

it('stores the layout once it rests, and survives damaged entries', () => {
  const { dock } = openDock()
  vi.advanceTimersByTime(200)
  const write = vi.spyOn(settingsStorage, 'set')
  dock.openPanel('view3d')
  vi.advanceTimersByTime(150)
  dock.closePanel('view3d')
  dock.closePanel('inspector')
  vi.advanceTimersByTime(199)
  expect(write).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(write).toHaveBeenCalledTimes(1)
  write.mockRestore()

  dock.applyDefault()
  dock.saveWorkspace('Edit')
  const [edit] = dock.get().workspaces
  settingsStorage.set('quorvel.dock.workspaces.v1', JSON.stringify([{ ...edit, id: 7 }, null, edit]))
  settingsStorage.set('quorvel.dock.layout.v1', '{"kind":')
  settingsStorage.set('quorvel.dock.activeWorkspace.v1', 'null')
  const again = createDockStore().get()
  expect([again.workspaces, again.activeWorkspaceId]).toEqual([[edit], 'default'])
  expect(layoutPanelIds(again.layout)).toContain('inspector')
})

it('saves, overwrites, applies and deletes workspaces', () => {
  const { dock, layout } = openDock()
  const whole = layout()
  dock.saveWorkspace('  ')
  dock.saveWorkspace(' edit ')
  dock.saveWorkspace('Colour')
  dock.closePanel('inspector')
  dock.saveWorkspace('Edit')
  const [edit, color] = dock.get().workspaces
  expect(dock.get()).toMatchObject({
    workspaces: [
      { name: 'Edit', layout: layout() },
      { name: 'Colour', layout: whole },
    ],
    activeWorkspaceId: edit!.id,
  })
  dock.applyWorkspace('gone')
  expect(dock.get().activeWorkspaceId).toBe(edit!.id)
  dock.applyWorkspace(color!.id)
  expect(layout()).toBe(whole)
  dock.deleteWorkspace(color!.id)
  expect(dock.get()).toMatchObject({ activeWorkspaceId: null, workspaces: [edit] })
  dock.applyWorkspace('default')
  expect(dock.get().activeWorkspaceId).toBe('default')
})

it('refuses what has no room, but always brings an open panel to the front', () => {
  const { dock, layout } = openDock(800, 600)
  const before = layout()
  expect(dock.canDrop('view3d', { kind: 'root', zone: 'right' })).toBe(false)
  dock.drop('view3d', { kind: 'root', zone: 'right' })
  dock.openPanel('view3d')
  expect(layout()).toBe(before)
  dock.setRootSize(300, 300)
  dock.openPanel('layer')
  expect(findGroupWithPanel(layout(), 'layer')!.active).toBe('layer')
  expect(dock.get().flash).toEqual({ panel: 'layer', n: 2 })
})

it('takes a section back into the inspector when it is dropped on its body', () => {
  const { dock, onto, layout } = openDock()
  dock.drop('insp:color', onto('inspector'))
  expect([layoutPanelIds(layout()).includes('insp:color'), dock.get().flash]).toEqual([false, null])
  dock.drop('insp:color', onto('inspector', 1))
  expect(layoutPanelIds(layout())).toContain('insp:color')
  dock.activate(findGroupWithPanel(layout(), 'inspector')!.id, 'inspector')
  dock.drop('insp:color', onto('inspector'))
  expect(layoutPanelIds(layout())).not.toContain('insp:color')
  expect(dock.get().flash).toEqual({ panel: 'inspector', n: 2 })
})

it('shows the composition for tools that work in it', () => {
  DockStore.setRootSize(1892, 1012)
  const viewportGroup = findGroupWithPanel(DockStore.get().layout, 'viewport')!
  DockStore.drop('view3d', { kind: 'group', groupId: viewportGroup.id, zone: 'center' })
  const heard: boolean[] = []
  const unsubscribe = onViewportVisibilityChange((isVisible) => heard.push(isVisible))
  expect(isViewportVisible()).toBe(false)
  editorStore.getState().setActiveTool('hand')
  expect(heard).toEqual([])
  editorStore.getState().setActiveTool('pen')
  DockStore.openPanel('view3d')
  expect(heard).toEqual([true, false])
  unsubscribe()
  editorStore.getState().setActiveTool('select')
  DockStore.applyDefault()
})
