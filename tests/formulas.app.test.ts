import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Locator, Page } from 'playwright'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

let page: Page
const named = (label: string): Locator => page.locator(`[aria-label^="${label}"]`).first()
const editor = () => named('Formula expression')

/** In place of what is there. The caret is at the end then. */
async function writeFormula(text: string) {
  await editor().click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(text)
}

/** Takes the suggestion with the keys. A list that has only just opened ignores them, lest it swallow a line break. */
async function complete(name: string) {
  await page.getByRole('option', { name, selected: true }).waitFor()
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
  await page.keyboard.press('Enter')
}

/** The editor may still be scrolling into view when a menu opens, and a scroll closes menus. */
async function chooseFromMenu(opener: Locator, button: 'left' | 'right', name: string) {
  const entry = page.getByRole('menuitem', { name })
  await vi.waitFor(async () => {
    if (!(await entry.isVisible())) await opener.click({ button })
    await entry.hover({ timeout: 3000 })
  })
  await entry.click()
}

/** A place in the picture, as fractions of the composition. */
async function placeOf(x: number, y: number) {
  const frame = (await page.locator('.checkerboard').first().boundingBox())!
  return { x: frame.x + frame.width * x, y: frame.y + frame.height * y }
}

/** Whether the purple of new shapes is seen there. */
async function isPurpleAt(x: number, y: number): Promise<boolean> {
  const shot = await page.screenshot({ clip: { ...(await placeOf(x, y)), width: 1, height: 1 } })
  const [r = 0, g = 0, b = 0] = await page.evaluate(async (base64) => {
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(await createImageBitmap(new Blob([bytes], { type: 'image/png' })), 0, 0)
    return [...context.getImageData(0, 0, 1, 1).data]
  }, shot.toString('base64'))
  return Math.hypot(r - 139, g - 92, b - 255) < 16
}

/** A rectangle with a formula for its position, which is being written. */
beforeAll(async () => {
  page = await bench.start()
  await named('Shape tool').click()
  const [from, to] = [await placeOf(0.4, 0.4), await placeOf(0.6, 0.6)]
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(to.x, to.y, { steps: 4 })
  await page.mouse.up()
  await page.keyboard.press('v')
  await page.getByRole('tab', { name: 'Rectangle' }).click()

  await named('Enable animation for Position').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Add Modifier' }).click()
  await page.getByRole('menuitem', { name: 'Formula', exact: true }).click()
})

it('moves a layer by a formula that is typed into its modifier', async () => {
  await expect.poll(() => isPurpleAt(0.45, 0.45)).toBe(true)
  // A new formula is written at once, in place of the "value" that it begins with.
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe('value')
  await page.keyboard.type('value + [0, thisC')
  await complete('thisComp')
  await page.keyboard.type('.hei')
  await complete('height')
  await page.keyboard.type(' / 3')
  expect(await editor().textContent()).toBe('value + [0, thisComp.height / 3]')
  await expect.poll(() => isPurpleAt(0.45, 0.783)).toBe(true)
  expect(await isPurpleAt(0.45, 0.45)).toBe(false)
  // The editor's style sheet has passed the content policy.
  expect(await page.locator('.cm-scroller').evaluate((element) => getComputedStyle(element).lineHeight)).toBe('18px')
})

it('inserts a picked property at the caret, and undoes typing in the editor before the document', async () => {
  await writeFormula('value + [0, thisComp.height / 3]')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.type(' - 2 * ')
  await named('Insert a property reference').click()
  await page.getByRole('radio', { name: 'Y', exact: true }).click()
  await page.locator('[data-property-source-path="transform.scale"] [data-property-label]').first().click()
  const picked = 'value + [0, thisComp.height / 3 - 2 * transform.scale.y]'
  await expect.poll(() => editor().textContent()).toBe(picked)
  await expect.poll(() => isPurpleAt(0.45, 0.68)).toBe(true)
  await page.keyboard.type('*9')
  await page.keyboard.press('Control+z')
  expect(await editor().textContent()).toBe(picked)
  // Help comes for a pointer that has moved and rests; the text may still scroll away from under it after the undo.
  await vi.waitFor(async () => {
    await named('Export AI skill').hover()
    await editor().getByText('height').hover()
    await page.getByText('Height in px.').waitFor({ timeout: 3000 })
  })
})

it('has a menu of its own, which cuts and pastes the line', async () => {
  await writeFormula('value + [0, thisComp.height / 3]')
  await chooseFromMenu(editor(), 'right', 'Cut Line')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/^value .*\]\n$/)
  expect(await editor().textContent()).not.toContain('thisComp')
  await chooseFromMenu(editor(), 'right', 'Paste')
  await editor().getByText('thisComp').waitFor()
})

it('exports the skill into a folder', async () => {
  bench.answerDialog(bench.folder)
  await chooseFromMenu(named('Export AI skill'), 'left', 'Save skill folder…')
  await page.getByText('AI skill exported').waitFor()
  const properties = readFileSync(path.join(bench.folder, 'quorvel-formulas/references/properties.json'), 'utf8')
  expect(JSON.parse(properties).layers[0].name).toBe('Rectangle')
})
