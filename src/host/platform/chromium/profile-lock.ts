import { execFile } from 'node:child_process'
import { readFile, readlink, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** Time that a browser has to end after the host before it was killed. */
const LEFTOVER_BUDGET_MS = 8000

/**
 * Makes sure that no browser holds the profile. After a crash one may still be ending, and a lock that stays behind under
 * another machine name would be refused. (Windows frees the profile itself.)
 */
export async function freeProfile(profile: string, budgetMs = LEFTOVER_BUDGET_MS): Promise<void> {
  const lock = path.join(profile, 'SingletonLock')
  const limit = Date.now() + budgetMs
  for (;;) {
    const owner = await readlink(lock).catch(() => null)
    if (owner === null) return
    const pid = Number(owner.slice(owner.lastIndexOf('-') + 1))
    const isRunning = owner === `${os.hostname()}-${pid}` && (await isBrowserOf(profile, pid))
    if (!isRunning || Date.now() > limit) {
      // Only this application uses the profile, and only one instance of it runs.
      if (isRunning) process.kill(pid, 'SIGKILL')
      await rm(lock, { force: true })
      return
    }
    await wait(50)
  }
}

/** After a power cut the number in the lock may be that of any other program. */
async function isBrowserOf(profile: string, pid: number): Promise<boolean> {
  if (!Number.isInteger(pid) || pid <= 0) return false
  return `${await commandLineOf(pid)} `.replace(/\p{Cc}/gu, ' ').includes(` --user-data-dir=${profile} `)
}

/** Empty when there is no such process. */
function commandLineOf(pid: number): Promise<string> {
  if (process.platform === 'linux') return readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
  return new Promise((resolve) => {
    execFile('/bin/ps', ['-ww', '-o', 'command=', '-p', String(pid)], (_error, output) => resolve(output))
  })
}
