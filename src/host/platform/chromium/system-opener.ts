import { spawn, type SpawnOptions } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { powerShellCall, type ProgramCall } from '../windows-powershell.ts'

/** Opens a file with its application. False when the system has none for it. */
export async function openPath(filePath: string): Promise<boolean> {
  return (await start(openCall(filePath))) === 0
}

/** Shows a file selected in its folder. */
export async function showInFolder(filePath: string): Promise<void> {
  const call = revealCall(filePath)
  // Explorer answers 1 also when all went well.
  if (process.platform === 'win32') await start(call, { windowsVerbatimArguments: true, windowsHide: false })
  else if (process.platform === 'darwin') await succeed(call)
  // Desktops without that service show the folder alone.
  else if ((await start(call).catch(() => 1)) !== 0) await succeed(openCall(path.dirname(filePath)))
}

export async function openInBrowser(address: string): Promise<void> {
  await succeed(openCall(address))
}

/** Opens a page that the system has sent to the editor's browser in the user's own. */
export function passStrayPage(address: string, browser: string) {
  const call = strayPageCall(address, browser)
  if (call) start(call).catch(() => {})
}

/**
 * On macOS the editor's browser passes for the one that the user runs: links in other programs and clicks in the Dock can
 * reach it. Started without a profile of its own, the same program is the user's.
 */
export function strayPageCall(address: string, browser: string, platform = process.platform): ProgramCall | null {
  if (platform !== 'darwin') return null
  if (/^(https?|file):/.test(address)) return { program: browser, args: [address] }
  return address.startsWith('chrome://newtab') ? { program: browser, args: [] } : null
}

/** For a file or a web address. */
export function openCall(target: string, platform = process.platform): ProgramCall {
  if (platform === 'darwin') return { program: 'open', args: [target] }
  if (platform !== 'win32') return { program: 'xdg-open', args: [target] }
  const command = /^https?:/.test(target) ? 'Start-Process -FilePath' : 'Invoke-Item -LiteralPath'
  return powerShellCall(`${command} $env:QUORVEL_TARGET`, { QUORVEL_TARGET: target })
}

export function revealCall(filePath: string, platform = process.platform): ProgramCall {
  if (platform === 'darwin') return { program: 'open', args: ['-R', filePath] }
  if (platform === 'win32') {
    const explorer = path.win32.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'explorer.exe')
    // It reads quotes only round the path, which can hold none itself.
    return { program: explorer, args: [`/select,"${filePath.replaceAll('"', '')}"`] }
  }
  const message = [
    '--session',
    '--dest=org.freedesktop.FileManager1',
    '--type=method_call',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${pathToFileURL(filePath).href.replaceAll(',', '%2C')}`,
    'string:',
  ]
  return { program: 'dbus-send', args: ['--print-reply', ...message] }
}

async function succeed(call: ProgramCall) {
  const code = await start(call)
  if (code !== 0) throw new Error(`${call.program} ended with ${code}.`)
}

/** Answers the exit code. A program that is still running after a moment has taken the job over. */
function start({ program, args, env }: ProgramCall, options: SpawnOptions = {}): Promise<number> {
  return new Promise((resolve, reject) => {
    // On Windows a detached PowerShell gets a console of its own, or does nothing.
    const detached = process.platform !== 'win32'
    const given = { stdio: 'ignore', detached, windowsHide: true, env: { ...process.env, ...env }, ...options } as const
    const child = spawn(program, args, given)
    const timer = setTimeout(() => resolve(0), 5000)
    child.once('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
    child.once('exit', (code) => {
      clearTimeout(timer)
      resolve(code ?? 1)
    })
    child.unref()
  })
}
