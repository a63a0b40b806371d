/*
 * Draws a block and a plank, simulates them as rigid bodies, bakes the result into a composition
 * and checks that both show the same picture. Pictures are compared as grids of 64 by 36 booleans,
 * which `coloredPlaces` takes from a screenshot and `overlap` scores. `simulatedPlaces` and
 * `renderedPlaces` frame the same 16:9 picture in two different views, so that equal indices mean
 * equal places. The helpers use the shared `page`, which is set when the test begins.
 */
import type { Locator, Page } from 'playwright'
import { afterAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

let page: Page
const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()

async function type(field: string, text: string) {
  await named(field).click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

async function drawRectangle(from: readonly [number, number], to: readonly [number, number]) {
  await named('Shape tool').click()
  const { x, y, width, height } = (await page.locator('.checkerboard').first().boundingBox())!
  // The corners are fractions of the picture: [0.3, 0.75] is the point 192, 270 of a composition
  // of 640 by 360.
  await page.mouse.move(x + width * from[0], y + height * from[1])
  await page.mouse.down()
  await page.mouse.move(x + width * to[0], y + height * to[1], { steps: 4 })
  await page.mouse.up()
  await page.keyboard.press('v')
}

/** Which of 64 by 36 places of a picture of the composition have a strong colour. */
async function coloredPlaces(clip: { x: number; y: number; width: number; height: number }): Promise<boolean[]> {
  const shot = await page.screenshot({ clip })
  return page.evaluate(async (base64) => {
    // Arguments of `evaluate` are serialised on their way to the page, so the screenshot crosses
    // as base64 and is turned back into bytes here.
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
    const context = new OffscreenCanvas(64, 36).getContext('2d')!
    // Without smoothing a place takes the colour of the picture at one spot, not a blend with its
    // neighbours.
    context.imageSmoothingEnabled = false
    context.drawImage(await createImageBitmap(new Blob([bytes], { type: 'image/png' })), 0, 0, 64, 36)
    const { data } = context.getImageData(0, 0, 64, 36)
    return Array.from({ length: 64 * 36 }, (_, i) => {
      const channels = data.subarray(4 * i, 4 * i + 3)
      // The spread of the channels tells colour from grey: (139, 92, 255) gives 163 and counts,
      // (30, 30, 30) gives 0 and does not.
      return Math.max(...channels) - Math.min(...channels) > 40
    })
  }, shot.toString('base64'))
}

async function simulatedPlaces(): Promise<boolean[]> {
  const area = (await named('Collision shape viewport').boundingBox())!
  // The largest 16:9 picture that fits, centred: an area of 800 by 600 gives 800 by 450 with 75
  // left above and below.
  const width = Math.min(area.width, (area.height * 16) / 9)
  const height = (width * 9) / 16
  return coloredPlaces({ x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2, width, height })
}

const renderedPlaces = async () => coloredPlaces((await page.locator('.checkerboard').first().boundingBox())!)
/** The share of the first picture's places that the second has too. */
const overlap = (a: boolean[], b: boolean[]) => a.filter((is, i) => is && b[i]).length / a.filter(Boolean).length

it('lets a plank tip off a block, and renders the baked frame as it was simulated', async () => {
  page = await bench.start()
  await page.setViewportSize({ width: 1280, height: 800 })
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))
  await named('Create new composition').click()
  await named('Composition name').fill('Drop')
  await type('Composition width', '640')
  await type('Composition height', '360')
  await page.getByRole('button', { name: 'Create', exact: true }).click()
  await drawRectangle([0.3, 0.75], [0.45, 0.98])
  await page.keyboard.press('Escape')
  // The plank reaches from 0.35 to 0.7, so its middle at 0.525 lies beyond the block's right edge
  // at 0.45, and it tips.
  await drawRectangle([0.35, 0.08], [0.7, 0.25])

  await page.getByText('Rigid Body', { exact: true }).click()
  await page.getByRole('button', { name: 'Simulate Rigid Bodies' }).click()
  await named('Body type').click()
  await page.getByRole('option', { name: 'Active', exact: true }).click()
  const start = await simulatedPlaces()
  await named('Simulate from the start').click()
  const slider = named('Simulation frame')
  // Lets the simulation run past frame 30, the one that is compared later.
  await expect.poll(async () => Number(await slider.getAttribute('aria-valuenow'))).toBeGreaterThan(30)
  // Stops playback, returns to the start and jumps ten frames three times, which the next line
  // confirms as frame 30.
  for (const key of ['Space', 'Home', 'Shift+PageDown', 'Shift+PageDown', 'Shift+PageDown'])
    await page.keyboard.press(key)
  expect(await slider.getAttribute('aria-valuenow')).toBe('30')
  const simulated = await simulatedPlaces()
  // Nothing the plank covers now was covered at the start. The passive block stands still, so this
  // also needs it to be without strong colour in the simulation's view.
  expect(overlap(simulated, start)).toBe(0)

  await page.getByRole('button', { name: 'Bake Full Range' }).click()
  await page.getByRole('tab', { name: 'Drop (Simulated)' }).first().waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  // Polled because the picture may follow later than the tab. The start comes first in `overlap`,
  // so the block in the rendered picture does no harm.
  await expect.poll(async () => overlap(start, await renderedPlaces())).toBeGreaterThan(0.93)
  // The same three jumps of ten frames as in the simulation.
  for (let step = 0; step < 3; step++) await page.keyboard.press('Shift+PageDown')
  await expect.poll(async () => overlap(simulated, await renderedPlaces())).toBeGreaterThan(0.93)
  expect(overlap(start, await renderedPlaces())).toBe(0)

  // One undo has to take back the whole bake.
  await page.keyboard.press('Control+z')
  await expect.poll(() => page.getByText('Drop (Simulated)').count()).toBe(0)
  await page.getByText('1 active · 1 passive').waitFor()
  expect(errors).toEqual([])
})
