import { type Browser, chromium } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { buildHdrCheckPage } from './hdr-check-page.ts'

let browser: Browser
let html: string

beforeAll(async () => {
  const args = ['--use-angle=swiftshader', '--enable-unsafe-swiftshader']
  browser = await chromium.launch({ executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium', args })
  html = await buildHdrCheckPage()
})
afterAll(() => browser.close())

async function open(content: string, script = '') {
  const page = await browser.newPage()
  await page.addInitScript(script)
  await page.goto('about:blank')
  await page.setContent(content)
  const outcome = { title: await page.title(), result: await page.locator('#result').textContent() }
  await page.close()
  return outcome
}

it('proves the colour effects on this GPU, and says so in its title', async () => {
  const { title, result } = await open(html)
  const { passed, compiledPrograms } = JSON.parse(result ?? '') as Record<string, number>
  expect(title).toBe(`PASS ${passed} GPU cases`)
  expect(passed).toBeGreaterThan(150)
  expect(compiledPrograms).toBe(39)
})

it('names every wrong channel', async () => {
  const { title, result } = await open(html.replaceAll('0.587, 0.114', '0.587, 0.214'))
  expect(title).toBe('FAIL GPU checks')
  expect(result).toContain('leave-color, fades others, float channel 0: expected 0.057, got')
  expect(result).toContain('color-ramp, without a ramp, standard channel 4: expected 0.057, got')
})

it('fails where a GPU has no float targets', async () => {
  const { title, result } = await open(html, 'WebGL2RenderingContext.prototype.getExtension = () => null')
  expect(title).toBe('FAIL GPU checks')
  expect(result).toMatch(/^Error: Float WebGL2 targets required/)
})
