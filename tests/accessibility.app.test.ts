/*
 * Runs the axe accessibility checks on the real application, one panel or window after another.
 * The application starts once, with a film imported and placed in a composition, and the tests
 * share that page. A test that opens a window therefore has to close it again, or the next one
 * would examine the wrong thing.
 */
import path from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const RULES: axe.RuleObject = {
  // The colours are the theme's, which the user sets.
  'color-contrast': { enabled: false },
  // Menus and tooltips lie above the page, outside its landmarks.
  region: { enabled: false },
  // Names say more than the short text that is shown: "1 formula issue" for "Issues".
  'label-content-name-mismatch': { enabled: false },
}

const bench = new ApplicationBench()
let page: Page
afterAll(() => bench.close())

/**
 * Matches the start of the label and takes the first hit, so a label may go on after the given
 * words.
 */
const named = (label: string) => page.locator(`[aria-label^="${label}"]`).first()
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click()

async function faults(): Promise<string[]> {
  // The function runs inside the page and can't see this module, so the rules are passed along. It
  // needs the axe script that the setup puts into the page; a reload would lose it.
  const { violations } = await page.evaluate(
    (rules) => (window as unknown as { axe: typeof axe }).axe.run({ rules, resultTypes: ['violations'] }),
    RULES,
  )
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
}

beforeAll(async () => {
  page = await bench.start()
  await page.setViewportSize({ width: 800, height: 600 })
  await page.evaluate(axe.source)
  // The answer has to be written before the click that asks for the file.
  bench.answerDialog(path.join(import.meta.dirname, 'footage/orbit.mp4'))
  await named('Import media files or projects').click()
  await named('Asset orbit').waitFor()
  await page.locator('[aria-label^="Import media files or projects"]:enabled').waitFor()
  await named('Asset orbit').click({ button: 'right' })
  await page.getByText('Add to Current Comp').click()
  await named('Parent layer for orbit').waitFor()
  // Sets the marker that a later test opens with a double click.
  await page.keyboard.press('Alt+Shift+8')
  await named('Composition marker').waitFor()
})

it('has sound roles and names in the panels', async () => {
  await press('Audio')
  await named('Master output level meter').waitFor()
  expect(await faults()).toEqual([])
})

/**
 * Sends the page an event by name, for windows that are opened here without a click or a key.
 */
const open = (event: string) => page.evaluate((type) => window.dispatchEvent(new Event(type)), event)

/**
 * The keys become the names of the tests. An entry has to open a dialog, menu or list box, or the
 * test waits for one in vain.
 */
const WINDOWS: Record<string, () => Promise<unknown>> = {
  'the file menu': () => named('File menu').click(),
  'the list of parents': () => named('Parent layer for orbit').click(),
  'a new composition': () => named('Create new composition').click(),
  async 'point tracking'() {
    await press('Tracking')
    await press('Track Motion…')
    await page.getByText('2D Tracking').click()
    await named('Add tracker').click()
  },
  'a marker': () => named('Composition marker').dblclick(),
  'pre-composing': () => page.keyboard.press('Control+Shift+c'),
  'the console': () => page.keyboard.press('Control+Space'),
  'color management': () => open('quorvel:open-color-management'),
  'the facts about the program': () => open('quorvel:open-about'),
  async 'rigid bodies'() {
    await press('Rigid Body')
    await press(/^Simulate Rigid Bodies/)
  },
}

it.each(Object.keys(WINDOWS))('has sound roles and names in %s', async (name) => {
  // A locator searches anew at each use, so it can be made before the window exists.
  const opened = page.locator('[role="dialog"], [role="menu"], [role="listbox"]').first()
  await WINDOWS[name]!()
  await opened.waitFor()
  expect(await faults()).toEqual([])
  const close = opened.getByRole('button', { name: /^Close/ })
  // Counting doesn't wait, but the window is open by now; without a close button, Escape has to
  // do.
  await ((await close.count()) > 0 ? close.click() : page.keyboard.press('Escape'))
  await opened.waitFor({ state: 'detached' })
})

it('has sound roles and names on each page of the preferences', async () => {
  await open('quorvel:open-preferences')
  const window = page.getByRole('dialog', { name: 'Preferences' })
  const pages = window.getByRole('navigation').getByRole('button')
  // Listing the buttons doesn't wait either: without this, an empty list would pass with no page
  // checked.
  await pages.first().waitFor()
  for (const button of await pages.all()) {
    await button.click()
    expect(await faults()).toEqual([])
  }
  await page.keyboard.press('Escape')
  await window.waitFor({ state: 'detached' })
})

it('keeps the render settings within a small window', async () => {
  await page.keyboard.press('Control+m')
  const overflow = await named('Browse output location').evaluate((button) => {
    const controls = button.parentElement!
    // What sticks out sideways, in pixels: contents 420 wide in a box of 400 give 20, and 0 means
    // that all fits. The width of the window comes from the setup.
    return controls.scrollWidth - controls.clientWidth
  })
  expect(overflow).toBe(0)
  expect(await faults()).toEqual([])
})
