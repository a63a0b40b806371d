import { expect, it, vi } from 'vitest'
import type { DesktopBridge } from '../../bridge/desktop-bridge.ts'
import { createDesktopBridge } from './create-desktop-bridge.ts'

const sent: unknown[] = []
const transport = {
  request: (...call: unknown[]) => {
    sent.push(call)
    return Promise.resolve('answer')
  },
  message: (...call: unknown[]) => void sent.push(call),
  subscribe: vi.fn<() => () => void>(),
}
const local = {
  platform: 'linux',
  systemRamGb: 15.6,
  homeFolder: '/home/me',
  softwareRendering: false,
  getPathForFile: () => null,
  openMediaFile: () => Promise.resolve(null),
  readMediaFile: () => Promise.resolve(null),
  findPathForFile: () => Promise.resolve(null),
}
/** As callers without types may use it. */
const bridge = createDesktopBridge(local, transport) as unknown as Record<string, (...args: unknown[]) => unknown>

it('knows the machine', () => {
  expect((bridge as unknown as DesktopBridge).systemRamGb).toBe(15.6)
})

it.each([
  ['splashStatus', [], 'splash:status', { label: '', progress: null }],
  ['splashStatus', ['Loading Fonts', 0.4], 'splash:status', { label: 'Loading Fonts', progress: 0.4 }],
  ['splashStatus', ['Loading', '0.4'], 'splash:status', { label: 'Loading', progress: null }],
  ['setDirty', [1], 'document:dirty', true],
  ['setRendering', [], 'document:rendering', false],
  ['chooseDirectory', [], 'dialog:choose-directory', { defaultPath: null }],
  ['openExternal', [], 'shell:open-external', ''],
  ['notifyRenderComplete', ['a.mp4'], 'render:complete', { fileName: 'a.mp4', filePath: null }],
  ['mcpRespond', [7, { result: 1 }], 'mcp:response', { id: '7', result: 1 }],
  ['projectLoaded', ['/a.qvel', 'more'], 'project:loaded', '/a.qvel'],
])('%s(%j) sends on %s', (member, args, channel, payload) => {
  bridge[member]!(...args)
  expect(sent.at(-1)).toEqual([channel, payload])
})
