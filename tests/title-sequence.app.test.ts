/*
 * Makes a short title sequence through the interface, saves it, starts the application again with
 * the saved file, renders it and checks pixels of the film. `drag` takes fractions of the
 * composition and lets `placeOf` turn them into screen positions, so the drawing does not depend
 * on the window's size. `readFilm` decodes the result in the page itself and returns three pixels
 * from the start and three from the end. The project and the renders are kept in the bench's
 * folder, which both runs use.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

/**
 * No step enters this length: the new composition is expected to come with it, and the finished
 * film is measured against it.
 */
const SECONDS = 10
const FPS = 12
let page: Page

const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()

async function type(field: string, text: string) {
  await named(field).click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** A place in the picture, as fractions of the composition. */
async function placeOf(x: number, y: number) {
  // Measured again for each point, so a changed layout does no harm. With a box of 640 by 360 at
  // 100, 50, the fractions 0.5, 0.2 give 420, 122.
  const frame = (await page.locator('.checkerboard').first().boundingBox())!
  return [frame.x + frame.width * x, frame.y + frame.height * y] as const
}

async function drag(from: readonly [number, number], to: readonly [number, number]) {
  await page.mouse.move(...(await placeOf(...from)))
  await page.mouse.down()
  // Goes by way of the midpoint in small moves, so that the page sees a drag and not one jump.
  await page.mouse.move(...(await placeOf((from[0] + to[0]) / 2, (from[1] + to[1]) / 2)), { steps: 4 })
  await page.mouse.move(...(await placeOf(...to)), { steps: 4 })
  await page.mouse.up()
}

/** Plays the film in the browser and reads some of its pixels at the start and at the end. */
async function readFilm(bytes: Buffer) {
  return page.evaluate(async (base64) => {
    const film = document.createElement('video')
    const contents = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
    film.src = URL.createObjectURL(new Blob([contents], { type: 'video/mp4' }))
    film.muted = true
    // Size and duration of a video are known only after it has loaded; read earlier they would be
    // 0 and NaN.
    await new Promise((resolve, reject) => {
      film.onloadeddata = resolve
      film.onerror = () => reject(new Error(film.error?.message))
    })
    const { videoWidth: width, videoHeight: height, duration } = film
    const context = new OffscreenCanvas(width, height).getContext('2d')!
    async function read(time: number) {
      // When the player has found its place it may still show the frame before.
      const shown = new Promise((resolve) => film.requestVideoFrameCallback(resolve))
      // Set after the callback has been requested, since a frame shown in between would be missed.
      film.currentTime = time
      await shown
      context.drawImage(film, 0, 0)
      const pixel = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)]
      // In the film of 320 by 180 these are the heights 0.5, 0.2 and 0.7: where the bar starts,
      // where it ends, and the middle of the title's box.
      return { middle: pixel(160, 90), above: pixel(160, 36), title: pixel(160, 126) }
    }
    // The two reads seek in the same video and so must follow one another. A frame lasts about
    // 0.083 s at 12 frames per second, so 0.05 s before the end falls within the last one.
    return { width, height, duration, first: await read(0.01), last: await read(duration - 0.05) }
  }, bytes.toString('base64'))
}

it('makes a title sequence by hand, saves it, opens it again and renders it', async () => {
  page = await bench.start()
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))

  await named('Create new composition').click()
  await named('Composition name').fill('Titles')
  await type('Composition width', '320')
  await type('Composition height', '180')
  await type('Frame rate', String(FPS))
  await page.getByRole('button', { name: 'Create', exact: true }).click()

  // A bar that moves into place within the first second.
  await named('Shape tool').click()
  await drag([0.2, 0.4], [0.8, 0.6])
  await page.keyboard.press('v')
  await page.getByRole('tab', { name: 'Rectangle' }).click()
  // Has to come before the second drag, which would otherwise move the bar for the whole film and
  // not from one frame to another.
  await named('Enable animation for Position').click()
  // Twelve frames on is one second, where the drag below sets the second position: the bar's
  // middle goes from height 0.5 to 0.2.
  for (let step = 0; step < FPS; step++) await page.keyboard.press('PageDown')
  await drag([0.5, 0.5], [0.5, 0.2])
  await page.keyboard.press('p')

  // The title, with an effect.
  await named('Type tool').click()
  await drag([0.1, 0.5], [0.9, 0.9])
  await page.keyboard.type('Quorvel')
  await page.keyboard.press('Escape')
  await named('Search effects').fill('gaussian')
  await named('Apply Gaussian Blur effect').dblclick()

  await page.keyboard.press('Home')
  await page.keyboard.press('Space')
  const timecode = named('Current time')
  await expect.poll(() => timecode.textContent()).toMatch(/0:00:0[1-9]/)
  await page.keyboard.press('Space')

  const file = path.join(bench.folder, 'titles.qvel')
  bench.answerDialog(file)
  await page.keyboard.press('Control+s')
  await expect.poll(() => existsSync(file)).toBe(true)
  // The saved file exists by now, and what follows the restart is built from it alone.
  await bench.stop()

  page = await bench.start(file)
  await page.getByRole('tab', { name: 'Titles' }).waitFor()
  await page.getByText('Rectangle').first().waitFor()
  const renders = path.join(bench.folder, 'renders')
  mkdirSync(renders)
  await page.keyboard.press('Control+m')
  bench.answerDialog(renders)
  await named('Browse output location').click()
  await expect.poll(() => named('Output location').inputValue()).toMatch(/renders$/)
  await page.getByRole('button', { name: 'Render', exact: true }).click()
  // The film has 10 × 12 = 120 frames, hence the generous limit.
  await page.getByText(/^Saved to /).waitFor({ timeout: 120_000 })

  const film = await readFilm(readFileSync(path.join(renders, 'Titles.mp4')))
  // A precision of 1 allows the duration to be less than 0.05 s off.
  expect(film).toMatchObject({ width: 320, height: 180, duration: expect.closeTo(SECONDS, 1) })
  // What is left of the bar's colour in a compressed film.
  const isPurple = ([r, g, b]: number[]) => Math.hypot(r! - 139, g! - 92, b! - 255) < 16
  // The bar has left the middle for its place above the title.
  expect(film.first.middle).toSatisfy(isPurple)
  expect(film.last.above).toSatisfy(isPurple)
  // The brightest channel is below 60, so the bar is gone from here and the dark background shows.
  expect(Math.max(...film.last.middle)).toBeLessThan(60)
  // Here the darkest channel has to be above 60, as in light lettering, even when blurred.
  expect(Math.min(...film.last.title)).toBeGreaterThan(60)
  expect(errors).toEqual([])
})
