import path from 'node:path'
import { runApplication, servePages } from './application.ts'

const pageRoot = path.resolve(import.meta.dirname, '../page')
const args = process.argv.slice(2)
const hasDisplay = process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']

if (hasDisplay || process.env['QUORVEL_BROWSER_SWITCHES']?.includes('--headless')) {
  await runApplication({ args, workingFolder: process.cwd() }, pageRoot)
  process.exit()
} else {
  console.log(`There is no display here. Open the editor in a browser on this machine:\n${await servePages(pageRoot)}`)
}
