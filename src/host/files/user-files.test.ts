/*
 * Tests presets, fonts and file hashing together on a real temporary folder, which is new for each
 * test and removed afterwards. Most tests lay out files with one helper, call the function in
 * question and compare what it lists, reads or refuses. The watcher test depends on real change
 * events, so it polls for the expected number of calls instead of counting them at once.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hashFiles } from './hash-files.ts'
import { isWithin } from './folder-tests.ts'
import { listFontFiles, readFontFile } from './fonts.ts'
import { PresetWatcher, savePreset, scanPresets } from './presets.ts'

let folder: string
beforeEach(() => void (folder = mkdtempSync(path.join(os.tmpdir(), 'user-files-'))))
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Without contents a file holds its own relative path, which fixes its size: "fonts/a/One.TTF"
 * gives the 15 bytes that the font test expects.
 */
function put(relative: string, contents = relative) {
  const file = path.join(folder, relative)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, contents)
  return file
}

it('lists presets down to the eighth folder, without hidden ones', async () => {
  // The file b lies in the eighth folder and is still found; c lies in a ninth and is not.
  const deep = '1/2/3/4/5/6/7/8'
  for (const name of ['a.QVELFX', `${deep}/b.qvelfx`, `${deep}/9/c.qvelfx`, '.hidden/d.qvelfx', 'e.txt']) put(name)
  const found = await scanPresets(folder)
  expect(found.map(({ relPath }) => relPath).sort()).toEqual([`${deep}/b.qvelfx`, 'a.QVELFX'])
})

it('hashes files as the editor does', async () => {
  // 3 MiB and 2 MiB of zeros make 5,242,880 bytes together, the number before the colon in the
  // hash.
  const paths = [3, 2].map((size) => put(`${size}.exr`, '\0'.repeat(size * 2 ** 20)))
  // The editor's own test has the same.
  const hash = '5242880:c39b9f66cddbbdce5a85eae00dd6f121db17c7b21c8b6d5acf6a9a473034be64'
  expect(await hashFiles(paths)).toBe(hash)
})

it('saves presets inside their folder only', async () => {
  const save = (relPath: string) => savePreset({ dirPath: path.join(folder, 'mine'), relPath, contents: 'text' })
  expect(await save('new/glow.qvelfx')).toBe(path.join(folder, 'mine/new/glow.qvelfx'))
  expect(readFileSync(path.join(folder, 'mine/new/glow.qvelfx'), 'utf8')).toBe('text')
  // The sibling folder's name begins with that of the allowed one, so comparing bare path prefixes
  // would let it through.
  expect(await save('../mine-too/glow.qvelfx')).toBeNull()
  // Neither in the home folder nor where the program was started.
  for (const dirPath of ['~/presets', ''])
    expect(await savePreset({ dirPath, relPath: 'a.qvelfx', contents: '' })).toBeNull()
})

it.each([
  ['E:\\', 'E:\\glow.qvelfx', true],
  ['E:\\looks', 'E:\\looks\\..warm.qvelfx', true],
  ['E:\\looks', 'E:\\looks-too\\a.qvelfx', false],
  ['E:\\looks', 'F:\\looks\\a.qvelfx', false],
])('below %s lies %s: %s', (root, target, expected) => {
  expect(isWithin(root, target, path.win32)).toBe(expected)
})

it('tells once of a burst of changes, and nothing after it stopped', async () => {
  const changed = vi.fn<() => void>()
  const watcher = new PresetWatcher(changed)
  // Made before watching starts, so that its creation doesn't count as a change.
  mkdirSync(path.join(folder, 'sub'))
  expect(watcher.watch(path.join(folder, 'missing'))).toBe(false)
  expect(watcher.watch(folder)).toBe(true)
  for (const name of ['a', 'b', 'sub/c']) put(name)
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1))
  // This makes a folder during the watch; the next file goes into it, which shows that new folders
  // are watched as well.
  put('new/d')
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(2))
  put('new/e')
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(3))
  // An empty path watches nothing and also ends the earlier watch, so the next file must go
  // unnoticed.
  expect(watcher.watch('')).toBe(false)
  put('d')
  // Gives a late call the time to arrive; without the wait the count would pass too early.
  await wait(300)
  expect(changed).toHaveBeenCalledTimes(3)
})

it('lists and reads fonts of the font folders alone', async () => {
  const font = put('fonts/a/One.TTF')
  const huge = put('fonts/huge.otf')
  // Extends the file to one byte more than 64 MiB without writing that much.
  truncateSync(huge, 64 * 2 ** 20 + 1)
  put('fonts/empty.ttf', '')
  put('fonts/notes.txt')
  const outside = put('fonts-too/Two.ttf')
  // The second folder lies within the first, so the font can be reached twice but must be listed
  // once.
  const folders = [path.join(folder, 'fonts'), path.join(folder, 'fonts/a')]
  expect(await listFontFiles(folders)).toEqual([{ path: font, size: 15 }])
  expect(await readFontFile(font, folders)).toHaveLength(15)
  // The path with ".." is put together as text because `path.join` would resolve it beforehand.
  // The number stands for a value that is no path at all.
  for (const refused of [
    huge,
    outside,
    path.join(folder, 'fonts/notes.txt'),
    `${folder}/fonts/../fonts-too/Two.ttf`,
    3,
  ]) {
    expect(await readFontFile(refused, folders)).toBeNull()
  }
})
