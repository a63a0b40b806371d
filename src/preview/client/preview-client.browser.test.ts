import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposition } from '../../document/layers/layer-factory.ts'
import { createFakeEditor, type FakeEditor, projectOf } from '../testing/fake-editor.ts'
import { PreviewClient } from './preview-client.ts'
import type { PreviewFailure, PreviewInstanceOptions } from './preview-instance.ts'

let editor: FakeEditor
let instances: PreviewInstanceOptions[]
let container: HTMLElement
let client: PreviewClient
const onReady = vi.fn<() => void>()
const onGiveUp = vi.fn<(reason: PreviewFailure) => void>()

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  editor = createFakeEditor(projectOf(createComposition()))
  instances = []
  container = document.createElement('div')
  const canvas = document.createElement('canvas')
  container.append(canvas)
  const startInstance = (options: PreviewInstanceOptions) => {
    instances.push(options)
    return { engine: null, destroy() {} }
  }
  client = new PreviewClient({ editor, thread: 'worker', canvas, onReady, onGiveUp, startInstance })
})
afterEach(() => {
  client.destroy()
  vi.useRealTimers()
})

const latest = () => instances.at(-1)!

/** How long the client waits after each failure before it starts anew. */
function waits(reason: 'crash' | 'unsupported', failures: number): number[] {
  return Array.from({ length: failures }, () => {
    const before = instances.length
    latest().onFail(reason)
    let wait = 0
    for (vi.advanceTimersByTime(0); instances.length === before && wait < 10_000; wait += 250)
      vi.advanceTimersByTime(250)
    return wait
  })
}

it('starts failed workers again, ever later, under the picture that is still there', () => {
  latest().onUp()
  expect(onReady).toHaveBeenCalledTimes(1)
  expect(waits('crash', 6)).toEqual([0, 250, 1000, 2000, 5000, 5000])
  const { surface } = latest()
  expect([container.childElementCount, surface.style.opacity]).toEqual([7, '0'])
  latest().onUp()
  // Where the new picture is transparent, the old one doesn't show through.
  const canvases = [...container.querySelectorAll('canvas')]
  expect(canvases).toEqual([container.firstElementChild, surface])
  expect(canvases.map(({ style }) => style.opacity)).toEqual(['0', ''])
  expect(waits('unsupported', 4)).toEqual([0, 250, 1000, 2000])
  expect(onReady).toHaveBeenCalledTimes(1)
  expect(onGiveUp).not.toHaveBeenCalled()
})

it.each([
  ['transfer', 1],
  ['unsupported', 3],
  ['crash', 5],
] as const)('gives up when nothing ever worked: %s', (reason, failures) => {
  for (let count = 1; count <= failures; count++) {
    expect(onGiveUp).not.toHaveBeenCalled()
    latest().onFail(reason)
    vi.advanceTimersByTime(5000)
  }
  expect(onGiveUp).toHaveBeenCalledExactlyOnceWith(reason)
  expect([instances.length, container.childElementCount]).toEqual([failures, 1])
})

it('goes on at a quarter of the resolution after the GPU was lost', async () => {
  const onRestored = vi.fn<() => void>()
  window.addEventListener('quorvel:gpu-restored', onRestored, { once: true })
  latest().onUp()
  latest().onFail('context-lost')
  await vi.advanceTimersByTimeAsync(0)
  expect([editor.recoveries, editor.getState().previewResolution, instances.length]).toEqual([1, 0.25, 2])
  latest().onUp()
  expect(onRestored).toHaveBeenCalledTimes(1)
})
