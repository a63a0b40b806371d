// `npm run bench`: measures what src/**/*.bench.ts and, in a browser, src/**/*.browser-bench.ts describe. Words after
// `--` choose files: npm run bench -- compositor
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { ensureBrowser, ensurePackages } from './set-up.mjs'

process.chdir(path.join(import.meta.dirname, '..'))
ensurePackages()
ensureBrowser()
const args = ['bench', '--run', '--root', '.', '--config', 'tools/bench.config.ts', ...process.argv.slice(2)]
const { status } = spawnSync(process.execPath, ['node_modules/vitest/vitest.mjs', ...args], { stdio: 'inherit' })
process.exitCode = status ?? 1
