/*
 * Runs `publishBuild` on real folders in a temporary place, with a `rename` that can refuse a set
 * number of times. The cases cover its three ways out: renamed after retries, failed once the time
 * is used up, and given up for a build that is already there.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { publishBuild } from './build.mjs'

let folder, unfinished, target
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'build-'))
  unfinished = path.join(folder, 'unfinished')
  target = path.join(folder, 'app')
  mkdirSync(path.join(unfinished, 'host'), { recursive: true })
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Refuses as Windows does while another program reads in the folder. */
function renameAfter(refusals) {
  // The count lives in the closure and falls with each call; `Infinity` never runs out.
  return (from, to) => {
    if (refusals-- > 0) throw Object.assign(new Error('EPERM: operation not permitted, rename'), { code: 'EPERM' })
    renameSync(from, to)
  }
}

it('keeps a build whose folder can be renamed only after a while', async () => {
  await publishBuild(unfinished, target, { rename: renameAfter(2) })
  expect([existsSync(path.join(target, 'host')), existsSync(unfinished)]).toEqual([true, false])
})

it('keeps the build in hand, and tells why, when its folder can never be renamed', async () => {
  // With 100 ms between attempts, a budget of 150 ms allows a retry before the error is passed on.
  const publishing = publishBuild(unfinished, target, { rename: renameAfter(Infinity), budgetMs: 150 })
  await expect(publishing).rejects.toThrow('EPERM: operation not permitted')
  expect(existsSync(unfinished)).toBe(true)
})

it('gives up its build for the one that another start has made meanwhile', async () => {
  // The folder inside matters: an empty target could simply be replaced by the rename on some
  // systems.
  mkdirSync(path.join(target, 'host'), { recursive: true })
  await publishBuild(unfinished, target)
  expect([existsSync(target), existsSync(unfinished)]).toEqual([true, false])
})
