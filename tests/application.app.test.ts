/*
 * Runs the whole application on one shared bench and checks what a start gives the page, what
 * outlives a restart and who is let in. The tests build on each other: the first stops and starts
 * the application, so the others take the page from the bench anew. The refusal stays last,
 * because it clears the cookies of the shared browser context.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
beforeAll(() => bench.start())
afterAll(() => bench.close())

it('opens the editor without an error, and keeps its settings for the next start', async () => {
  const { page } = bench
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', (error) => errors.push(error.message))
  await page.reload()
  await page.locator('header').waitFor()
  const features = await page.evaluate<string[]>('document.featurePolicy.allowedFeatures()')
  // Equality after the filter also demands that the other four names are absent.
  expect(features.filter((name) => /^(usb|serial|hid|display-capture|local-fonts)$/.test(name))).toEqual([
    'local-fonts',
  ])
  const powers = await page.evaluate(() => [isSecureContext, crossOriginIsolated, typeof quorvel?.saveFile])
  expect(powers).toEqual([true, true, 'function'])
  expect(errors).toEqual([])
  expect((await page.screenshot()).length).toBeGreaterThan(4000)

  await page.evaluate(() => localStorage.setItem('quorvel-test', 'kept'))
  await bench.stop()
  const next = await bench.start()
  expect(await next.evaluate(() => localStorage.getItem('quorvel-test'))).toBe('kept')
})

it('opens the project of a second start, which ends at once', async () => {
  const page = bench.page
  // An init script runs in documents loaded from now on, before their own scripts, and leaves the
  // open one alone.
  await page.addInitScript(() => {
    quorvel?.onOpenProject(({ name, contents }) => {
      document.documentElement.dataset['opened'] = `${name}: ${new TextDecoder().decode(contents)}`
    })
  })
  writeFileSync(path.join(bench.folder, 'Scene one.qvel'), 'QUORVEL one')
  expect(await bench.startAgain('Scene one.qvel')).toBe(0)
  // An evaluation fails while the page navigates; null makes the wait try again.
  const opened = () => page.evaluate(() => document.documentElement.dataset['opened']).catch(() => null)
  await vi.waitFor(async () => expect(await opened()).toBe('Scene one.qvel: QUORVEL one'))
})

it('refuses a browser that lacks the secret of this start', async () => {
  await bench.page.context().clearCookies()
  expect((await bench.page.goto('http://quorvel.localhost/'))?.status()).toBe(403)
})
