/*
 * Starts the real application, plays from the first frame and expects the timecode to pass one
 * second with no error on the console. The timecode must read zero before Space, so that the later
 * value comes from playback.
 */
import { afterAll, expect, it, vi } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

it('plays in the real application, whose playhead only follows frames that were shown', async () => {
  const page = await bench.start()
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  await vi.waitFor(() => expect(page.workers().some((worker) => worker.url().includes('preview.worker'))).toBe(true))
  const timeline = page.locator('[data-dock-panel="timeline"]')
  const timecode = timeline.getByText(/^\d:\d\d:\d\d:\d\d$/).first()
  await expect.poll(() => timecode.textContent()).toBe('0:00:00:00')
  await page.keyboard.press('Space')
  await expect.poll(() => timecode.textContent()).toMatch(/^0:00:0[1-9]/)
  await page.getByRole('button', { name: 'Pause' }).click()
  // The button's return to Play shows that playback has stopped before the errors are compared.
  await page.getByRole('button', { name: 'Play' }).waitFor()
  expect(errors).toEqual([])
})
