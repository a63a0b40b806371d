/*
 * Checks where the folders of Windows lie and how an older browser profile moves between them. The
 * platform is passed as an argument, and the moves happen in a temporary folder. `rename` and `cp`
 * do their real work except where a test makes one call fail.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import * as files from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { settleProfile, userFolders } from './user-folders.ts'

// The wrappers call the real functions, so a `Once` override affects a single call and the next
// one works again.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>()
  return { ...real, rename: vi.fn<typeof real.rename>(real.rename), cp: vi.fn<typeof real.cp>(real.cp) }
})

it('keeps the session of Windows out of the folder that follows the user to other machines', () => {
  const env = { APPDATA: '/roaming', LOCALAPPDATA: '/local' }
  const { userData, browserProfile } = userFolders('', env, 'win32')
  expect([userData, browserProfile]).toEqual([path.join('/roaming/Quorvel'), path.join('/local/Quorvel/browser')])
})

describe('the profile that an earlier version left among the settings of Windows', () => {
  // The code is what counts: `moveFolder` goes on to copy for `EXDEV` and rethrows anything else.
  const failure = (code: string) => Object.assign(new Error(code), { code })
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(path.join(os.tmpdir(), 'quorvel-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    write('roaming/browser', 'earlier')
  })
  const write = (profile: string, text: string) => {
    mkdirSync(path.join(folder, profile, 'Default'), { recursive: true })
    writeFileSync(path.join(folder, profile, 'Default/session'), text)
  }
  const settle = async () => {
    const place = {
      userData: path.join(folder, 'roaming'),
      logs: '',
      browserProfile: path.join(folder, 'local/browser'),
    }
    const profile = await settleProfile(place, 'win32')
    return [path.relative(folder, profile), readFileSync(path.join(profile, 'Default/session'), 'utf8')]
  }

  it('moves once, also to another drive and into an empty folder', async () => {
    // Only the direct move fails. The later rename, from the unfinished copy to its final name, is
    // real.
    vi.mocked(files.rename).mockRejectedValueOnce(failure('EXDEV'))
    // This empty folder must be removed first, or it would be taken for a profile that has already
    // moved.
    mkdirSync(path.join(folder, 'local/browser'), { recursive: true })
    expect(await settle()).toEqual(['local/browser', 'earlier'])
    expect([existsSync(path.join(folder, 'roaming/browser')), readdirSync(path.join(folder, 'local'))]).toEqual([
      false,
      ['browser'],
    ])
    // Now the target has contents, so `rmdir` can't remove it and it wins over the older profile.
    write('roaming/browser', 'from an earlier version, started again')
    expect(await settle()).toEqual(['local/browser', 'earlier'])
  })

  it('stays in use while it can’t move', async () => {
    vi.mocked(files.rename).mockRejectedValueOnce(failure('EXDEV'))
    // Leaves a begun copy behind, so that the last check can prove it's cleared away. Both
    // failures happen once: a second attempt would really move the profile and break the
    // expectation.
    vi.mocked(files.cp).mockImplementationOnce(async (_from, to) => {
      mkdirSync(to as string)
      throw failure('ENOSPC')
    })
    expect(await settle()).toEqual(['roaming/browser', 'earlier'])
    expect(readdirSync(path.join(folder, 'local'))).toEqual([])
  })
})
