import { execFile } from 'node:child_process'
import { findProgram } from '../find-program.ts'

/** Program and arguments that show a dialog and print its answer. */
export type DialogCommand = readonly [program: string, ...args: string[]]

/** What a dialog belongs to. */
export interface DialogOwner {
  /** The window's number under X11. */
  readonly windowId?: string | null
  /** Takes the dialog away, as if it were cancelled. */
  readonly signal?: AbortSignal
}

/** How a dialog is asked of each system's program. */
export interface DialogForms {
  zenity(): string[]
  kdialog(): string[]
  apple(): DialogCommand
  windows(): DialogCommand
}

/** Null where there is no program for dialogs. */
export function dialogCommand(forms: DialogForms, { windowId }: DialogOwner): DialogCommand | null {
  // A script for Node that is called as zenity is: for tests, and for desktops that have dialogs of their own.
  const script = process.env['QUORVEL_DIALOG_SCRIPT']
  if (!script && process.platform === 'darwin') return forms.apple()
  if (!script && process.platform === 'win32') return forms.windows()
  const zenityArguments = [...forms.zenity(), ...(windowId ? ['--modal', `--attach=${windowId}`] : [])]
  if (script) return [process.execPath, script, ...zenityArguments]
  const zenity = findProgram('zenity')
  if (zenity) return [zenity, ...zenityArguments]
  const kdialog = findProgram('kdialog')
  return kdialog ? [kdialog, ...(windowId ? ['--attach', windowId] : []), ...forms.kdialog()] : null
}

/** For Linux, which may have none. */
export function hasDialogProgram(): boolean {
  return Boolean(process.env['QUORVEL_DIALOG_SCRIPT'] || findProgram('zenity') || findProgram('kdialog'))
}

/** zenity attaches its messages to a window, but not its file dialogs; those of macOS belong to another program. */
export function canFallBehind(): boolean {
  return process.platform === 'darwin' || Boolean(process.env['QUORVEL_DIALOG_SCRIPT'] || findProgram('zenity'))
}

/** What the program printed; null when it ended with a refusal, or was stopped. */
export function runForOutput([program, ...args]: DialogCommand, signal?: AbortSignal): Promise<string | null> {
  return new Promise((resolve, reject) => {
    // The paths of a long image sequence are many.
    execFile(program, args, { windowsHide: true, signal, maxBuffer: 2 ** 26 }, (error, output) => {
      if (!error) resolve(output.replace(/\r?\n$/, ''))
      else if (typeof error.code === 'string' && !signal?.aborted) reject(error)
      else resolve(null)
    })
  })
}

/** The X11 window of a process, which the browser doesn't tell. Null on other desktops, and without `xprop`. */
export async function findWindowOf(pid: number | undefined): Promise<string | null> {
  const xprop = process.platform === 'linux' && process.env['DISPLAY'] && findProgram('xprop')
  if (!xprop) return null
  const read = async (...args: string[]) => (await runForOutput([xprop, ...args], AbortSignal.timeout(2000))) ?? ''
  const windows = (await read('-root', '_NET_CLIENT_LIST')).match(/0x[\da-f]+/g) ?? []
  const owners = await Promise.all(windows.map((id) => read('-id', id, '_NET_WM_PID')))
  const own = windows[owners.findIndex((owner) => owner.endsWith(`= ${pid}`))]
  return own ? String(Number(own)) : null
}
