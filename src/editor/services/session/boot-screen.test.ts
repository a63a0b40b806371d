import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'

type Screen = typeof import('./boot-screen.ts')
let screen: Screen
let fake: ReturnType<typeof createFakeDesktopBridge>
const isShown = () => screen.useBootScreen.get().active
const told = () => fake.calls.map(({ member }) => member).filter((member) => member !== 'splashStatus')

beforeEach(async () => {
  vi.resetModules()
  screen = await import('./boot-screen.ts')
  fake = createFakeDesktopBridge()
  globalThis.quorvel = fake.bridge
})
afterEach(() => void (globalThis.quorvel = undefined))

it('covers the editor until the last load has ended', () => {
  screen.beginBlockingLoad('Opening a.qvel')
  screen.endBlockingLoad()
  expect([isShown(), told()]).toEqual([true, []])
  screen.endBlockingLoad()
  screen.endBlockingLoad()
  expect([isShown(), told()]).toEqual([false, ['bootDone']])
  screen.beginBlockingLoad('Opening b.qvel')
  expect([isShown(), told().at(-1)]).toEqual([true, 'splashShow'])
})

it('stays away during a question, in which other loads may end', () => {
  screen.beginBlockingLoad('Opening a.qvel')
  screen.suspendBootScreen()
  screen.showBootStatus('Loading Startup Project')
  screen.endBlockingLoad()
  expect(isShown()).toBe(false)
  screen.resumeBootScreen('Opening Project')
  expect(isShown()).toBe(true)
  screen.endBlockingLoad()
  expect(isShown()).toBe(false)
})

it('is not brought back by a load that was given up', () => {
  screen.dropBootScreen()
  screen.showBootStatus('Initializing Renderer')
  screen.endBlockingLoad()
  expect(isShown()).toBe(false)
})

it('lets a message wait until it can be seen, and shows it once', () => {
  const show = vi.fn<() => void>()
  screen.whenUncovered(show)
  expect(show).not.toHaveBeenCalled()
  screen.endBlockingLoad()
  screen.beginBlockingLoad('Opening a.qvel')
  screen.endBlockingLoad()
  expect(show).toHaveBeenCalledOnce()
})
