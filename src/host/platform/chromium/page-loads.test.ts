/*
 * Plays the browser's page events to PageLoads by hand and checks how each visit settles. One
 * instance serves the whole test, so the order matters: what an earlier visit has shown or
 * completed is the state that the next one starts from.
 */
import { expect, it, vi } from 'vitest'
import { PageLoads } from './page-loads.ts'

const event = (method: string, params: object) => ({ method: `Page.${method}`, params: params as never })
const shows = (loaderId: string) => event('frameNavigated', { frame: { id: 'main', loaderId } })
const loaded = (loaderId: string) => event('lifecycleEvent', { frameId: 'main', loaderId, name: 'load' })
const stopped = event('frameStoppedLoading', { frameId: 'main' })

it('tells pages that have come from those that were stopped, whichever page the browser still speaks of', async () => {
  const onBrokenOff = vi.fn<() => void>()
  const loads = new PageLoads(onBrokenOff)
  const visit = async (navigation: object, ...events: ReturnType<typeof event>[]) => {
    const outcome = loads.follow(Promise.resolve(navigation), 60_000)
    // Lets the answer of the navigation arrive first, so that the visit knows its loaderId when
    // the events come.
    await Promise.resolve()
    for (const each of events) loads.handle(each)
    return outcome
  }
  expect(await visit({ loaderId: 'a' }, shows('a'), loaded('a'), stopped)).toBe(true)
  // The page before speaks up late.
  expect(await visit({ loaderId: 'b' }, loaded('a'), stopped, shows('b'), stopped)).toBe(false)
  // It reloads itself before it's complete.
  expect(await visit({ loaderId: 'e' }, shows('e'), shows('f'), stopped)).toBe(false)
  expect(await visit({ errorText: 'net::ERR_ABORTED' })).toBe(false)
  expect(await loads.follow(new Promise(() => {}), 1)).toBe(false)
  // Still waiting when "c" is visited; beginning a new visit settles this one with false.
  const overtaken = loads.follow(new Promise(() => {}), 60_000)
  expect(await visit({ loaderId: 'c' }, shows('c'), loaded('c'))).toBe(true)
  expect(await overtaken).toBe(false)
  expect(onBrokenOff).not.toHaveBeenCalled()
  // Reloaded from within.
  for (const each of [stopped, shows('d'), stopped]) loads.handle(each)
  // The first stop belongs to "c", which was complete, and is ignored. The second finds "d" shown
  // but never loaded, and no visit waiting for it.
  expect(onBrokenOff).toHaveBeenCalledTimes(1)
})
