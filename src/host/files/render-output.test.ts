/*
 * Tests the writing of renders on real files, in a fresh temporary folder for each test, along
 * with the retries and output names it relies on. Pages are plain objects that a test can make
 * leave by hand. The list of unfinished files and the logs lie in the same folder, so tests that
 * look at its contents filter them or use a subfolder.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { EditorPage } from '../bridge/channel-registry.ts'
import { DiagnosticsLog } from '../diagnostics-log.ts'
import { retryWhileBusy } from './busy-retry.ts'
import { longPath, safeBasename } from './output-names.ts'
import { RenderOutput } from './render-output.ts'
import { UnfinishedFiles } from './unfinished-files.ts'

let folder: string
let output: RenderOutput
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'render-'))
  output = startOutput()
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * A second call reads the same unfinished.json, which is how a test plays a restart. The pause
 * resolves at once, so retries cost no time.
 */
function startOutput() {
  const unfinished = new UnfinishedFiles(path.join(folder, 'unfinished.json'))
  return new RenderOutput(new DiagnosticsLog(path.join(folder, 'logs')), unfinished, () => Promise.resolve())
}

/**
 * Calling leave runs what was registered through whenGone; each opened stream registers its own
 * abort there.
 */
function makePage(id: string) {
  const callbacks: (() => void)[] = []
  const page: EditorPage = { id, send: () => {}, whenGone: (callback) => void callbacks.push(callback) }
  return { page, leave: () => callbacks.forEach((callback) => callback()) }
}

it('gives a streamed file its name only when it is complete', async () => {
  const { page } = makePage('editor')
  const target = path.join(folder, 'out/film.mp4')
  // The folder in the name is dropped: only film.mp4 is kept, below 'out'.
  const opened = await output.openStream(page, path.join(folder, 'out'), 'elsewhere/film.mp4')
  expect(opened).toEqual({ ok: true, id: 1, path: target })
  expect(await output.openStream(page, path.join(folder, 'out'), 'film.mp4')).toEqual({ ok: false, code: 'EBUSY' })
  // Parts may come in any order. DEF lies at 3 to 5, then abcd covers 0 to 3 and replaces the D,
  // which gives abcdEF.
  await output.writeStream(page, 1, 3, Buffer.from('DEF'))
  await output.writeStream(page, 1, 0, Buffer.from('abcd'))
  expect(readdirSync(path.dirname(target))).toEqual(['film.mp4.partial'])
  expect(await output.closeStream(page, 1)).toEqual({ ok: true, path: target })
  expect(readFileSync(target, 'utf8')).toBe('abcdEF')
  // Closing takes the id out of the map, so late calls find no stream.
  expect(await output.writeStream(page, 1, 0, Buffer.from('x'))).toEqual({ ok: false, code: 'ENOSTREAM' })
  expect(await output.abortStream(page, 1)).toEqual({ ok: false })
})

it('takes back the frames of a canceled render, and no others', async () => {
  const save = (folderName: string, name: string) =>
    output.saveFile(path.join(folder, folderName), name, Buffer.from('frame'))
  for (const name of ['a_1.png', 'a_2.png']) await save('new', name)
  // Zero means that none of the files had replaced an earlier one. The folder goes too, since
  // saveFile had made it.
  expect(await output.discardFiles(path.join(folder, 'new'), ['a_1.png', 'a_2.png'])).toBe(0)
  expect(existsSync(path.join(folder, 'new'))).toBe(false)

  // Also those of an earlier render are somebody's, and a name can't reach beyond the folder.
  for (const name of ['a_1.png', 'b_1.png', 'a_1.png', 'a_2.png']) await save('old', name)
  // The second save of a_1.png replaced a file, so it no longer counts as made here. The last name
  // becomes old/unfinished.json, which was never made either. Three names less the one removed
  // gives 2.
  expect(await output.discardFiles(path.join(folder, 'old'), ['a_1.png', 'a_2.png', '../unfinished.json'])).toBe(2)
  expect(readdirSync(path.join(folder, 'old'))).toEqual(['a_1.png', 'b_1.png'])
})

it('leaves nothing behind when the page goes, and refuses other pages and wrong positions', async () => {
  const { page, leave } = makePage('editor')
  const { id = 0 } = await output.openStream(page, folder, 'film.mp4')
  // The id is right but the page isn't, and the answer is the same as for an unknown stream.
  expect(await output.writeStream(makePage('other').page, id, 0, Buffer.from('x'))).toMatchObject({ code: 'ENOSTREAM' })
  // 2 ** 53 is the first whole number above the safe integers.
  for (const position of [-1, 0.5, 2 ** 53]) {
    expect(await output.writeStream(page, id, position, Buffer.from('x'))).toEqual({ ok: false, code: 'EINVAL' })
  }
  leave()
  // Leaving doesn't wait for the abort it starts, so the file's removal has to be polled for.
  await expect.poll(() => existsSync(path.join(folder, 'film.mp4.partial'))).toBe(false)
})

