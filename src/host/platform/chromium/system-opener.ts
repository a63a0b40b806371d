import { spawn, type SpawnOptions } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { scriptArguments, textValue, windowsPowerShell } from '../windows-powershell.ts'

/** Opens a file with its application. False when the system has none for it. */
export async function openPath(filePath: string): Promise<boolean> {
  if (process.platform === 'darwin') return (await start('open', [filePath])) === 0
  if (process.platform === 'win32') {
    return (await start(windowsPowerShell(), scriptArguments(`Invoke-Item -LiteralPath ${textValue(filePath)}`))) === 0
  }
  return (await start('xdg-open', [filePath])) === 0
}

/** Shows a file selected in its folder. */
export async function showInFolder(filePath: string): Promise<void> {
  if (process.platform === 'darwin') await succeed('open', ['-R', filePath])
  else if (process.platform === 'win32') {
    const explorer = path.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'explorer.exe')
    // Explorer reads quotes only round the path, which can hold none itself. It answers 1 also when all went well.
    const selection = `/select,"${filePath.replaceAll('"', '')}"`
    await start(explorer, [selection], { windowsVerbatimArguments: true, windowsHide: false })
  } else {
    const call = [
      '--session',
      '--dest=org.freedesktop.FileManager1',
      '--type=method_call',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${pathToFileURL(filePath).href.replaceAll(',', '%2C')}`,
      'string:',
    ]
    // Desktops without that service show the folder alone.
    const code = await start('dbus-send', ['--print-reply', ...call]).catch(() => 1)
    if (code !== 0) await succeed('xdg-open', [path.dirname(filePath)])
  }
}

export async function openInBrowser(address: string): Promise<void> {
  if (process.platform === 'darwin') await succeed('open', [address])
  else if (process.platform === 'win32') {
    await succeed(windowsPowerShell(), scriptArguments(`Start-Process ${textValue(address)}`))
  } else await succeed('xdg-open', [address])
}

async function succeed(program: string, args: readonly string[]) {
  const code = await start(program, args)
  if (code !== 0) throw new Error(`${program} ended with ${code}.`)
}

/** Answers the exit code. A program that is still running after a moment has taken the job over. */
function start(program: string, args: readonly string[], options: SpawnOptions = {}): Promise<number> {
  return new Promise((resolve, reject) => {
    // On Windows a detached PowerShell gets a console of its own, or does nothing.
    const detached = process.platform !== 'win32'
    const child = spawn(program, args, { stdio: 'ignore', detached, windowsHide: true, ...options })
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
