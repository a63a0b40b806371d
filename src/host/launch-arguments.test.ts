/*
 * Checks which project a list of start arguments names, and which arguments are carried over when
 * the program starts again.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import { projectPathFromArgv, relaunchArgs, softwareRelaunchArgs } from './launch-arguments.ts'

/**
 * Resolved so that it also holds on Windows, where a drive is added. The space becomes %20 in the
 * address and has to be decoded again.
 */
const film = path.resolve('/films/my film.qvel')

it.each([
  [['--x.qvel', 'a.txt', 'film/a.QVEL', '/b.qvel'], path.resolve('/home/me/film/a.QVEL')],
  [[pathToFileURL(film).href.replace('file:', 'FILE:')], film],
  [['https://example.org/a.qvel', 'file://%zz.qvel'], null],
])('finds the project in %j', (args, expected) => {
  expect(projectPathFromArgv(args, '/home/me')).toBe(expected)
})

it('starts again with another project, and never claims the checkpoint of an earlier start', () => {
  const args = ['--dev-server', 'old.qvel', '--quorvel-software-rendering', '--quorvel-recover-gpu-session']
  expect(relaunchArgs(args, '/new.qvel')).toEqual(['--dev-server', '--quorvel-software-rendering', '/new.qvel'])
})

it('starts again in software rendering without project and GPU switches', () => {
  // The last switch stays, because only whole names are dropped, alone or followed by "=". The
  // program's own two flags end up once each, at the end.
  const gpu = ['--use-gl=egl', '--use-angle', '--disable-gpu', '--disable-gpu-rasterization']
  const own = ['--quorvel-software-rendering', '--quorvel-recover-gpu-session']
  expect(softwareRelaunchArgs([...gpu, 'a.qvel', ...own])).toEqual(['--disable-gpu-rasterization', ...own])
})
