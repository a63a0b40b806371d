// Draws effects on a photograph, a logo with soft edges and a line of text, for eyes to judge. One PNG for each
// category goes to build/effect-sheet.
//   node tools/effect-sheet.mjs                         all effects, at settings that show what they do
//   node tools/effect-sheet.mjs Keying glow             a category, an effect by its id
//   node tools/effect-sheet.mjs 'fill?color=f80' float  an effect with parameters; as in float frames
//   node tools/effect-sheet.mjs minimax full            at full size, where seams, rims and stripes show
// Points are written as x,y and curves as x,y;x,y. Up to six effects are drawn large.
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { ensureBrowser, ensurePackages } from '../scripts/set-up.mjs'

process.chdir(path.join(import.meta.dirname, '..'))
ensurePackages()
ensureBrowser()
const { createServer } = await import('vite')
const { chromium } = await import('playwright')

const folder = 'build/effect-sheet'
const server = await createServer({
  configFile: false,
  logLevel: 'error',
  // The tests' own cache would be thrown away with every change between the two.
  cacheDir: 'node_modules/.vite-effect-sheet',
  optimizeDeps: { entries: ['tools/effect-sheet/index.html'] },
  server: { port: 0, host: '127.0.0.1', hmr: false, watch: null },
})
await server.listen()
const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM,
  args: ['--ignore-gpu-blocklist', '--enable-unsafe-swiftshader'],
})
try {
  const page = await browser.newPage({ viewport: { width: 1580, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  page.on('console', (message) => message.type() === 'error' && console.error(message.text()))
  const words = process.argv.slice(2).map(encodeURIComponent).join('&')
  await page.goto(`${server.resolvedUrls.local[0]}tools/effect-sheet/index.html?${words}`)
  await page.locator('body[data-finished]').waitFor({ timeout: 600_000 })
  mkdirSync(folder, { recursive: true })
  for (const section of await page.locator('section').all()) {
    const file = path.join(folder, `${await section.getAttribute('id')}.png`)
    await section.screenshot({ path: file })
    console.log(file)
  }
} finally {
  await browser.close()
  await server.close()
}
