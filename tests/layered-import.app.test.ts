/*
 * Imports layered pictures and camera data through the real interface, then checks what arrives in
 * the timeline and what is written back to disk. Both tests share one running application, so the
 * second works in the state that the first leaves. Answers to file dialogs are given to the bench
 * before the click that opens the dialog.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

/**
 * The two shapes are the "2 layers" that the question about Badge.svg counts. Their colors come
 * from a style sheet inside the drawing.
 */
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 180">
  <style>.ground { fill: #246 } .ring { fill: none; stroke: gold; stroke-width: 20 }</style>
  <rect id="Ground" class="ground" width="100%" height="100%"/><circle id="Ring" class="ring" cx="160" cy="90" r="50"/>
</svg>`

const bench = new ApplicationBench()
beforeAll(() => bench.start())
afterAll(() => bench.close())

it('asks about picked files with layers and opens them, with nothing against the content policy', async () => {
  const { page } = bench
  const errors: string[] = []
  // Listening starts before the import, because a breach of the content policy is reported as a
  // console error at the moment it happens.
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  const drawing = path.join(bench.folder, 'Badge.svg')
  writeFileSync(drawing, DRAWING)
  // One dialog returns both paths. The questions then come one after the other, the Photoshop file
  // first.
  bench.answerDialog(drawing, path.resolve('src/media/psd/testing/layers.psd'))
  await page
    .locator('[data-dock-panel="project"]')
    .getByRole('button', { name: /Import/ })
    .first()
    .click()
  const timeline = page.locator('[data-dock-panel="timeline"]')
  await page.getByText('How should layers.psd be imported?').waitFor()
  await page.getByRole('button', { name: 'Confirm' }).click()
  await timeline.getByText('Photoshop Reference').first().waitFor()
  await page.getByText('How should Badge.svg be imported? The file contains 2 layers.').waitFor()
  await page.keyboard.press('Enter')
  await timeline.getByText('Ring').first().waitFor()
  // Files that were picked together are one step.
  await page.keyboard.press('Control+z')
  await timeline.getByText('Ring').first().waitFor({ state: 'detached' })
  // A single undo has to take away the layers and the names of both files.
  expect(await page.getByText(/Badge|Photoshop Reference/).count()).toBe(0)
  expect(errors).toEqual([])
})

it('imports camera data from the File menu and exports them again', async () => {
  const { page } = bench
  const frames = [0, 30].map((frame) => ({
    frame,
    zoom: 800,
    matrix: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, frame, 0, -800, 1],
  }))
  const data = {
    format: 'quorvel.camera-bake',
    version: 1,
    composition: { fps: 30 },
    camera: { name: 'Dolly', frames },
  }
  const file = path.join(bench.folder, 'shot.qvelcam.json')
  writeFileSync(file, JSON.stringify(data))
  // Both submenus have an entry with this name, so the hover decides whether it imports or
  // exports.
  async function chooseCameraData(submenu: string) {
    await page.locator('header').getByRole('button').first().click()
    await page.getByRole('menuitem', { name: submenu, exact: true }).hover()
    await page.getByRole('menuitem', { name: 'Camera Data' }).click()
  }
  bench.answerDialog(file)
  await chooseCameraData('Import')
  await page.locator('[data-dock-panel="timeline"]').getByText('Dolly').first().waitFor()
  const written = path.join(bench.folder, 'out.json')
  bench.answerDialog(written)
  await chooseCameraData('Export')
  await expect.poll(() => existsSync(written)).toBe(true)
  const { camera } = JSON.parse(readFileSync(written, 'utf8')) as typeof data
  // The x position, at index 12, goes from 0 at frame 0 to 30 at frame 30, so the exported frame
  // 15 must hold 15. `with` copies the first matrix and changes that one number.
  expect(camera.frames[15]).toMatchObject({ zoom: 800, matrix: frames[0]!.matrix.with(12, 15) })
})
