import { existsSync, mkdirSync } from 'node:fs'
import { cp, mkdir, rename, rm, rmdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { APP_NAME } from '../bridge/app-config.ts'
import { errorCode, retryWhileBusy } from './files/busy-retry.ts'

export interface UserFolders {
  /** Settings, the recent list, and what the editor's pages store. */
  readonly userData: string
  readonly logs: string
  readonly browserProfile: string
}

/** Where the application keeps its files: all in QUORVEL_USER_FOLDER, or else by the customs of the system. */
export function userFolders(browser: string, env = process.env, platform = process.platform): UserFolders {
  const given = env['QUORVEL_USER_FOLDER']
  if (given) {
    const userData = path.resolve(given)
    return { userData, logs: path.join(userData, 'logs'), browserProfile: path.join(userData, 'browser') }
  }
  const home = os.homedir()
  const userData = path.join(settingsFolder(home, env, platform), APP_NAME)
  return {
    userData,
    logs: platform === 'darwin' ? path.join(home, 'Library/Logs', APP_NAME) : path.join(userData, 'logs'),
    browserProfile: profileApart(browser, home, env, platform) ?? path.join(userData, 'browser'),
  }
}

/** Where the browser's profile can't lie among the settings. */
function profileApart(browser: string, home: string, env: NodeJS.ProcessEnv, platform: NodeJS.Platform) {
  // A browser in a snap package may not enter hidden folders.
  if (browser.startsWith('/snap/')) return path.join(home, 'snap/chromium/common', APP_NAME)
  // Settings may be copied from a server at each log-in, and the autosaved session can be large.
  if (platform !== 'win32') return null
  return path.join(env['LOCALAPPDATA'] ?? path.join(home, 'AppData/Local'), APP_NAME, 'browser')
}

/**
 * Answers the folder of the browser's profile. Earlier versions kept that of Windows among the settings: it moves once,
 * whole or not at all, and is used where it is while it can't move.
 */
export async function settleProfile({ userData, browserProfile }: UserFolders, platform = process.platform) {
  const earlier = path.join(userData, 'browser')
  if (platform !== 'win32' || earlier === browserProfile || !existsSync(earlier)) return browserProfile
  // An empty one is left from a start that failed.
  await rmdir(browserProfile).catch(() => {})
  if (existsSync(browserProfile)) return browserProfile
  try {
    await mkdir(path.dirname(browserProfile), { recursive: true })
    await retryWhileBusy(3, () => moveFolder(earlier, browserProfile))
    return browserProfile
  } catch {
    return earlier
  }
}

async function moveFolder(from: string, to: string) {
  try {
    await rename(from, to)
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error
    // Companies keep the settings on another drive.
    const unfinished = `${to}.unfinished`
    try {
      await rm(unfinished, { recursive: true, force: true })
      await cp(from, unfinished, { recursive: true })
      await rename(unfinished, to)
    } catch (cause) {
      await rm(unfinished, { recursive: true, force: true }).catch(() => {})
      throw cause
    }
    await rm(from, { recursive: true, force: true }).catch(() => {})
  }
}

export function makeUserFolder(folder: string) {
  try {
    mkdirSync(folder, { recursive: true })
  } catch (cause) {
    throw unusableFolder(folder, cause)
  }
}

/** A sentence for the user. */
export function unusableFolder(folder: string, cause: unknown): Error {
  const isFile = ['EEXIST', 'ENOTDIR'].includes(errorCode(cause))
  const advice = isFile
    ? 'There is a file in its place: move it away.'
    : 'Check that the disk has room and that you may write to this folder.'
  return new Error(`${APP_NAME} cannot write to its folder ${folder} (${errorCode(cause)}). ${advice}`, { cause })
}

function settingsFolder(home: string, env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string {
  if (platform === 'darwin') return path.join(home, 'Library/Application Support')
  if (platform === 'win32') return env['APPDATA'] ?? path.join(home, 'AppData/Roaming')
  return env['XDG_CONFIG_HOME'] || path.join(home, '.config')
}
