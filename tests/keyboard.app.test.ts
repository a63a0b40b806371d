/*
 * Drives the application from a new composition to a finished render with key presses alone, so
 * the test fails when a control on that path can't be reached or worked by keys. The steps depend
 * on each other: each walk with Tab starts from wherever the step before left the focus.
 */
import type { Page } from 'playwright'
import { afterAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
let page: Page
afterAll(() => bench.close())

/**
 * A control is named by its aria-label, or by its text if it has none. Tabs get " tab" added, so
 * "Text tab" can't be mistaken for another control that begins with "Text".
 */
const focused = () =>
  page.evaluate(() => {
    const element = document.activeElement!
    const name = element.ariaLabel ?? element.textContent!
    return element.role === 'tab' ? `${name} tab` : name
  })

const press = (key: string) => page.keyboard.press(key)

/** Presses Tab until the focus is on a control whose name begins so. */
async function tabTo(name: string) {
  const passed: string[] = []
  // The limit turns a control that Tab never reaches into an error that lists what was passed.
  while (passed.length < 150) {
    await press('Tab')
    passed.push(await focused())
    if (passed.at(-1)!.startsWith(name)) return
  }
  throw new Error(`Tab doesn't lead to "${name}", but to ${passed.join(' | ').slice(0, 2000)}`)
}

/**
 * The first Enter begins the editing and the second commits it.
 */
async function type(field: string, text: string) {
  await tabTo(field)
  await press('Enter')
  await page.keyboard.type(text)
  await press('Enter')
  // The field keeps its place in the order of the keys.
  expect(await focused()).toMatch(new RegExp(`^${field}`))
}

it('makes, places, colors, animates and renders a title without a pointer', async () => {
  page = await bench.start()
  await press('Control+n')
  await page.getByRole('dialog').waitFor()
  await type('Composition width', '320')
  await type('Composition height', '180')
  await type('Composition duration', '10')
  await tabTo('Create')
  await press('Enter')

  await tabTo('Type tool')
  await press('Enter')
  await press('Enter')
  await page.keyboard.type('Hello')
  await press('Escape')
  await tabTo('Text tab')
  await press('Enter')
  await type('Position X', '60')
  await tabTo('Enable animation for Opacity')
  await press('Enter')
  await tabTo('Expand Fill')
  await press('Enter')
  await tabTo('Edit Fill')
  await press('Enter')
  await type('Hex color', 'FF8000')
  await press('Escape')
  // Escape has to hand the focus back to the button that opened the color editor.
  expect(await focused()).toMatch(/^Edit Fill/)

  await press('Control+m')
  bench.answerDialog(bench.folder)
  await tabTo('Browse output location')
  await press('Enter')
  await expect.poll(() => page.getByLabel('Output location').first().inputValue()).toBe(bench.folder)
  // Compared as a whole, since `tabTo` would also stop at a longer name that begins with "Render".
  while ((await focused()) !== 'Render') await press('Tab')
  await press('Enter')
  await page.getByText(/^Saved to /).waitFor()
})
