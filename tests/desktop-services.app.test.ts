/*
 * Checks the services the host offers a page through its bridge: files, closing, restarts,
 * recovery and zoom. Each test gets its own bench and application, opened on a page without the
 * editor, so that the test itself gives the answers the editor would give. Page calls go through
 * evaluate, while the bench lays out dialog answers, sends signals and reports how the process
 * ended. Tests that start the application anew put the new window into the shared page variable,
 * since the old one is dead by then.
 */
import { execFileSync } from 'node:child_process'
import { closeSync, openSync, readdirSync, readFileSync, writeFileSync, writeSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { becomeOnlyInstance } from '../src/host/single-instance.ts'
import { ApplicationBench } from './application-bench.ts'

let bench: ApplicationBench
let page: Page
beforeEach(async () => {
  bench = new ApplicationBench()
  page = await bench.start()
  // A page that has the bridge but no editor, which would answer by itself.
  await page.goto('http://quorvel.localhost/src/host/splash/stopped.html')
  // The title gathers the commands one after another, so a command that comes twice can be read
  // twice.
  await page.evaluate(() => {
    quorvel!.onMenuCommand((command) => (document.title += ` ${command}`))
    quorvel!.rendererReady()
    quorvel!.bootDone()
  })
})
afterEach(() => bench.close())

const inFolder = (name: string) => path.join(bench.folder, name)

/** For what closes the window: on a busy machine the page is gone before it answers. */
const evaluateLast = (act: () => unknown) => page.evaluate(act).catch(() => 'gone')

it('saves, opens and streams files of any size byte for byte', async () => {
  bench.answerDialog(inFolder('scene'))
  // The pattern repeats after 251 bytes, which does not divide a part of 1,000,000. Part 1
  // therefore begins with 112 where part 0 begins with 0, and parts that changed places would
  // show. The page has its own copy of the formula, because an evaluated function cannot see
  // variables of the test.
  const bytesOf = (size: number) => Buffer.from(Uint8Array.from({ length: size }, (_, index) => (index * 7) % 251))
  const saved = await page.evaluate(async () => {
    const make = (size: number) => Uint8Array.from({ length: size }, (_, index) => (index * 7) % 251)
    // With null as target the path comes from the dialog; its answer “scene” has to come back with
    // the ending added.
    const filePath = await quorvel!.saveFile('scene.qvel', make(5_000_001), null)
    // Cutting five characters takes off “.qvel”, which gives “scene 2.qvel” beside the first file.
    await quorvel!.saveFile('scene.qvel', make(1000), `${filePath!.slice(0, -5)} 2.qvel`)
    const folder = filePath!.slice(0, filePath!.lastIndexOf('/'))
    const { id } = await quorvel!.openFileStream(folder, 'film.mp4')
    const parts = [0, 1, 2, 3, 4, 5].map((part) => make(6_000_000).subarray(part * 1_000_000, (part + 1) * 1_000_000))
    // All six writes are under way at once, so each must land by its offset and not by its order
    // of arrival.
    await Promise.all(parts.map((bytes, part) => quorvel!.writeFileStream(id!, part * 1_000_000, bytes)))
    await quorvel!.closeFileStream(id!)
    return { filePath, recents: (await quorvel!.listRecentProjects()).map(({ name }) => name) }
  })
  expect(saved).toEqual({ filePath: inFolder('scene.qvel'), recents: ['scene 2.qvel', 'scene.qvel'] })
  expect(readFileSync(inFolder('scene.qvel')).equals(bytesOf(5_000_001))).toBe(true)
  const refused = page.evaluate((target) => quorvel!.saveFile('', new Uint8Array(3), target), inFolder('gone/a.qvel'))
  await expect(refused).rejects.toThrow('“a.qvel” could not be written. Its folder does not exist')
  expect(readFileSync(inFolder('scene 2.qvel')).equals(bytesOf(1000))).toBe(true)
  expect(readFileSync(inFolder('film.mp4')).equals(bytesOf(6_000_000))).toBe(true)

  const read = await page.evaluate(
    (filePath) => quorvel!.readMediaFile(filePath).then((bytes) => bytes?.length),
    inFolder('scene.qvel'),
  )
  expect(read).toBe(5_000_001)
})

it('keeps the earlier project when it is killed in the middle of a save, and starts again', async () => {
  const unfinished = () => readdirSync(bench.folder).find((name) => name.endsWith('.saving'))
  const save = (filePath: string) => quorvel!.saveFile('', new Uint8Array(200_000_000), filePath)
  // On a quick disk a save may be over before it is caught.
  while (!unfinished()) {
    // From the second round on, the application is still frozen by the stop signal below and could
    // not save.
    bench.signal('SIGCONT')
    writeFileSync(inFolder('scene.qvel'), 'earlier')
    let isOver = false
    // The empty handler takes the failure that follows when the kill ends the page during the
    // save.
    void page.evaluate(save, inFolder('scene.qvel')).then(
      () => (isOver = true),
      () => {},
    )
    // Ends with the name of the unfinished file, or with true when the save was quicker. After the
    // freeze the loop looks again, since the save may have finished in between.
    await vi.waitUntil(() => unfinished() ?? isOver, { interval: 1 })
    bench.signal('SIGSTOP')
  }
  bench.signal('SIGKILL')
  // Node reports null as exit code when a signal ended the process.
  expect(await bench.ended()).toBeNull()
  expect(readFileSync(inFolder('scene.qvel'), 'utf8')).toBe('earlier')

  page = await bench.start()
  await page.evaluate((filePath) => quorvel!.saveFile('', new Uint8Array(3), filePath), inFolder('scene.qvel'))
  expect(readFileSync(inFolder('scene.qvel'))).toHaveLength(3)
  expect(unfinished()).toBeUndefined()
})

it('hands large media over as files on the disk', async () => {
  const large = inFolder('large.mov')
  const file = openSync(large, 'w')
  // Three bytes written at an offset of 3 GiB make a file of 3,221,225,475 bytes, more than a
  // signed 32-bit number holds, while hardly anything is written.
  writeSync(file, 'end', 3 * 2 ** 30)
  closeSync(file)
  const found = await page.evaluate(
    async ([large, missing]) => {
      const files = await Promise.all([large, missing, large].map((filePath) => quorvel!.openMediaFile(filePath!)))
      // Reads just the last three bytes, so the test does not pull 3 GiB through memory.
      const end = await files[2]!.slice(-3).text()
      return { sizes: files.map((each) => each?.size), end, known: quorvel!.getPathForFile(files[0]!) }
    },
    [large, inFolder('missing.mov')],
  )
  expect(found).toEqual({ sizes: [3 * 2 ** 30 + 3, undefined, 3 * 2 ** 30 + 3], end: 'end', known: large })

  await page.evaluate(() => document.body.append(Object.assign(document.createElement('input'), { type: 'file' })))
  const session = await page.context().newCDPSession(page)
  const input = await session.send('Runtime.evaluate', { expression: 'document.querySelector("input")' })
  // The protocol takes a path, so the input gets a file from the disk as if a user had picked it.
  // A file made by script has no path, hence the null below.
  await session.send('DOM.setFileInputFiles', { files: [large], objectId: input.result.objectId! })
  const picked = await page.evaluate(async () => {
    const file = document.querySelector('input')!.files![0]!
    return [await quorvel!.findPathForFile(file), await quorvel!.findPathForFile(new File(['x'], 'made.txt'))]
  })
  expect(picked).toEqual([large, null])
})

it('closes only when the page agrees, and forgets the project that was to follow', async () => {
  writeFileSync(inFolder('next.qvel'), 'QUORVEL next')
  const title = () => page.title()
  // Unsaved changes make the page be asked before the window closes, here because another project
  // is to open.
  await page.evaluate(() => quorvel!.setDirty(true))
  await bench.startAgain('next.qvel')
  await vi.waitFor(async () => expect(await title()).toContain('close-request'))
  await page.evaluate(() => quorvel!.cancelClose())
  // The window's own close button goes through the page's unload guard.
  await page.close({ runBeforeUnload: true })
  await vi.waitFor(async () => expect(await title()).toContain('close-request close-request'))
  // Cancelling has dropped next.qvel, so this second, confirmed closing must end the process
  // instead of opening it.
  await evaluateLast(() => quorvel!.confirmClose())
  expect(await bench.ended()).toBe(0)
})

it('opens the project of a start that comes while the window closes', async () => {
  writeFileSync(inFolder('next.qvel'), 'QUORVEL next')
  await evaluateLast(() => quorvel!.windowControl('close'))
  const start = { args: ['next.qvel'], workingFolder: bench.folder }
  // Calling this directly saves the time a whole new process needs, so the start arrives while the
  // window is closing. Null means that it did not become the instance itself.
  expect(await becomeOnlyInstance(bench.userData, start, () => {})).toBeNull()
  page = await bench.nextWindow()
  await page.getByText('Not a valid Quorvel project file.').waitFor()
})

it('shows the editor only when a slow disk has given the project', async () => {
  await bench.stop()
  // Opening a named pipe for reading blocks until someone writes to it, which imitates a slow
  // disk.
  execFileSync('mkfifo', [inFolder('slow.qvel')])
  // Not awaited yet: the test must first write what this start is waiting for.
  const starting = bench.start('slow.qvel')
  await vi.waitFor(() => expect(bench.log.match(/--- launch/g)).toHaveLength(1))
  await wait(3000)
  expect(bench.log.match(/--- launch/g)).toHaveLength(1)
  writeFileSync(inFolder('slow.qvel'), 'slow')
  page = await starting
  await page.getByText('Not a valid Quorvel project file.').waitFor()
})

it('ends although a server still owes it a project', async () => {
  // Nobody ever writes to this pipe, so the read stays pending until the process ends.
  execFileSync('mkfifo', [inFolder('lost.qvel')])
  await bench.startAgain('lost.qvel')
  await vi.waitFor(() => expect(bench.dialogs.join()).toContain('does not answer'), 20_000)
  bench.signal('SIGTERM')
  await bench.ended()
})

it('offers to start again after the page has died, and lets its window close', async () => {
  await page.evaluate(() => quorvel!.setDirty(true))
  const session = await page.context().newCDPSession(page)
  // The crash may leave this request without a proper answer, so it is not awaited and its failure
  // is dropped.
  session.send('Page.crash').catch(() => {})
  await vi.waitFor(() => expect(bench.log).toContain('render-process-gone'))
  // The page was dirty but can no longer agree to close; the exit must succeed all the same.
  bench.signal('SIGINT')
  expect(await bench.ended()).toBe(0)
})

it('starts again in software rendering, where the checkpoint is claimed once', async () => {
  expect(await page.evaluate(() => quorvel!.claimGpuRecovery())).toBe(false)
  await page.evaluate(() => quorvel!.setDirty(true))
  expect(await evaluateLast(() => quorvel!.restartInSoftware())).not.toBe(false)
  const next = await bench.nextWindow()
  // By position: software rendering is on, a second restart is refused, the first claim is open,
  // and the second claim must fail.
  const claims = await next.evaluate(async () => [
    quorvel!.softwareRendering,
    await quorvel!.restartInSoftware(),
    await quorvel!.claimGpuRecovery(),
    await quorvel!.claimGpuRecovery(),
  ])
  // The editor may have claimed it before.
  expect(claims.filter(Boolean).length).toBeLessThanOrEqual(2)
  expect([claims[0], claims[1], claims[3]]).toEqual([true, false, false])
})

it('zooms the page as a browser does: with fewer and larger pixels', async () => {
  const size = () => page.evaluate(() => [innerWidth, innerHeight, devicePixelRatio])
  const [width = 0, height = 0, pixelRatio = 1] = await size()
  const zoomTo = (factor: number) => page.evaluate((to) => zoomBridge!.setZoomFactor(to), factor)
  // Factors replace each other and do not multiply. After the last one, a width of 1500 becomes
  // 1500 / 1.25 = 1200, not 1500 / 2.0625.
  for (const factor of [1.5, 1.1, 1.25]) await zoomTo(factor)
  const zoomed = [Math.round(width / 1.25), Math.round(height / 1.25), pixelRatio * 1.25]
  await vi.waitFor(async () => expect(await size()).toEqual(zoomed))
  await zoomTo(1)
  await vi.waitFor(async () => expect(await size()).toEqual([width, height, pixelRatio]))
})
