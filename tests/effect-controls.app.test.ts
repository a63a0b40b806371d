/*
 * Works the controls of effects with a real pointer and compares what they show before and after.
 * A table names for each control how to reach it, what to do with it and how to read it, and one
 * parametrised test runs the rows of each effect in turn. A last test builds an effect of its own
 * and takes it through saving, removal and finding it again as a preset. All tests share one
 * application and one composition, so each leaves the panel free of its effect or expects what it
 * added.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
let page: Page

type Pair = [number, number]

/**
 * Matches the beginning of a label, for labels that go on with a value or a shortcut; the next
 * helper wants the whole label.
 */
const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()
const exactly = (label: string): Locator => page.locator(`[aria-label="${label}"]`).first()
const panel = () => page.locator('[data-props-panel]')

/** From a place in the element, as fractions of it, by so many pixels. */
async function drag(element: Locator, [x, y]: Pair, [right, down]: Pair, key?: string) {
  // The mouse works in coordinates of the viewport, so the element must be in view before its box
  // is measured.
  await element.scrollIntoViewIfNeeded()
  const box = (await element.boundingBox())!
  const from = { x: box.x + box.width * x, y: box.y + box.height * y }
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(from.x + right, from.y + down, { steps: 3 })
  // Pressed while the button is still down, so that Escape meets a drag in progress.
  if (key) await page.keyboard.press(key)
  await page.mouse.up()
}

/** At its middle, whatever lies on top there. */
const press = (element: Locator) => drag(element, [0.5, 0.5], [0, 0])

async function choose(menu: Locator, option: string | RegExp) {
  await menu.click()
  // Looked up in the whole page, because a list of options need not lie inside its menu.
  await page.getByRole('option', { name: option, exact: true }).click()
}

async function applyFromBrowser(search: string, row: string) {
  await exactly('Search effects').fill(search)
  await exactly(row).dblclick()
}

const addEffect = (name: string) => applyFromBrowser(name, `Apply ${name} effect`)

async function undo() {
  // A focused field could take the shortcut for its own text, and the document would not be
  // undone.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await page.keyboard.press('Control+z')
}

async function removeEffect(name: string) {
  await panel().getByText(name, { exact: true }).first().click()
  await page.keyboard.press('Delete')
  // Waits until the effect has left the panel, so that later lookups by label cannot find its
  // controls.
  await exactly(`Lock ${name}`).waitFor({ state: 'detached' })
}

beforeAll(async () => {
  page = await bench.start()
  await page.setViewportSize({ width: 1500, height: 1300 })
  // A driven mouse reports wrong movements while the pointer is locked.
  await page.evaluate(() => void (Element.prototype.requestPointerLock = () => Promise.reject(new Error('refused'))))
  for (const left of [0.1, 0.4]) {
    // Drawn on a selected layer, a shape would be a mask.
    await page.keyboard.press('v')
    // A drag by nothing is a click; near the lower right corner, away from both shapes, it clears
    // the selection.
    await drag(page.locator('.checkerboard').first(), [0.9, 0.9], [0, 0])
    await named('Shape tool').click()
    await drag(page.locator('.checkerboard').first(), [left, 0.3], [150, 150])
  }
  await page.keyboard.press('v')
  await page.getByRole('tab', { name: 'Rectangle' }).click()
  await named('Collapse Transform').click()
  await named('Collapse Rectangle').click()
})
afterAll(() => bench.close())

/**
 * One row of the table. The label need only begin the aria-label, which lets a control be found
 * again after its value, as part of the label, has changed.
 */
interface Control {
  effect: string
  /** Brings it into view. */
  reveal?: () => Promise<unknown>
  label: string
  /** What the pointer does with it; by so many pixels, it drags it. */
  work: Pair | ((control: Locator) => Promise<unknown>)
  /** What it shows of the document. */
  read: (control: Locator) => Promise<unknown>
}

const attribute = (name: string) => (control: Locator) => control.getAttribute(name)
const text = (control: Locator) => control.textContent()
const count = (selector: string) => (control: Locator) => control.locator(selector).count()
const valueNow = attribute('aria-valuenow')

async function open(group: string) {
  const heading = panel().locator(`[aria-label$=" ${group}"][aria-expanded]`).first()
  // Clicks only a closed group, since a click on an open one would hide the control.
  if ((await heading.getAttribute('aria-expanded')) === 'false') await heading.click()
}

