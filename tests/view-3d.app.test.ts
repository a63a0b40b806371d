/*
 * Opens the 3D view beside the composition, moves a rectangle there with the keyboard and checks
 * that the editor around it did not act on the same keys. The path data of the layer's outline
 * stands for its position: it has to change with the move and be the same again after one undo.
 */
import { afterAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

it('opens the 3D view, whose transforms take the pointer and the keys that mean something else beside it', async () => {
  const page = await bench.start()
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', ({ message }) => errors.push(message))
  // Room for the view beside the composition.
  await page.setViewportSize({ width: 1400, height: 700 })
  await page.getByLabel('Shape tool').click()
  const frame = (await page.locator('.checkerboard').first().boundingBox())!
  await page.mouse.move(frame.x + frame.width * 0.4, frame.y + frame.height * 0.4)
  await page.mouse.down()
  await page.mouse.move(frame.x + frame.width * 0.6, frame.y + frame.height * 0.6, { steps: 2 })
  await page.mouse.up()
  await page.keyboard.press('v')
  await page.getByLabel('File menu').click()
  await page.getByText('Window', { exact: true }).click()
  await page.getByText('3D View', { exact: true }).click()
  await page.getByLabel('Selection tool').click()

  const view = page.getByRole('region', { name: '3D Viewport' })
  const outline = () => view.locator('[data-layer-box] path').first().getAttribute('d')
  const before = await outline()
  // The pointer has to be over the view before G is pressed, since that key means something else
  // outside it.
  await view.getByLabel('3D view of the composition').hover({ position: { x: 20, y: 20 } })
  await page.keyboard.press('g')
  // The locked pointer shows that the transform has begun; keys typed earlier could reach the
  // editor.
  await page.waitForFunction(() => document.pointerLockElement !== null)
  // Moves along X by 200, and the space at the end confirms, upon which the pointer is released.
  await page.keyboard.type('x200 ')
  await expect.poll(outline).not.toBe(before)
  await page.waitForFunction(() => document.pointerLockElement === null)
  // G is the pen's key, X hides the column of parents, and Space plays.
  expect(await page.getByLabel('Selection tool').getAttribute('aria-pressed')).toBe('true')
  expect(await page.getByLabel('Parent layer for Rectangle').isVisible()).toBe(true)
  expect(await page.getByRole('button', { name: /^Play \(/ }).isVisible()).toBe(true)
  await page.keyboard.press('Control+z')
  await expect.poll(outline).toBe(before)
  expect(errors).toEqual([])
})
