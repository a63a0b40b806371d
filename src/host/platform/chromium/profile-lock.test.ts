/*
 * Checks on real processes that freeProfile removes the lock, yet kills its owner only when the
 * command line names exactly this profile. The folder ending in "-2" shows that a mere prefix
 * isn't enough.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freeProfile } from './profile-lock.ts'

it.skipIf(process.platform === 'win32').each([
  ['another program', () => 'letter.txt', 'SIGTERM'],
  ['the browser of another profile', (profile: string) => `--user-data-dir=${profile}-2`, 'SIGTERM'],
  ['the browser that was left on it', (profile: string) => `--user-data-dir=${profile}`, 'SIGKILL'],
])('frees a profile whose lock names %s, and ends only its own browser', async (_owner, argument, endedBy) => {
  const profile = mkdtempSync(path.join(os.tmpdir(), 'profile-'))
  const owner = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)', '--', argument(profile)])
  const ended = once(owner, 'exit')
  symlinkSync(`${os.hostname()}-${owner.pid}`, path.join(profile, 'SingletonLock'))
  await freeProfile(profile, 100)
  // Ends an owner that was spared. One that freeProfile has killed already reports SIGKILL, so the
  // signal tells the two apart.
  owner.kill('SIGTERM')
  expect([(await ended)[1], readdirSync(profile)]).toEqual([endedBy, []])
  rmSync(profile, { recursive: true })
})