const CONTROLS: readonly Control[] = [
  { effect: 'Gaussian Blur', label: 'Repeat Edge Pixels', work: press, read: (box) => box.isChecked() },
  {
    effect: 'Fill',
    reveal: () => exactly('Edit fill color').click(),
    label: 'Saturation and brightness',
    work: [20, 20],
    // Reads the swatch on the button instead of the dragged field, as the colour shows there.
    read: () => exactly('Edit fill color').locator('span').getAttribute('style'),
  },
  { effect: 'Curves', label: 'Channel', work: (menu) => choose(menu, 'Red'), read: text },
  {
    effect: 'Curves',
    label: 'RGB Curve editor',
    work: [-30, -40],
    read: (plot) => plot.locator('polyline').getAttribute('points'),
  },
  { effect: 'Color Correction', label: 'Contrast:', work: [40, 0], read: text },
  { effect: 'Levels', label: 'Input Black slider', work: [20, 0], read: valueNow },
  {
    effect: 'Color Correction',
    reveal: () => open('Color Wheels'),
    label: 'Midtones color wheel',
    work: [90, -60],
    read: valueNow,
  },
  { effect: 'Color Correction', label: 'Shadows luminance', work: [0, -30], read: valueNow },
  {
    effect: 'Color Ramp',
    label: 'Gradient ramp',
    work: press,
    // The press adds a stop to the ramp, so the number of stops tells whether it worked.
    read: () => page.locator('[aria-label^="Gradient stop"]').count(),
  },
  { effect: 'Color Ramp', label: 'Gradient stop 1', work: [40, 0], read: attribute('aria-label') },
  { effect: 'Audio Spectrum', label: 'Sampled frequency range', work: [40, 0], read: attribute('aria-valuetext') },
  {
    effect: 'Particle Emitter',
    reveal: () => open('Collision'),
    label: 'Collide with bottom edge',
    work: press,
    read: attribute('aria-pressed'),
  },
  {
    effect: 'Particle Emitter',
    label: 'Collision Layers',
    // The list is a container; its combobox takes the choice, and the reading counts comboboxes
    // that show the chosen layer.
    work: (list) => choose(list.getByRole('combobox'), /Rectangle/),
    read: count('[role="combobox"]:has-text("Rectangle")'),
  },
  { effect: 'OCIO Color Space Transform', label: 'Input Space', work: (menu) => choose(menu, 'ACEScg'), read: text },
]

// The set keeps one entry per effect in table order: the three rows of Color Correction, for
// example, run in one test on one added effect.
it.each([...new Set(CONTROLS.map(({ effect }) => effect))])(
  'the pointer works the controls of %s, each in one undo step; Escape takes a drag back',
  async (effect) => {
    await addEffect(effect)
    for (const { reveal, label, work, read } of CONTROLS.filter((control) => control.effect === effect)) {
      await reveal?.()
      const control = page
        .locator('[data-props-panel], [data-floating-window]')
        .locator(`[aria-label^="${label}"]:not(:disabled)`)
        .first()
      // Every row goes through the same order: change, cancelled drag, undo. A single undo must
      // lead from the changed value back to this one, which fails if the drag left several steps
      // or the cancelled drag left one of its own.
      const before = await read(control)
      if (typeof work === 'function') await work(control)
      else await drag(control, [0.5, 0.5], work)
      await expect.poll(() => read(control), { message: label }).not.toEqual(before)
      const after = await read(control)
      // Repeats the drag from the new value; presses and menu choices have nothing for Escape to
      // take back.
      if (typeof work !== 'function') await drag(control, [0.5, 0.5], work, 'Escape')
      await expect.poll(() => read(control), { message: `${label}, taken back` }).toEqual(after)
      await undo()
      await expect.poll(() => read(control), { message: `${label}, undone` }).toEqual(before)
    }
    await removeEffect(effect)
  },
)

it('builds a pseudo effect, saves it as a preset, and finds it beside a damaged one', async () => {
  await addEffect('Pseudo Effect')
  await exactly('Edit Pseudo Effect').click()
  await exactly('Effect Name').fill('Rig')
  for (const type of ['Number', 'Color', 'Subpanel', 'Popup']) await exactly(`Add ${type}`).click()
  const row = exactly('Property list').getByRole('button', { name: 'Number' })
  // Moves Number 92 pixels down, past Color and into the subpanel, behind Popup, which went there
  // because it was added after it.
  await drag(row, [0.5, 0.5], [0, 3 * 28 + 8])
  await expect
    .poll(() => exactly('SUBPANEL properties').getByRole('button').allTextContents())
    .toEqual(['Popup', 'Number'])
  await exactly('Name').fill('Speed')
  await page.keyboard.press('Control+Enter')
  // The animation is part of what the preset must bring back; the button to disable it shows that
  // later.
  await named('Enable animation for Speed').click()

  await exactly('Save effects as preset').click()
  // The answer must lie ready before Enter opens the dialog. This folder is not the presets
  // folder, hence the hint awaited below.
  bench.answerDialog(bench.folder)
  await page.keyboard.press('Enter')
  await page.getByText('Set its folder in Preferences').waitFor()

  const folder = path.join(bench.folder, 'presets')
  mkdirSync(folder)
  // Valid JSON with a null in place of an effect. Its name contains “rig”, so the search below
  // would find it if it were listed.
  writeFileSync(path.join(folder, 'Damaged rig.qvelfx'), '{"format":"quorvel-preset","name":"rig","effects":[null]}')
  await page.evaluate((chosen) => {
    localStorage.setItem('quorvel-presets-dir', chosen)
    // Writing to local storage raises no event in the same window, so the change is announced by
    // hand.
    dispatchEvent(new Event('quorvel:presets-dir-changed'))
  }, folder)
  await exactly('Save effects as preset').click()
  // The part before the slash does not enter the file name: the message speaks of Mine.qvelfx.
  await page.getByLabel('Preset name').fill('Rigs / Mine')
  await page.keyboard.press('Enter')
  await page.getByText('Saved preset Mine.qvelfx').waitFor()
  // With the built effect gone, the one counted at the end can only come from the preset.
  await removeEffect('Rig')

  await applyFromBrowser('rig', 'Apply preset Mine')
  await named('Disable animation for Speed').waitFor()
  expect(await exactly('Lock Rig').count()).toBe(1)
  // Counts one row, so the damaged preset is neither offered nor keeps the good one from being
  // found.
  expect(await page.locator('[aria-label^="Apply preset"]').count()).toBe(1)
})
