/*
 * Runs the snapping and inspector keepers against an in-memory key-value store. Each test starts a
 * keeper, lets its pending reads and writes settle with `nextTask`, then compares the editor state
 * with what is stored. The teardown ends the keeper before it puts the former store back.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import { nextTask } from '../../../base/cooperative-tasks.ts'
import { editorStore } from '../../state/editor-store.ts'
import { InspectorMultipleStore } from './inspector-multiple-store.ts'
import { keepInspectorMultiple, keepSnapping } from './kept-preferences.ts'

const SNAPPING = 'quorvel-snapping-v1'
let restore = () => {}
let end = () => {}

beforeEach(() => {
  restore = replaceKeyValueStore(createMemoryKeyValueStore())
  editorStore.setState(editorStore.getInitialState())
})
afterEach(() => {
  end()
  restore()
})

it('applies what is stored, except what the user has changed meanwhile', async () => {
  // Mixes a sound switch with a number in place of a switch, an unknown name and a text in place
  // of a whole group. Only `compCenter: false` may get through to the targets.
  await keyValueStore.set(SNAPPING, {
    snappingEnabled: false,
    snapTargets: { compCenter: false, guides: 1, gone: true },
    penSnapTargets: 'damaged',
  })
  end = keepSnapping()
  // Runs before the stored value has been awaited, so the user's `true` has to win over the stored
  // `false`.
  editorStore.getState().toggleSnapping()
  await nextTask()
  const { snappingEnabled, snapTargets, penSnapTargets } = editorStore.getState()
  const initial = editorStore.getInitialState()
  expect([snappingEnabled, snapTargets, penSnapTargets]).toEqual([
    true,
    { ...initial.snapTargets, compCenter: false },
    initial.penSnapTargets,
  ])
  expect(await keyValueStore.get(SNAPPING)).toMatchObject({ snappingEnabled: true, snapTargets: { compCenter: false } })
})

it('writes changes in their order, and none of its own', async () => {
  end = keepSnapping()
  await nextTask()
  // Changes the editor store but none of the snapping fields, so nothing may be written.
  editorStore.getState().setTime(1)
  await nextTask()
  expect(await keyValueStore.has(SNAPPING)).toBe(false)
  // An odd number of toggles ends on `true`. If the fourth write landed last, `false` would
  // remain.
  for (let change = 0; change < 5; change++) editorStore.getState().toggleSnapping()
  await nextTask()
  expect(await keyValueStore.get(SNAPPING)).toMatchObject({ snappingEnabled: true })
})

it('takes only the value true for several open sections, and stores changes after a failed read', async () => {
  await keyValueStore.set('quorvel-inspector-multiple-v1', 'true')
  end = keepInspectorMultiple()
  await nextTask()
  expect(InspectorMultipleStore.get().multiple).toBe(false)
  end()
  restore()
  const store = createMemoryKeyValueStore()
  // Only reading fails; writes still reach `store`, which is why the result is read from there
  // directly.
  restore = replaceKeyValueStore({ ...store, get: () => Promise.reject(new Error('blocked')) })
  end = keepInspectorMultiple()
  await nextTask()
  InspectorMultipleStore.setMultiple(true)
  await nextTask()
  expect(await store.get('quorvel-inspector-multiple-v1')).toBe(true)
  // This store belongs to the module and `beforeEach` doesn't reset it.
  InspectorMultipleStore.setMultiple(false)
})