it('removes at the next start what a crash left of a film, and nothing that was finished', async () => {
  const { page } = makePage('editor')
  const { id = 0 } = await output.openStream(page, folder, 'done.mp4')
  // A completed close also takes the partial path off the list of unfinished files, so the next
  // start has no reason to touch this film.
  await output.closeStream(page, id)
  await output.openStream(page, folder, 'film.mp4')
  expect(readdirSync(folder)).toContain('film.mp4.partial')
  // The first output never closes film.mp4, as in a crash. Its partial file is gone by the time
  // the new output has opened its first stream.
  await startOutput().openStream(page, folder, 'next.mp4')
  expect(readdirSync(folder).filter((name) => name.includes('.mp4'))).toEqual(['done.mp4', 'next.mp4.partial'])
})

it('writes nothing beside the program when a folder is named without its root', async () => {
  const { page } = makePage('editor')
  // The tilde isn't expanded, so this path is as relative as the next one, and both are refused
  // before a folder is made.
  expect(await output.saveFile('~/renders', 'a.png', new Uint8Array(1))).toMatchObject({ ok: false, code: 'ENOENT' })
  expect(await output.openStream(page, 'renders', 'a.mp4')).toEqual({ ok: false, code: 'ENOENT' })
})

it('lets one of two renders at once write a file, and the next when that has its name', async () => {
  const { page } = makePage('editor')
  const open = () => output.openStream(page, folder, 'film.mp4')
  // The name is checked and taken without an await in between, so the second call already finds it
  // taken by the first.
  const answers = await Promise.all([open(), open()])
  expect(answers.map(({ code }) => code)).toEqual([undefined, 'EBUSY'])
  const closing = output.closeStream(page, answers[0]!.id!)
  // The stream's id is gone at once, but its name stays taken until the rename has ended.
  expect((await open()).code).toBe('EBUSY')
  await closing
  expect((await open()).ok).toBe(true)
  await output.abortAll()
})

it('keeps the partial file and tells its path when the final name is taken for good', async () => {
  const { page } = makePage('editor')
  // A folder with something in it can't be replaced by a file, so the rename fails however often
  // it's tried. The rendered bytes are complete by then, which is why the partial file is kept.
  mkdirSync(path.join(folder, 'film.mp4/full'), { recursive: true })
  const { id = 0 } = await output.openStream(page, folder, 'film.mp4')
  const partial = path.join(folder, 'film.mp4.partial')
  expect(await output.closeStream(page, id)).toMatchObject({ ok: false, path: partial })
  expect(existsSync(partial)).toBe(true)
  expect(await output.saveFile(folder, 'film.mp4', new Uint8Array(1))).toMatchObject({ ok: false, code: 'EISDIR' })
  const gone = path.join(folder, 'gone')
  const { id: second = 0 } = await output.openStream(page, gone, 'film.mp4')
  // The partial file vanishes with its folder, so the answer has no path to offer.
  rmSync(gone, { recursive: true })
  expect(await output.closeStream(page, second)).toEqual({ ok: false, code: 'ENOENT' })
})

it('tries again while a file is busy, ever more patiently, and gives up at once on other failures', async () => {
  const waits: number[] = []
  const pause = async (delayMs: number) => void waits.push(delayMs)
  const fail = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }))
  // Both calls note their waits in the same array: the four doubling ones come from EBUSY, and
  // ENOSPC adds none.
  await expect(retryWhileBusy(4, fail('EBUSY'), pause)).rejects.toThrow('EBUSY')
  await expect(retryWhileBusy(4, fail('ENOSPC'), pause)).rejects.toThrow('ENOSPC')
  expect(waits).toEqual([150, 300, 600, 1200])
})

// Only the last dot begins the extension. 'clip. .mp4' thus has the stem 'clip. ', which loses its
// trailing space and dot on Windows. A stem that is empty or only dots becomes 'render', as for
// '.mp4' and '..'.
it.each([
  ['win32', 'CON.png', 'CON_.png'],
  ['win32', 'con.a.png', 'con_.a.png'],
  ['win32', 'clip. .mp4', 'clip.mp4'],
  ['win32', 'C:\\other\\a.mov', 'a.mov'],
  ['linux', 'CON.png', 'CON.png'],
  ['linux', '../a\u0007b.png', 'ab.png'],
  ['linux', '.mp4', 'render.mp4'],
  ['linux', '..', 'render'],
  ['linux', '.', 'render'],
  ['linux', 'take.2.mov', 'take.2.mov'],
] as const)('on %s writes %j as %j', (platform, name, written) => {
  expect(safeBasename(name, platform)).toBe(written)
})

it('reaches long paths on Windows', () => {
  expect(longPath('C:\\films\\a', 'win32')).toBe('\\\\?\\C:\\films\\a')
  // A share gives up its two leading backslashes for the UNC prefix, while a drive path is kept
  // whole behind the shorter one.
  expect(longPath('\\\\server\\share\\a', 'win32')).toBe('\\\\?\\UNC\\server\\share\\a')
  expect(longPath('/films/a', 'linux')).toBe('/films/a')
})
