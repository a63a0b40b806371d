/*
 * Drives the running application through its preferences with Playwright, checking that changes
 * act at once and are still there after a restart. One bench and one `page` serve the three tests,
 * which depend on their order: the first stops the application and starts it again, and the later
 * two work on the page it leaves behind. The helpers look controls up by accessible name through
 * the shared `page`, so they follow the restart once that variable has been assigned anew.
 */
import os from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
let page: Page
beforeAll(async () => (page = await bench.start()))
afterAll(() => bench.close())

/**
 * `exact` keeps a label from matching longer ones that contain it, and `first()` settles on one
 * element where several bear the same label.
 */
const named = (label: string) => page.getByLabel(label, { exact: true }).first()
const button = (name: string) => page.getByRole('button', { name, exact: true })
const entry = (name: string) => page.getByRole('menuitem', { name, exact: true })
const showPage = (name: string) => named('Preference sections').getByRole('button', { name }).click()
/**
 * Reads the inline style of the root element, not the computed one, so an accent that came from a
 * stylesheet would not show up here.
 */
const accent = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--primary'))

async function openPreferences(name: string) {
  await named('File menu').click()
  await entry('Settings').hover()
  await entry('Preferences').click()
  await showPage(name)
}

async function choose(label: string, option: string) {
  await named(label).click()
  await page.getByRole('option', { name: option }).click()
}

/** The playhead only follows frames that were shown. */
async function play(key: string) {
  // Going back to zero first gives the second poll its meaning: a playhead already further on
  // would satisfy it without any playback.
  await page.keyboard.press('Home')
  const timecode = page.locator('[aria-label^="Current time"]').first()
  await expect.poll(() => timecode.textContent()).toContain('0:00:00:00')
  await page.keyboard.press(key)
  // The last digit is left out on purpose of the comparison: 0:00:00:07 still contains this text,
  // and 0:00:00:10 is the first timecode of that second that passes.
  await expect.poll(() => timecode.textContent()).not.toContain('0:00:00:0')
  await page.getByRole('button', { name: 'Pause' }).click()
}

