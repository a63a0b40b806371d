import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { findProgram } from '../find-program.ts'
import { powerShellCall, type ProgramCall } from '../windows-powershell.ts'

/** Shows a dialog and prints its answer. */
export interface DialogCommand extends ProgramCall {
  /** What it ends with when the user refuses: an exit code, or a part of what it then prints as its error. */
  readonly refusal: number | string
}

/** What a dialog belongs to. */
export interface DialogOwner {
  /** The window's number under X11. */
  readonly windowId?: string | null
  /** Takes the dialog away, as if it were cancelled. */
  readonly signal?: AbortSignal
}

/** How a dialog is asked of each system's program. */
interface DialogForms {
  zenity(): string[]
  kdialog(): string[]
  apple(): DialogCommand
  windows(): DialogCommand
}

/** Null where there is no program for dialogs. */
export function dialogCommand(
  forms: DialogForms,
  { windowId }: DialogOwner,
  platform: NodeJS.Platform,
): DialogCommand | null {
  // A script for Node that is called as zenity is: for tests, and for desktops that have dialogs of their own.
  const script = process.env['QUORVEL_DIALOG_SCRIPT']
  if (!script && platform === 'darwin') return forms.apple()
  if (!script && platform === 'win32') return forms.windows()
  const zenityArguments = [...forms.zenity(), ...(windowId ? ['--modal', `--attach=${windowId}`] : [])]
  if (script) return { program: process.execPath, args: [script, ...zenityArguments], refusal: 1 }
  const zenity = findProgram('zenity')
  if (zenity) return { program: zenity, args: zenityArguments, refusal: 1 }
  const kdialog = findProgram('kdialog')
  const attached = windowId ? ['--attach', windowId] : []
  return kdialog ? { program: kdialog, args: [...attached, ...forms.kdialog()], refusal: 1 } : null
}

/** The texts are handed over as arguments, never as part of the script. It doesn't come to the front by itself. */
export function appleScript(command: string, texts: readonly string[]): DialogCommand {
  const script = `on run argv\nactivate\n${command}\nend run`
  // The number of "User cancelled", in every language; the exit code is that of any failure.
  return { program: 'osascript', args: ['-e', script, ...texts], refusal: '(-128)' }
}

/**
 * The script finds `$front` to belong to. Only a thread that shares the input of the foremost window may take the
 * keyboard from it.
 */
export function windowsDialog(script: string, texts: Readonly<Record<string, string>>): DialogCommand {
  const prepared = `Add-Type -AssemblyName System.Windows.Forms
    $front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
    try {
      $system = Add-Type -PassThru -Name Threads -MemberDefinition '
        [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
        [DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, IntPtr process);
        [DllImport("user32.dll")] public static extern bool AttachThreadInput(uint thread, uint other, bool isAttached);
        [DllImport("kernel32.dll")] public static extern uint GetCurrentThreadId();'
      $foremost = $system::GetWindowThreadProcessId($system::GetForegroundWindow(), [IntPtr]::Zero)
      $null = $system::AttachThreadInput($system::GetCurrentThreadId(), $foremost, $true)
    } catch { }
    ${script}`
  return { ...powerShellCall(prepared, texts), refusal: 2 }
}

/** On Linux the browser's own picker may close on a double click, and hand nothing over. */
export function replacesPickers(platform = process.platform): boolean {
  const hasProgram = platform === 'linux' && (findProgram('zenity') ?? findProgram('kdialog'))
  return Boolean(process.env['QUORVEL_DIALOG_SCRIPT'] || hasProgram)
}

/** zenity attaches its messages to a window, but not its file dialogs; those of macOS belong to another program. */
export function canFallBehind(): boolean {
  return process.platform === 'darwin' || Boolean(process.env['QUORVEL_DIALOG_SCRIPT'] || findProgram('zenity'))
}

/** What the program printed; null when the user refused, or the signal stopped it. */
export function runDialog(
  { program, args, env, refusal }: DialogCommand,
  signal?: AbortSignal,
): Promise<string | null> {
  return new Promise((resolve, reject) => {
    // The paths of a long image sequence are many.
    const options = { env: { ...process.env, ...env }, windowsHide: true, signal, maxBuffer: 2 ** 26 }
    execFile(program, args, options, (error, output, complaint) => {
      if (!error) return resolve(output.replace(/\r?\n$/, ''))
      const isRefused = typeof refusal === 'number' ? error.code === refusal : complaint.includes(refusal)
      if (isRefused || signal?.aborted) resolve(null)
      else
        reject(
          new Error(`The system could not show the dialog. ${complaint.trim() || error.message}`, { cause: error }),
        )
    })
  })
}

/** The X11 window of a process, which the browser doesn't tell. Null on other desktops, and without `xprop`. */
export async function findWindowOf(pid: number | undefined): Promise<string | null> {
  const xprop = process.platform === 'linux' && process.env['DISPLAY'] && findProgram('xprop')
  if (!xprop) return null
  const read = (...args: string[]) =>
    promisify(execFile)(xprop, args, { timeout: 2000 }).then(
      ({ stdout }) => stdout.trimEnd(),
      () => '',
    )
  const windows = (await read('-root', '_NET_CLIENT_LIST')).match(/0x[\da-f]+/g) ?? []
  const owners = await Promise.all(windows.map((id) => read('-id', id, '_NET_WM_PID')))
  const own = windows[owners.findIndex((owner) => owner.endsWith(`= ${pid}`))]
  return own ? String(Number(own)) : null
}
