import { createRoot, type Root } from 'react-dom/client'
import { afterEach, expect, it, vi } from 'vitest'
import '../../kit/theme/interface.css'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { beginBlockingLoad, endBlockingLoad } from '../../services/session/boot-screen.ts'
import { withTimeout } from '../../services/session/task-waits.ts'
import { EditorPage } from './editor-page.tsx'
import { StartErrorBoundary } from './start-error-boundary.tsx'

const fake = createFakeDesktopBridge()
const told = () => fake.calls.map(({ member }) => member)
let root: Root | undefined

function mount(page: React.ReactNode) {
  globalThis.quorvel = fake.bridge
  const host = document.createElement('div')
  host.id = 'root'
  document.body.replaceChildren(host)
  root = createRoot(host, { onCaughtError: () => {} })
  root.render(page)
}

afterEach(() => {
  root?.unmount()
  document.body.replaceChildren()
  globalThis.quorvel = undefined
})

it('fills the window with title bar, workspace and status bar, and has the host show it', async () => {
  // Another test on the same page may have ended its start already.
  endBlockingLoad()
  beginBlockingLoad('Starting Up')
  mount(<EditorPage />)
  await vi.waitFor(() => expect(told()).toContain('bootDone'))
  expect(told().filter((member) => member === 'rendererReady')).toHaveLength(1)
  const heights = ['header', 'main', 'footer'].map((name) => document.querySelector<HTMLElement>(name)!.offsetHeight)
  expect(heights).toEqual([48, innerHeight - 72, 24])
})

it('shows why the editor failed, in a visible window', async () => {
  const before = told().length
  const Broken = () => {
    throw new Error('The layout is damaged.')
  }
  mount(
    <StartErrorBoundary>
      <Broken />
    </StartErrorBoundary>,
  )
  await vi.waitFor(() => expect(document.body.textContent).toContain('The layout is damaged.'))
  expect(told().slice(before)).toContain('bootDone')
  expect(fake.callsOf('setDirty').at(-1)).toEqual([false])
})

it('begins again by itself when its code was kept from coming, but not for ever', async () => {
  sessionStorage.clear()
  const before = told().length
  const heard: number[] = []
  const Missing = () => {
    throw new TypeError('Failed to fetch dynamically imported module: /assets/editor-root.js')
  }
  const reload = vi.fn<() => void>()
  const isReload = vi.spyOn(performance, 'getEntriesByType').mockReturnValue([{ type: 'reload' } as never])
  const isStarting = vi.spyOn(performance, 'getEntriesByName').mockReturnValue([])
  for (let attempt = 0; attempt < 10; attempt++) {
    mount(
      <StartErrorBoundary reload={reload}>
        <Missing />
      </StartErrorBoundary>,
    )
    await vi.waitFor(() => expect(document.body.textContent).toContain('editor-root.js'))
    heard.push(told().length - before)
    root?.unmount()
  }
  expect(reload).toHaveBeenCalledTimes(8)
  expect([heard[7], told().slice(before)[0]]).toEqual([0, 'bootDone'])
  for (const spy of [isReload, isStarting]) spy.mockRestore()
})

it('gives up waiting when the budget runs out', async () => {
  await expect(withTimeout(new Promise(() => {}), 'font loading', 5)).rejects.toThrow(
    '[boot] font loading exceeded its 5ms budget',
  )
  await expect(withTimeout(Promise.resolve(1), 'font loading', 5)).resolves.toBe(1)
})
