/*
 * Follows points and then the camera in a short clip, through the tracking window. `beforeAll`
 * makes a composition of the footage's size, imports the clip, adds it as a layer and opens the
 * tracking options. Both tests go on from there on one page and share the list of errors, so the
 * first clears its trackers and closes the window before the second begins. Positions are given in
 * pixels of the footage, which `inViewer` turns into screen positions.
 */
import path from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

/** 40 frames of 640 × 360 from the editor's own renderer: a camera goes round in a mottled room. */
const FOOTAGE = path.join(import.meta.dirname, 'footage/orbit.mp4')

const bench = new ApplicationBench()
const errors: string[] = []
let page: Page
afterAll(() => bench.close())

const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()
const button = (name: string): Locator => page.getByRole('button', { name, exact: true }).last()
/**
 * The labels hold both name and number of frames, such as "Tracker Wall, 40 frames tracked", so
 * one comparison covers both.
 */
const rows = () =>
  named('Track Motion: ')
    .getByRole('treeitem')
    .evaluateAll((all) => all.map((row) => row.ariaLabel))
const frame = () => named('Frame scrubber').getAttribute('aria-valuenow')
/**
 * Also fulfilled while no progress is shown yet. It is therefore awaited only after the rows or
 * the scrubber have shown that the pass got to its last frame.
 */
const passEnded = () => named('Tracking progress').waitFor({ state: 'detached' })

/** Where a pixel of the footage is on the screen. */
async function inViewer(x: number, y: number): Promise<[number, number]> {
  const box = (await named('Video frame with tracker controls').boundingBox())!
  // The footage is fitted into the box and centred. In a box of 1000 by 500 the scale is 1.39, so
  // the pixel 320, 180 lands at 500, 250 and 245, 120 at about 396, 167 from the box's corner.
  const scale = Math.min(box.width / 640, box.height / 360)
  return [box.x + box.width / 2 + (x - 320) * scale, box.y + box.height / 2 + (y - 180) * scale]
}

async function drag(first: [number, number], ...others: [number, number][]) {
  await page.mouse.move(...(await inViewer(...first)))
  await page.mouse.down()
  // The button stays down through all the points, so the same helper moves a tracker and goes
  // round an area.
  for (const point of others) await page.mouse.move(...(await inViewer(...point)), { steps: 2 })
  await page.mouse.up()
}

beforeAll(async () => {
  page = await bench.start()
  await page.setViewportSize({ width: 1400, height: 860 })
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))
  await named('Create new composition').click()
  for (const [side, pixels] of Object.entries({ width: '640', height: '360' })) {
    await named(`Composition ${side}`).click()
    await page.keyboard.type(`${pixels}\n`)
  }
  await button('Create').click()
  bench.answerDialog(FOOTAGE)
  await named('Import media files or projects').click()
  await named('Asset orbit').waitFor()
  // The asset may be listed before the import is over; the button being enabled again is the sign
  // to go on.
  await page.locator('[aria-label^="Import media files or projects"]:enabled').waitFor()
  await named('Asset orbit').click({ button: 'right' })
  await page.getByText('Add to Current Comp').click()
  await button('Tracking').click()
})

it('points are placed, tracked, undone in one step, cleaned up, and steady the layer', async () => {
  await button('Track Motion…').click()
  await page.getByText('2D Tracking').click()
  await named('Add tracker').click()
  // Takes hold of the new tracker in the middle of the picture and puts it on a spot of its own.
  await drag([320, 180], [245, 120])
  await expect.poll(rows).toEqual(['Tracker Tracker 1, 1 frames tracked'])
  await page.keyboard.press('F2')
  await page.keyboard.type('Wall\n')
  await named('Tracking quality').click()
  await page.getByText('High (adaptive)').click()
  await named('Track forward from the current frame').click()
  await expect.poll(rows).toEqual(['Tracker Wall, 40 frames tracked'])
  await passEnded()
  // A single undo has to take back the 39 frames that the pass added, leaving the one placed by
  // hand. The redo after it brings them back for the steps below.
  await page.keyboard.press('Control+z')
  await expect.poll(rows).toEqual(['Tracker Wall, 1 frames tracked'])
  await page.keyboard.press('Control+Shift+z')
  await page.keyboard.press('Home')
  await expect.poll(frame).toBe('0')

  await named('Detect features').click()
  // Sixteen detected features join the tracker Wall.
  await expect.poll(async () => (await rows()).length).toBe(17)
  await named('Track forward from the current frame').click()
  await expect.poll(frame).toBe('39')
  await passEnded()
  await named('Show motion path of').click()
  await page.keyboard.press('Shift+PageUp')
  await expect.poll(frame).toBe('29')
  await page.getByRole('tab', { name: 'Clean' }).click()
  await named('Remove all faulty trackers').click()
  const kept = await rows()
  expect(kept.length).toBeLessThan(17)
  // Lists the survivors that were not followed through all 40 frames; there must be none.
  expect(kept.filter((row) => !row!.endsWith(' 40 frames tracked'))).toEqual([])

  await named('Tracker Wall').click()
  await page.keyboard.press('Control+d')
  await named('Close tracking window').click()
  // The copy of Wall adds one to both numbers, as it brings its 40 tracked frames along.
  await page.getByText(`${kept.length + 1}/${kept.length + 1} tracked`).waitFor()
  await named('Enable stabilization').click()
  await page.getByRole('radio', { name: 'Position & Rotation' }).click()
  // Rotation needs a second point. Which tracker is proposed for it is left open, as long as it is
  // one of those that exist.
  await expect.poll(() => named('Tracker 2').textContent()).toMatch(/^(Tracker \d+|Wall copy)$/)
  await named('Enable stabilization').click()
  await button('Track Motion…').click()
  await named('Back to tracking options').click()
  // Leaves no point trackers behind for the test of the camera.
  await button('Clear all point trackers').click()
  await named('Close tracking window').click()
  expect(errors).toEqual([])
})

it('the camera is solved, and a scene is built on the floor', async () => {
  await button('Track Motion…').click()
  await page.getByText('3D Tracking').click()
  await button('Analyze').click()
  const summary = page.getByText(/ points · .* px error$/)
  await summary.waitFor({ timeout: 90_000 })
  // Takes the number between the dot and "px": "120 points · 0.31 px error" gives 0.31. Text that
  // is no number becomes NaN and fails.
  expect(Number(/· (.*) px/.exec((await summary.textContent())!)![1])).toBeLessThan(0.5)
  // The corners below lie on the floor as the first frame shows it, so the playhead has to be
  // there.
  await page.keyboard.press('Home')
  await drag([240, 280], [400, 280], [400, 340], [240, 340])
  await button('Set origin').click()
  await button('Origin set').waitFor()
  await named('Close tracking window').click()
  await page.getByText('solved · origin set').waitFor()
  await button('Track Motion…').click()
  await button('Build 3D Scene').click()
  await named('Track Motion: ').getByText('Added a 3D camera and a square on the origin surface.').waitFor()
  await named('Close tracking window').click()
  await page.getByText('Track Square').first().waitFor()
  expect(errors).toEqual([])
})