it('has each change of the preferences take effect at once, and again after a restart', async () => {
  const errors: string[] = []
  // Both listeners belong to the first page, so the list has to be compared before the restart
  // replaces that page.
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))
  await named('File menu').click()
  expect(await entry('Restore Last Session').isDisabled()).toBe(true)
  await page.keyboard.press('Escape')

  await openPreferences('General')
  const builtInAccent = await accent()
  await named('Ember').click()
  const ownAccent = await accent()
  expect(ownAccent).not.toBe(builtInAccent)
  for (const label of ['Multiple inspector panels', 'Smooth zoom']) await named(label).click()
  // Escape belongs to the picker first.
  await named('Edit modified property value color').click()
  await named('Modified Color').waitFor()
  await page.keyboard.press('Escape')
  await named('Modified Color').waitFor({ state: 'detached' })

  // The section list is used without opening the preferences again, so this would time out if
  // Escape had closed them together with the picker.
  await showPage('Project Defaults')
  await named('Default audio tag color: Pink').click()
  await named('Label color Red').click()
  await button('Use current project').click()
  // The button takes this name once a project has been stored, and goes back to the old one when
  // it is cleared after the restart.
  await button('Replace with current').waitFor()

  await showPage('Shortcuts')
  await named('Search shortcuts').fill('playback')
  await named('Play / pause: Space, click to change').click()
  // A modifier alone must not end the recording: the conflict message below answers to the P that
  // follows it.
  await page.keyboard.press('Shift')
  await page.keyboard.press('p')
  await page.getByText('is already assigned to Reveal position in Layers.').waitFor()
  // Accepts the conflict, which gives P to playback; `play('p')` relies on that further down.
  await page.keyboard.press('Enter')
  await named('Add another shortcut for Play / pause').click()
  // Escape has to end the recording only, since the next step needs the same button in the open
  // preferences.
  await page.keyboard.press('Escape')
  await named('Add another shortcut for Play / pause').click()
  await page.keyboard.press('q')
  await named('Play / pause: Q, click to change').waitFor()

  await showPage('File Paths')
  // The answer is laid down before the click that asks for it.
  bench.answerDialog(bench.folder)
  await button('Browse…').first().click()
  await expect.poll(() => named('Default folder for renders').inputValue()).toBe(bench.folder)
  const presets = named('Folder for effect presets')
  // Adds one dot for each event, so a single dot at the end means that the refused relative path
  // raised none, nor did its separate keystrokes. The value starts as text because `+=` on a
  // missing entry would give "undefined.".
  await page.evaluate(() => {
    document.body.dataset['changes'] = ''
    addEventListener('quorvel:presets-dir-changed', () => (document.body.dataset['changes'] += '.'))
  })
  await presets.pressSequentially('looks')
  await page.keyboard.press('Enter')
  await page.getByText('Type the whole path of a folder').waitFor()
  await presets.fill('~/looks')
  await page.keyboard.press('Enter')
  await openPreferences('File Paths')
  expect(await presets.inputValue()).toBe(path.join(os.homedir(), 'looks'))
  // The host reads the folder each time.
  expect(await page.evaluate(() => document.body.dataset['changes'])).toBe('.')

  await showPage('Performance')
  await choose('Preview renderer', 'Legacy')
  await choose('Frame pacing while editing', 'Every frame')
  await named('Set GPU memory manually').click()
  await page.getByLabel('GPU memory (gigabytes)').click()
  // More than the field accepts: after the restart it shows 128.
  await page.keyboard.type('300')
  await page.keyboard.press('Enter')
  // Leaves the preferences, so that the keys sent by `play` reach the editor.
  await page.keyboard.press('Escape')
  await play('p')
  expect(errors).toEqual([])
  await bench.stop()

  page = await bench.start()
  expect(await accent()).toBe(ownAccent)
  await play('q')
  await openPreferences('General')
  for (const label of ['Multiple inspector panels', 'Smooth zoom']) expect(await named(label).isChecked()).toBe(true)
  await showPage('Project Defaults')
  await named('Default audio tag color: Red').waitFor()
  await button('Clear').click()
  // The confirmation has a button of the same name as the one that opened it, hence the search
  // within the alert dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Clear' }).click()
  await button('Use current project').waitFor()
  await showPage('Performance')
  expect(await page.getByLabel('GPU memory (gigabytes)').textContent()).toContain('128')
  expect(await named('Frame pacing while editing').textContent()).toBe('Every frame')
  // Playback has been tried with the other renderer before and after the restart; this switches in
  // the running application and plays once more.
  await choose('Preview renderer', 'Multithreaded')
  await named('Close preferences').click()
  await play('q')
})

it('offers the move handle of the composition above what the panel shows', async () => {
  const panel = (await page.locator('[data-dock-panel="viewport"]').boundingBox())!
  await page.keyboard.press('Control+r')
  await page.mouse.move(panel.x + panel.width / 2, panel.y + 3)
  const isOnTop = () =>
    page
      .locator('[data-dock-handle][data-shown="true"] button')
      .first()
      .evaluate((grip) => {
        const { x, y, width, height } = grip.getBoundingClientRect()
        // `elementFromPoint` gives the topmost element at the middle of the button. `contains`
        // accepts the button itself or an icon inside it, while anything lying over the handle
        // makes this false.
        return grip.contains(document.elementFromPoint(x + width / 2, y + height / 2))
      })
  await expect.poll(isOnTop).toBe(true)
})

it('frees a page that takes no pointer, and writes down why', async () => {
  await page.locator('header').click()
  // From here on clicks on the page reach nothing, so the way out has to be a key. Playwright's
  // next click waits until its target receives the pointer, and so proves that the page is free
  // again.
  await page.evaluate(() => (document.body.style.pointerEvents = 'none'))
  await page.keyboard.press('Control+Alt+Shift+U')
  await expect.poll(() => bench.log).toContain('LIKELY CAUSE: DOM level — pointer-events disabled on body.')
  await named('File menu').click()
  await entry('About Quorvel').click()
  await page.getByText('OpenColorIO: BSD 3-Clause License').waitFor()
  await button('Copy text').click()
  await button('Copied').waitFor()
})
