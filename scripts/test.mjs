// `npm test`: fetches what is missing, then checks types, rules and format and runs every test. Ends on their counts.
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { ensureBrowser, ensureCommand, ensurePackages } from './set-up.mjs'

process.chdir(path.join(import.meta.dirname, '..'))
ensurePackages()
ensureBrowser()

const run = (program, ...args) => spawnSync(program, args, { stdio: 'inherit' }).status === 0
const node = (file, ...args) => [process.execPath, path.join('node_modules', file), ...args]

const checks = {
  Types: node('typescript/bin/tsc', '-b'),
  Rules: node('oxlint/bin/oxlint', '-c', 'oxlint.config.mjs', '--type-aware'),
  Format: node('oxfmt/bin/oxfmt', '--check'),
}
const broken = Object.keys(checks).filter((name) => !run(...checks[name]))
if (broken.length) console.error(`Not in order, see above: ${broken.join(', ').toLowerCase()}.`)

// The application's tests use its real window where there is a display to put it on, and run without one elsewhere.
const needsDisplay = process.platform === 'linux' && !process.env.DISPLAY
// For the test that presses real keys on a desktop of its own.
const desktopPrograms = { Xvfb: 'xvfb', openbox: 'openbox', xdotool: 'xdotool', xprop: 'x11-utils' }
if (process.platform === 'linux') for (const program of Object.entries(desktopPrograms)) ensureCommand(...program)
const display =
  needsDisplay && ensureCommand('xvfb-run', 'xvfb') ? ['xvfb-run', '-a', '-s', '-screen 0 1600x1000x24'] : []
// The application's tests end it by signals, by which Windows would kill it.
const projects = process.platform === 'win32' ? ['--project=!app'] : []
const passed = run(...display, ...node('vitest/vitest.mjs', 'run', ...projects, ...process.argv.slice(2)))
process.exitCode = passed && !broken.length ? 0 : 1
