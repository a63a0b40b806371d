/*
 * Checks that work survives what interrupts it: a closed terminal, a save in the middle of typing,
 * a file changed by others, and a page that hangs. Each test has a bench of its own, so sessions
 * and files don't carry over between tests. Within a test the same bench is started again after
 * the application has ended, which is how the stored session is found.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

let bench: ApplicationBench
let page: Page
afterEach(() => bench.close())

const named = (label: string) => page.locator(`[aria-label^="${label}"]`).first()
const inTimeline = (name: string) =>
  page.locator('[data-dock-panel="timeline"]').getByText(name, { exact: true }).first()

async function renameLayer(name: string, newName: string) {
  await inTimeline(name).click()
  await page.keyboard.press('F2')
  await named('Rename layer').fill(newName)
  await page.keyboard.press('Enter')
}

/** Each test begins with one layer, "Rectangle", which is selected. */
beforeEach(async () => {
  bench = new ApplicationBench()
  page = await bench.start()
  await named('Shape tool').click()
  // Drags over the middle tenth of the viewport, from 45% to 55% each way.
  const { x, y, width, height } = (await page.locator('[data-dock-panel="viewport"]').boundingBox())!
  await page.mouse.move(x + width * 0.45, y + height * 0.45)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.55, y + height * 0.55, { steps: 3 })
  await page.mouse.up()
  await inTimeline('Rectangle').waitFor()
})

/**
 * Call it only once the application has ended. It replaces `page`, since the old one belongs to
 * the ended run.
 */
async function startWithLastSession() {
  page = await bench.start()
  await named('File menu').click()
  await page.getByRole('menuitem', { name: 'Restore Last Session' }).click()
  await page.getByRole('button', { name: 'Restore', exact: true }).click()
}

it('keeps the edit that was made a moment before the terminal was closed', async () => {
  await renameLayer('Rectangle', 'Last word')
  // Sent straight after the rename, with no wait for anything to be stored. The exit code 0 below
  // shows that the application ended in order.
  bench.signal('SIGHUP')
  expect(await bench.ended()).toBe(0)
  await startWithLastSession()
  await inTimeline('Last word').waitFor()
})

it('goes on with a name or a number after Ctrl+S, where Backspace would delete what has it', async () => {
  // One answer is enough for three saves: the first names the file, and the later ones write to it
  // without a dialog.
  bench.answerDialog(path.join(bench.folder, 'scene.qvel'))
  const { keyboard } = page
  async function typeAndSave(text: string, rest: string) {
    await keyboard.type(text)
    await keyboard.press('Control+s')
    await page.getByText('Saved scene.qvel').waitFor()
    // If the save had ended the editing, this would delete the layer or the composition instead of
    // the last letter.
    await keyboard.press('Backspace')
    await keyboard.type(rest)
    await keyboard.press('Enter')
  }
  await inTimeline('Rectangle').click()
  await keyboard.press('F2')
  await typeAndSave('Lower thrid', '')
  await inTimeline('Lower thri').waitFor()

  await page.getByRole('tab', { name: 'Lower thri' }).click()
  await named('Opacity').click()
  // "45" is saved, Backspace leaves "4", and "2" makes it 42.
  await typeAndSave('45', '2')
  await named('Opacity: 42').waitFor()

  await page.getByRole('tab', { name: 'Project' }).click()
  await named('Composition Comp 1').click()
  await keyboard.press('F2')
  await typeAndSave('Lesson 1', '2')
  await expect.poll(() => named('Composition Lesson 2').count()).toBe(1)
})

it('shows one file dialog at a time, and takes no input meanwhile', async () => {
  // Holds back the answers to dialogs until `release` is called, so the dialog stays open during
  // the steps between.
  const release = bench.holdDialogs()
  const file = path.join(bench.folder, 'scene.qvel')
  bench.answerDialog(file)
  await page.keyboard.press('Control+s')
  await expect.poll(() => bench.dialogs).toHaveLength(1)
  // A second dialog is refused with `false` while the first is open.
  expect(await page.evaluate(() => quorvel!.openProjectInNewInstance())).toBe(false)
  // The rectangle is selected, so this would delete it if the key got through. The count at the
  // end shows that it is still there.
  await page.keyboard.press('Delete')
  // A press puts the editor in front of the dialog, which must come back.
  await page.mouse.click(300, 300)
  await expect.poll(() => bench.dialogs).toHaveLength(2)
  release()
  await page.getByText('Saved scene.qvel').waitFor()
  expect([bench.dialogs.length, await inTimeline('Rectangle').count()]).toEqual([2, 1])
})

it('asks before it replaces what somebody else has saved meanwhile', async () => {
  const file = path.join(bench.folder, 'scene.qvel')
  const question = page.getByRole('alertdialog', { name: 'Project Changed on Disk' })
  bench.answerDialog(file)
  await page.keyboard.press('Control+s')
  await page.getByText('Saved scene.qvel').waitFor()
  // Changes the file behind the application's back, so that the next save finds something other
  // than what it wrote.
  writeFileSync(file, 'theirs')
  await renameLayer('Rectangle', 'Ours')
  await page.keyboard.press('Control+s')
  await question.getByRole('button', { name: 'Cancel' }).click()
  expect(readFileSync(file, 'utf8')).toBe('theirs')
  await page.keyboard.press('Control+s')
  await question.getByRole('button', { name: 'Replace' }).click()
  await expect.poll(() => readFileSync(file, 'utf8')).toContain('QUORVEL')
  // After "Replace", the file is the application's own again, and a further save has to go through
  // without a question.
  await renameLayer('Ours', 'Ours again')
  await page.keyboard.press('Control+s')
  await expect.poll(() => page.title()).toBe('scene.qvel — Quorvel')
})

async function hang() {
  await page.evaluate(() => {
    // The timer lets `evaluate` return before the loop begins. Without it, the call would wait for
    // the hung page and never come back.
    setTimeout(() => {
      for (;;);
    })
  })
}

it('offers to end a page that hangs, and keeps its last edit', async () => {
  await renameLayer('Rectangle', 'Before the loop')
  await hang()
  // The consent has to be ready before the signal brings up the question.
  bench.agreeToQuestion()
  bench.signal('SIGINT')
  expect(await bench.ended()).toBe(0)
  expect(bench.dialogs.at(-1)).toContain('Quorvel is not responding')
  await startWithLastSession()
  await inTimeline('Before the loop').waitFor()
})

it('keeps the last edit when the page begins to hang while it stores it at log-out', async () => {
  await renameLayer('Rectangle', 'Before the end')
  await page.evaluate(() => {
    const put = Object.getOwnPropertyDescriptor(IDBObjectStore.prototype, 'put')!
    // The loop waits for the next write to the database, so the page hangs in the middle of
    // storing. The real `put` is restored first, so the trap springs only once.
    IDBObjectStore.prototype.put = () => {
      Object.defineProperty(IDBObjectStore.prototype, 'put', put)
      for (;;);
    }
  })
  // No consent is prepared this time: at log-out the application has to end without anyone to
  // answer.
  bench.signal('SIGTERM')
  expect(await bench.ended()).toBe(0)
  await startWithLastSession()
  await inTimeline('Before the end').waitFor()
})
