import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../../base/settings-storage.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { layoutPanelIds } from '../../state/dock/dock-layout.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { SubmenuProvider } from './file-submenu.tsx'
import { WindowSubmenu } from './window-submenu.tsx'

const restoreSettings = replaceSettingsStorage(createMemorySettings())
afterAll(() => {
  DockStore.applyDefault()
  restoreSettings()
})
afterEach(unmount)

const entry = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('[role="menuitemcheckbox"]')].find(
    (element) => element.textContent === label,
  )!
const docked = () => layoutPanelIds(DockStore.get().layout)

beforeEach(async () => {
  DockStore.setRootSize(1892, 1012)
  DockStore.applyDefault()
  mount(
    <SubmenuProvider>
      <WindowSubmenu />
    </SubmenuProvider>,
  )
  document.querySelector('button')!.click()
  await vi.waitUntil(() => entry('3D View'))
})

it('brings a covered panel to the front, and closes one that is seen', () => {
  DockStore.drop('view3d', { kind: 'group', groupId: 'g-viewport', zone: 'center' })
  DockStore.activate('g-viewport', 'viewport')
  entry('3D View').click()
  expect(docked()).toContain('view3d')
  entry('3D View').click()
  expect(docked()).not.toContain('view3d')
})

it('takes a section out of the inspector, also when it stands in a panel of its own', async () => {
  DockStore.openPanel('insp:effects')
  entry('Effects').click()
  expect(docked()).not.toContain('insp:effects')
  expect(settingsStorage.get('quorvel:inspector-hidden')).toBe('["effects"]')
  await vi.waitFor(() => expect(entry('Effects').getAttribute('aria-checked')).toBe('false'))
  entry('Effects').click()
  expect(settingsStorage.get('quorvel:inspector-hidden')).toBe('[]')
})
