/*
 * Tests the slicing, aborting and clean-up of generator work, then the list of running tasks.
 * `timedSteps` replaces `performance.now` by a clock that moves only when a step runs, so the
 * number of slices doesn't depend on the machine's speed.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { abortableWait, runSteps, runStepsSync, type Steps } from './cooperative-tasks.ts'
import { runAsTask, startTask, TaskList } from './task-list.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Its controller is kept nowhere, so nothing can abort it.
 */
const never = new AbortController().signal

/** Each step takes `stepMs` on a clock of its own; `log` gets "closed" when the clean-up runs. */
function timedSteps(count: number, stepMs: number, log: string[] = []): Steps<string> {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  return (function* () {
    try {
      for (let step = 1; step <= count; step++) {
        now += stepMs
        yield step / count
      }
      return 'result'
    } finally {
      log.push('closed')
    }
  })()
}

describe('runSteps', () => {
  // Slices last 4 ms. 1000 steps of 0.01 ms make 10 ms, which gives way near 4 and 8 and ends
  // before 12; steps of 50 ms each overrun their slice, hence three turns.
  it.each([
    { count: 1000, stepMs: 0.01, turns: 2 },
    { count: 3, stepMs: 50, turns: 3 },
  ])('gives way $turns times in $count steps of $stepMs ms', async ({ count, stepMs, turns }) => {
    const onProgress = vi.fn<(progress: number) => void>()
    const waitHook = vi.fn<() => void>()
    expect(await runSteps(timedSteps(count, stepMs), never, waitHook, { onProgress })).toBe('result')
    expect(onProgress).toHaveBeenCalledTimes(turns)
    // One more than the yields, because the hook is also called after the step that returns the
    // result.
    expect(waitHook).toHaveBeenCalledTimes(count + 1)
  })

  it('lets other tasks run between slices', async () => {
    let isStopped = false
    setTimeout(() => (isStopped = true))
    // Would never end if the event loop didn't turn.
    function* untilStopped(): Steps<string> {
      while (!isStopped) yield
      return 'stopped'
    }
    expect(await runSteps(untilStopped(), never)).toBe('stopped')
  })

  it('rejects with the reason of an abort, having cleaned up', async () => {
    const log: string[] = []
    const before = AbortSignal.abort(new Error('newer request'))
    await expect(runSteps(timedSteps(3, 1, log), before)).rejects.toThrow('newer request')
    // The signal was set before the first step, so the generator never entered its `try` and has
    // nothing to clean up.
    expect(log).toEqual([])

    const controller = new AbortController()
    const waitHook = () => {
      // Aborts while the work waits for a promise that never settles; only the signal can end that
      // wait.
      queueMicrotask(() => controller.abort(new Error('newer request')))
      return new Promise(() => {})
    }
    await expect(runSteps(timedSteps(3, 1, log), controller.signal, waitHook)).rejects.toThrow('newer request')
    expect(log).toEqual(['closed'])
  })

  it('closes the steps when the wait fails, running clean-up that pauses to its end', async () => {
    const log: string[] = []
    function* steps(): Steps<void> {
      try {
        yield
      } finally {
        log.push('release')
        // `return()` stops at a yield inside `finally`, so the steps must be driven on until
        // "released" is logged.
        yield
        log.push('released')
      }
    }
    await expect(runSteps(steps(), never, () => Promise.reject(new Error('device lost')))).rejects.toThrow(
      'device lost',
    )
    expect(log).toEqual(['release', 'released'])
  })

  it('runs at once, inner steps included, when nobody interrupts', () => {
    function* outer(): Steps<string> {
      yield
      // `yield*` passes the inner pauses outwards and evaluates to the inner result.
      return `outer ${yield* timedSteps(3, 1)}`
    }
    expect(runStepsSync(outer())).toBe('outer result')
  })
})

it('waits for a promise no longer than its signal allows', async () => {
  const promise = Promise.resolve(1)
  // Without a signal there is nothing to race, and the very same promise comes back.
  expect(abortableWait(promise)).toBe(promise)
  await expect(abortableWait(promise, never)).resolves.toBe(1)
  // A signal that is already set wins even over a promise that is already resolved.
  await expect(abortableWait(promise, AbortSignal.abort(new Error('no')))).rejects.toThrow('no')
})

it('lists tasks while they run', async () => {
  const task = startTask('Saving', null, { blocking: true })
  const { id } = TaskList.get().tasks[0]!
  // Progress is capped: 1.5 is listed as 1.
  task.update(1.5, 'project.qvel')
  expect(TaskList.get().tasks).toEqual([{ id, label: 'Saving', progress: 1, blocking: true, detail: 'project.qvel' }])
  const job = runAsTask('Decoding audio', async (own) => {
    own.update(0.5)
    expect(TaskList.get().tasks[1]).toEqual({ id: id + 1, label: 'Decoding audio', progress: 0.5 })
    throw new Error('damaged file')
  })
  await expect(job).rejects.toThrow('damaged file')
  task.done()
  // Only `task.done()` was called here, so the failed job must have left the list by itself.
  expect(TaskList.get().tasks).toEqual([])
})
