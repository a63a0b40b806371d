/*
 * Checks the decisions about packages and npm for Windows on any machine, by passing in platform
 * and environment instead of reading them from the process.
 */
import { expect, it } from 'vitest'
import { isComplete, npmCommand } from './set-up.mjs'

const react = { 'node_modules/react': { version: '19.0.0' } }
const binding = (system) => ({ [`node_modules/binding-${system}`]: { version: '1.0.0', os: [system], optional: true } })
/**
 * The empty name is the project itself, which is skipped. The Linux binding may be missing on
 * Windows because entries with `os` or `optional` aren't required.
 */
const wanted = { '': {}, ...react, ...binding('linux'), ...binding('win32') }

it.each([
  ['those of this system', { ...react, ...binding('win32') }, true],
  ['an older version', { 'node_modules/react': { version: '18.0.0' }, ...binding('win32') }, false],
  ['a folder copied from Linux', { ...react, ...binding('linux') }, false],
])('judges on Windows whether the packages are complete: %s', (_case, installed, expected) => {
  expect(isComplete(installed, wanted, { platform: 'win32', arch: 'x64' })).toBe(expected)
})

it('starts npm by the command line on Windows, where it is no program', () => {
  expect(npmCommand({}, 'win32')).toEqual(['cmd.exe', '/d', '/c', 'npm'])
  expect(npmCommand({ npm_execpath: '/npm.js' }, 'win32')).toEqual([process.execPath, '/npm.js'])
})
