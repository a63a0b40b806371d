import { readlink, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** Time that a browser has to end after the host before it was killed. */
const LEFTOVER_BUDGET_MS = 8000

/**
 * Makes sure that no browser holds the profile. After a crash one may still be ending, and a lock that stays behind under
 * another machine name would be refused. (Windows frees the profile itself.)
 */
export async function freeProfile(profile: string): Promise<void> {
  const lock = path.join(profile, 'SingletonLock')
  const limit = Date.now() + LEFTOVER_BUDGET_MS
  for (;;) {
    const owner = await readlink(lock).catch(() => null)
    if (owner === null) return
    const pid = Number(owner.slice(owner.lastIndexOf('-') + 1))
    const isRunning = owner === `${os.hostname()}-${pid}` && isAlive(pid)
    if (!isRunning || Date.now() > limit) {
      // Only this application uses the profile, and only one instance of it runs.
      if (isRunning) process.kill(pid, 'SIGKILL')
      await rm(lock, { force: true })
      return
    }
    await wait(50)
  }
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}
