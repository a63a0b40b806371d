/*
 * Runs `becomeOnlyInstance` over real sockets, with a temporary folder for each test as the user
 * folder. Locks that are won go into one shared list, which is released after each test. Killed
 * and impatient processes are played by child processes, other faults by replaced `Socket` methods
 * or by something else in the socket's place. Tests that name `instance.sock` are skipped on
 * Windows, where the address is a pipe.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, Socket } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { becomeOnlyInstance, type InstanceLock, type LaunchRequest } from './single-instance.ts'

let folder: string
const locks: InstanceLock[] = []
beforeEach(() => void (folder = mkdtempSync(path.join(os.tmpdir(), 'instance-'))))
afterEach(() => {
  // `splice(0)` empties the list as it hands the locks over, so none is released twice and the
  // next test counts from zero.
  for (const lock of locks.splice(0)) lock.release()
  rmSync(folder, { recursive: true })
})

it('lets one of several starts at once run, which gets what the others were given', async () => {
  const taken: LaunchRequest[] = []
  const starts = Array.from({ length: 6 }, (_, index) => ({ args: [`${index}.qvel`], workingFolder: `/${index}` }))
  // All six calls begin before one is awaited, so they compete for the same turn.
  const answers = await Promise.all(
    starts.map((request) => becomeOnlyInstance(folder, request, (other) => void taken.push(other))),
  )
  const winner = answers.findIndex((lock) => lock !== null)
  locks.push(...answers.filter((lock) => lock !== null))
  expect(locks).toHaveLength(1)
  // A loser resolves when the reply reaches it, which may be before the winner's write callback
  // has recorded the request. Hence the wait for 6 − 1 = 5.
  await expect.poll(() => taken.length).toBe(5)
  // The order of arrival is open. If start 2 wins, the requests of 0, 1, 3, 4 and 5 must be there.
  expect(taken).toEqual(expect.arrayContaining(starts.filter((_, index) => index !== winner)))
})

it('hands over once through a pipe that closes in both directions at the same time, as on Windows', async () => {
  // Sends the last text and then destroys the socket, so nothing can be read after `end`. A
  // handover that marked its end by closing its own side would lose the reply here.
  const closeWhole = function (this: Socket, data?: unknown) {
    if (typeof data === 'string') this.write(data, () => this.destroy())
    else this.destroy()
    return this
  }
  const end = vi.spyOn(Socket.prototype, 'end').mockImplementation(closeWhole)
  try {
    const taken: LaunchRequest[] = []
    const first = await becomeOnlyInstance(folder, { args: [], workingFolder: '/' }, (other) => void taken.push(other))
    locks.push(first!)
    // The line break in the name is escaped by JSON, so the only raw one is that which ends the
    // message.
    const request = { args: ['"a\nb".qvel'], workingFolder: '/films' }
    expect(await becomeOnlyInstance(folder, request, () => {})).toBeNull()
    expect(taken).toEqual([request])
  } finally {
    end.mockRestore()
  }
})

// A pipe of Windows goes with its process.
it.skipIf(process.platform === 'win32')('takes over from an instance that was killed', async () => {
  const socket = path.join(folder, 'instance.sock')
  // SIGKILL leaves the process no chance to remove its socket file, and the next check proves that
  // the file is still there.
  const script = `require('node:net').createServer().listen(${JSON.stringify(socket)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', script])
  expect(existsSync(socket)).toBe(true)
  const lock = await becomeOnlyInstance(folder, { args: [], workingFolder: '/' }, () => {})
  expect(lock).not.toBeNull()
  locks.push(lock!)
})

it.skipIf(process.platform === 'win32')('starts also with a folder in the place of its socket', async () => {
  // The inner folder keeps the place from being empty, so clearing it must be recursive.
  mkdirSync(path.join(folder, 'instance.sock/inner'), { recursive: true })
  const lock = await becomeOnlyInstance(folder, { args: [], workingFolder: '/' }, () => {})
  expect(lock).not.toBeNull()
  locks.push(lock!)
})

it.skipIf(process.platform === 'win32')('ignores a start that has given up before it was answered', async () => {
  const taken: LaunchRequest[] = []
  const request = { args: ['b.qvel'], workingFolder: '/' }
  locks.push((await becomeOnlyInstance(folder, { ...request, args: [] }, (other) => void taken.push(other)))!)
  const socket = JSON.stringify(path.join(folder, 'instance.sock'))
  // Nothing is answered here until that process has ended.
  const script = `const socket = require('node:net').connect(${socket}, () => socket.write('{}\\n', () => process.exit(3)))`
  // `spawnSync` blocks this process, and with it the first instance, until the child is gone.
  // Status 3 proves that the child connected and wrote its `{}`, which must then be missing from
  // `taken`.
  expect(spawnSync(process.execPath, ['-e', script]).status).toBe(3)
  expect(await becomeOnlyInstance(folder, request, () => {})).toBeNull()
  await expect.poll(() => taken).toEqual([request])
})

// A pipe of Windows has another address.
it.skipIf(process.platform === 'win32')('ends with a sentence when the running instance is suspended', async () => {
  // It has no connection handler: connecting succeeds, but no reply comes.
  const silent = createServer().listen(path.join(folder, 'instance.sock'))
  // Reports silence on the next turn of the event loop. The four silences that are allowed would
  // otherwise take 4 × 5 s = 20 s.
  const shortened = vi.spyOn(Socket.prototype, 'setTimeout').mockImplementation(function (this: Socket, _ms, onSilent) {
    setImmediate(onSilent!)
    return this
  })
  try {
    const starting = becomeOnlyInstance(folder, { args: [], workingFolder: '/' }, () => {})
    await expect(starting).rejects.toThrow('Quorvel is already open, but does not answer.')
  } finally {
    shortened.mockRestore()
    silent.close()
  }
})

it('says so when a file lies in the place of its folder', async () => {
  const file = path.join(folder, 'Quorvel')
  writeFileSync(file, '')
  const starting = becomeOnlyInstance(file, { args: [], workingFolder: '/' }, () => {})
  await expect(starting).rejects.toThrow('There is a file in its place')
})

// Nobody may add to this folder, not even the administrator.
it.runIf(process.platform === 'linux')('ends with a sentence when the user folder takes nothing', async () => {
  // This folder exists, so creating it recursively succeeds. The failure comes when the turn
  // folder is made inside it.
  const starting = becomeOnlyInstance('/proc/self', { args: [], workingFolder: '/' }, () => {})
  await expect(starting).rejects.toThrow('Quorvel cannot write to its folder /proc/self')
})
