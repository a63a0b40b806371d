/*
 * Tests the search for files with a stat that never settles for paths below /server and asks the
 * real system about all others.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { existingFiles } from './regular-files.ts'

it('finds what is there beside a server that doesn’t answer, which is asked once', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'quorvel-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(path.join(folder, 'a.png'), '')
  const { stat } = fs
  const asked = vi
    .spyOn(fs, 'stat')
    .mockImplementation(((file: string) =>
      file.startsWith('/server') ? new Promise(() => {}) : stat(file)) as typeof stat)
  // Carries the replaced stat over to named imports such as the one in regular-files.ts, which
  // would otherwise keep calling the real one.
  syncBuiltinESMExports()
  onTestFinished(() => {
    asked.mockRestore()
    syncBuiltinESMExports()
  })
  const onSilent = vi.fn<(folder: string) => void>()
  // Answers keep this order although the search goes folder by folder. The last path exists but is
  // a folder, so it counts as false.
  const paths = ['/server/a.png', path.join(folder, 'a.png'), '/server/b.png', path.join(folder, 'b.png'), folder]
  const search = () => existingFiles(paths, { patienceMs: 30, onSilent })
  expect(await search()).toEqual([false, true, false, false, false])
  expect(await search()).toEqual([false, true, false, false, false])
  expect(onSilent.mock.calls).toEqual([['/server'], ['/server']])
  // The second search waits on the promise still pending from the first, and the files inside are
  // never asked for.
  expect(asked.mock.calls.filter(([file]) => String(file).startsWith('/server'))).toEqual([['/server']])
})
