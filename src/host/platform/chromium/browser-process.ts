import { type ChildProcess, spawn } from 'node:child_process'
import { readdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { EDITOR_WINDOW } from '../../../bridge/app-config.ts'
import { allowsDevTools } from '../../dev-tools.ts'
import { DebuggingPipe } from './debugging-pipe.ts'

interface BrowserLaunch {
  readonly executable: string
  readonly profile: string
  readonly address: string
  readonly origin: string
  readonly port: number
  readonly softwareRendering: boolean
  readonly extraSwitches: readonly string[]
}

export interface BrowserProcess {
  readonly pipe: DebuggingPipe
  readonly process: ChildProcess
  /** With its exit code; null when it was ended, or never started. */
  readonly exited: Promise<number | null>
}

/** Opens the browser in application mode on one address, with a debugging pipe and no open port. */
export function launchBrowser(launch: BrowserLaunch): BrowserProcess {
  const child = spawn(launch.executable, browserSwitches(launch), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Dark from the first moment: before there is a page, the window shows the desktop's own theme.
    env: { ...process.env, GTK_THEME: process.env['GTK_THEME'] ?? 'Adwaita:dark', __COMPAT_LAYER: undefined },
    // A group of its own, so that Ctrl+C in the terminal reaches the host alone, which then asks about unsaved work.
    detached: process.platform !== 'win32',
  })
  const exited = new Promise<number | null>((resolve) => {
    child.once('exit', resolve)
    child.once('error', () => resolve(null))
  })
  return { pipe: new DebuggingPipe(child.stdio[3] as Writable, child.stdio[4] as Readable), process: child, exited }
}

const systemSwitches: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  // The editor stores no passwords: nothing may ask for the user's keyring.
  linux: ['--password-store=basic'],
  darwin: ['--use-mock-keychain'],
  // Started by an administrator, or in a compatibility layer, the browser would start itself anew without the pipes.
  win32: ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch'],
}

export function browserSwitches(launch: BrowserLaunch, platform = process.platform): string[] {
  const { address, profile, origin, port, softwareRendering, extraSwitches } = launch
  const isRoot = process.getuid?.() === 0
  const withoutGpu = platform === 'linux' && !hasGpu()
  return [
    `--app=${address}`,
    `--user-data-dir=${profile}`,
    '--remote-debugging-pipe',
    `--host-resolver-rules=MAP ${new URL(origin).hostname}:80 127.0.0.1:${port}`,
    // Leaves out the bar that calls the line above unsupported.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-sync',
    '--disable-component-update',
    '--disable-background-networking',
    '--disable-extensions',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-features=BackForwardCache,Translate',
    '--force-dark-mode',
    '--start-maximized',
    `--window-size=${EDITOR_WINDOW.width},${EDITOR_WINDOW.height}`,
    '--hide-crash-restore-bubble',
    '--disable-search-engine-choice-screen',
    ...(systemSwitches[platform] ?? []),
    ...(allowsDevTools() ? ['--auto-open-devtools-for-tabs'] : []),
    ...(isRoot ? ['--no-sandbox'] : []),
    ...(softwareRendering ? ['--use-gl=angle', '--use-angle=swiftshader', '--disable-gpu-rasterization'] : []),
    ...(softwareRendering || withoutGpu ? ['--enable-unsafe-swiftshader'] : []),
    ...extraSwitches,
  ]
}

function hasGpu(): boolean {
  try {
    return readdirSync('/dev/dri').some((name) => name.startsWith('renderD'))
  } catch {
    return false
  }
}
