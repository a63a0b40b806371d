import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { unmount } from '../../kit/testing/browser-input.ts'
import { askForTyped } from '../../kit/typed-values.ts'
import { timelineTracks } from '../element-markers.ts'
import { layerOf, lineOf, mountRows, nameOf, store } from './testing/rows-fixture.tsx'

let ids: string[]
const isCulled = (index: number) => rowOf(index).dataset['culled'] === ''
const rowOf = (index: number) => document.querySelectorAll<HTMLElement>('[data-layer-row]')[index]!

async function scrollTo(top: number) {
  timelineTracks()!.scrollTop = top
  await vi.waitFor(() => expect(isCulled(Math.round(top / 27))).toBe(false))
}

beforeEach(async () => {
  store().newProject()
  ids = Array.from({ length: 100 }, (_, index) => store().addLayer('shape', { name: `${99 - index}` })).toReversed()
  await mountRows({ height: 270 })
})
afterEach(unmount)

it('draws rows near the visible part, and holds the place of the others', async () => {
  const drawn = document.querySelectorAll('[data-layer-main]').length
  expect(drawn).toBeGreaterThanOrEqual(10 + 5)
  expect(drawn).toBeLessThan(20)
  const height = timelineTracks()!.scrollHeight
  expect(height).toBeGreaterThanOrEqual(100 * 27)
  await scrollTo(27 * 80)
  expect(lineOf(ids[80]!)).not.toBeNull()
  expect(timelineTracks()!.scrollHeight).toBe(height)
})

it('leaves rows out of view as they were until they return', async () => {
  await scrollTo(27 * 80)
  await vi.waitFor(() => expect(isCulled(0)).toBe(true))
  store().renameLayer(ids[0]!, 'New name')
  expect(nameOf(ids[0]!).textContent).toBe('0')
  await scrollTo(0)
  expect(nameOf(ids[0]!).textContent).toBe('New name')
})

it('keeps a row alive in which a name is typed, and shows one that is to be renamed', async () => {
  store().startRename('layer', ids[0]!)
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('INPUT'))
  timelineTracks()!.scrollTop = 27 * 80
  await vi.waitFor(() => expect(isCulled(1)).toBe(true))
  expect(isCulled(0)).toBe(false)
  askForTyped(document.activeElement as HTMLInputElement)
  expect(isCulled(0)).toBe(false)
  store().startRename('layer', ids[50]!)
  await vi.waitFor(() => expect(nameOf(ids[50]!).querySelector('input')).toBe(document.activeElement))
  expect(layerOf(ids[0]!).name).toBe('0')
  await vi.waitFor(() => expect(isCulled(2)).toBe(true))
  store().selectLayers([ids[2]!, ids[3]!])
  store().startRename('layer', ids[2]!)
  // At once, or the first letters would be shortcuts.
  expect(nameOf(ids[2]!).querySelector('input')).toBe(document.activeElement)
})
