/*
 * Exercises the file replacement on real files in a temporary folder that is made before each test
 * and deleted after it. The failures are real too: a file size limit, missing rights, a missing
 * folder. Several tests also compare the folder's listing, so a temporary sibling left behind
 * fails them even when the contents are right.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { writeFileSafely } from './safe-write.ts'

// It has no such rights, and lets only administrators make links.
const isWindows = process.platform === 'win32'
let folder: string
beforeEach(() => void (folder = mkdtempSync(path.join(os.tmpdir(), 'safe-write-'))))
afterEach(() => rmSync(folder, { recursive: true }))

const inFolder = (name: string) => path.join(folder, name)

it.runIf(process.platform === 'linux').each(['any', 'no new'])(
  'keeps the earlier file when the disk takes no more in the middle of a write, in a folder that takes %s files',
  async (taken) => {
    const file = inFolder('scene.qvel')
    writeFileSync(file, 'earlier')
    const ignore = () => {}
    // By default this signal ends a process that writes past its size limit. With a handler in
    // place the write fails with EFBIG instead.
    process.on('SIGXFSZ', ignore)
    // An administrator may add files all the same.
    if (taken === 'no new') chmodSync(folder, 0o555)
    // The colon after the number sets the soft limit alone. The hard limit stays as it was, so the
    // soft one can be raised again afterwards.
    const limitFileSize = (limit: string) => execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${limit}:`])
    limitFileSize('100000')
    try {
      // The limit lets 100,000 of the 1,000,000 bytes through. With "any" they land in the
      // sibling, which is then removed. With "no new" the sibling can't be made, so they land in
      // the file itself, and its 7 earlier bytes have to be written back and the rest cut off.
      await expect(writeFileSafely(file, new Uint8Array(1_000_000))).rejects.toMatchObject({ code: 'EFBIG' })
    } finally {
      limitFileSize('unlimited')
      process.off('SIGXFSZ', ignore)
      // Must come before the cleanup, because nothing can be deleted from a folder without write
      // permission.
      chmodSync(folder, 0o755)
    }
    expect(readFileSync(file, 'utf8')).toBe('earlier')
    expect(readdirSync(folder)).toEqual(['scene.qvel'])
  },
)

it('ends with the last of several saves at once, whole', async () => {
  const file = inFolder('scene.qvel')
  // The last save is the shortest, 2,996,000 bytes against 2,999,000 for the first, so a tail left
  // over from an earlier save would show.
  const contents = [1, 2, 3, 4].map((value) => new Uint8Array(3_000_000 - value * 1000).fill(value))
  await Promise.all(contents.map((bytes) => writeFileSafely(file, bytes)))
  expect(readFileSync(file).equals(contents[3]!)).toBe(true)
  expect(readdirSync(folder)).toEqual(['scene.qvel'])
})

it.skipIf(isWindows)('replaces the file behind a link and keeps its access rights', async () => {
  writeFileSync(inFolder('real.qvel'), 'earlier')
  // Set separately, since a mode given on creation passes the umask: with 022, 0o664 would become
  // 0o644.
  chmodSync(inFolder('real.qvel'), 0o664)
  symlinkSync('real.qvel', inFolder('link.qvel'))
  await writeFileSafely(inFolder('link.qvel'), Buffer.from('new'))
  expect(readFileSync(inFolder('real.qvel'), 'utf8')).toBe('new')
  expect(statSync(inFolder('real.qvel')).mode & 0o777).toBe(0o664)
  expect(readdirSync(folder).sort()).toEqual(['link.qvel', 'real.qvel'])
})

// The root user may write to a file of mode 0o444, so nothing would be refused.
it.skipIf(process.getuid?.() === 0)('leaves a file alone that the user has protected', async () => {
  writeFileSync(inFolder('final.qvel'), 'earlier', { mode: 0o444 })
  await expect(writeFileSafely(inFolder('final.qvel'), Buffer.from('new'))).rejects.toThrow(/EACCES|EPERM/)
  expect(readFileSync(inFolder('final.qvel'), 'utf8')).toBe('earlier')
})

it('takes the place of no folder', async () => {
  await expect(writeFileSafely(folder, new Uint8Array(1))).rejects.toMatchObject({ code: 'EISDIR' })
})

it.skipIf(isWindows)('lets only the owner read what is private', async () => {
  writeFileSync(inFolder('settings.json'), 'earlier')
  await writeFileSafely(inFolder('settings.json'), Buffer.from('new'), { isPrivate: true })
  expect(statSync(inFolder('settings.json')).mode & 0o777).toBe(0o600)
})

it('fails when the folder is missing', async () => {
  await expect(writeFileSafely(inFolder('gone/scene.qvel'), new Uint8Array(1))).rejects.toMatchObject({
    code: 'ENOENT',
  })
})
