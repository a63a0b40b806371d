import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findProgram } from '../find-program.ts'
import { scriptArguments, textValue, windowsPowerShell } from '../windows-powershell.ts'
import type { FileDialog } from '../desktop-platform.ts'

type DialogKind = 'open' | 'save' | 'folder'
/** Program and arguments that show a dialog and print the chosen path. */
type DialogCommand = readonly [program: string, ...args: string[]]

/** Shows one of the system's own dialogs. Null when it's cancelled. */
export async function showFileDialog(kind: DialogKind, dialog: FileDialog): Promise<string | null> {
  const [program, ...args] = dialogCommand(kind, dialog)
  const { code, output } = await run(program, args)
  const chosen = output.replace(/\r?\n$/, '')
  if (code !== 0 || !chosen) return null
  const extension = kind === 'save' && dialog.filter ? `.${dialog.filter.extension}` : ''
  if (chosen.toLowerCase().endsWith(extension)) return chosen
  // With its extension the name may be that of another file, about which only the dialog can ask.
  const complete = chosen + extension
  return existsSync(complete) ? showFileDialog(kind, { ...dialog, start: complete }) : complete
}

export async function showErrorBox(title: string, message: string): Promise<void> {
  console.error(`${title}: ${message}`)
  const command = errorCommand(title, message)
  if (command) await run(command[0], command.slice(1)).catch(() => {})
}

function dialogCommand(kind: DialogKind, dialog: FileDialog): DialogCommand {
  if (process.platform === 'darwin') return appleDialog(kind, dialog)
  if (process.platform === 'win32') return windowsDialog(kind, dialog)
  const zenity = findProgram('zenity')
  if (zenity) return zenityDialog(zenity, kind, dialog)
  const kdialog = findProgram('kdialog')
  if (kdialog) return kdeDialog(kdialog, kind, dialog)
  throw new Error('File dialogs need the program zenity or kdialog; install one of them.')
}

function zenityDialog(program: string, kind: DialogKind, { title, start, filter }: FileDialog): DialogCommand {
  const folderStart = kind === 'save' ? start : start && `${start}${path.sep}`
  return [
    program,
    '--file-selection',
    `--title=${title}`,
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(folderStart ? [`--filename=${folderStart}`] : []),
    ...(filter ? [`--file-filter=${filter.name} | ${anyCase(filter.extension)}`] : []),
  ]
}

function kdeDialog(program: string, kind: DialogKind, { title, start, filter }: FileDialog): DialogCommand {
  const option = { open: '--getopenfilename', save: '--getsavefilename', folder: '--getexistingdirectory' }[kind]
  return [
    program,
    '--title',
    title,
    option,
    start ? path.resolve(os.homedir(), start) : os.homedir(),
    ...(filter ? [`${filter.name} (${anyCase(filter.extension)})`] : []),
  ]
}

/** The texts are handed over as arguments, never as part of the script. */
function appleDialog(kind: DialogKind, { title, start, filter }: FileDialog): DialogCommand {
  const folder = kind === 'save' ? path.dirname(start ?? '') : (start ?? '')
  const place = existsSync(folder) && path.isAbsolute(folder) ? folder : os.homedir()
  const choose = {
    open: 'choose file with prompt (item 1 of argv) of type {item 3 of argv}',
    save: 'choose file name with prompt (item 1 of argv) default name (item 4 of argv)',
    folder: 'choose folder with prompt (item 1 of argv)',
  }[kind]
  const script = `on run argv
    return POSIX path of (${choose} default location (POSIX file (item 2 of argv)))
  end run`
  return ['osascript', '-e', script, title, place, filter?.extension ?? 'public.item', path.basename(start ?? '')]
}

function windowsDialog(kind: DialogKind, { title, start, filter }: FileDialog): DialogCommand {
  const type = { open: 'OpenFileDialog', save: 'SaveFileDialog', folder: 'FolderBrowserDialog' }[kind]
  const isAbsolute = path.isAbsolute(start ?? '')
  const values = {
    ...(kind === 'folder' ? { Description: title, SelectedPath: start ?? '' } : { Title: title }),
    ...(kind === 'open' && { InitialDirectory: start ?? '' }),
    ...(kind === 'save' && {
      FileName: path.basename(start ?? ''),
      InitialDirectory: isAbsolute ? path.dirname(start ?? '') : '',
    }),
    ...(filter && { Filter: `${filter.name}|*.${filter.extension}`, DefaultExt: filter.extension }),
  }
  const script = `
    Add-Type -AssemblyName System.Windows.Forms
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    $values = ${textValue(JSON.stringify(values))} | ConvertFrom-Json
    $dialog = New-Object System.Windows.Forms.${type}
    foreach ($value in $values.PSObject.Properties) { $dialog.($value.Name) = $value.Value }
    $front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
    if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.${kind === 'folder' ? 'SelectedPath' : 'FileName'} } else { exit 1 }`
  return [windowsPowerShell(), ...scriptArguments(script)]
}

function errorCommand(title: string, message: string): DialogCommand | null {
  if (process.platform === 'darwin') {
    const script = 'on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv) as critical\nend run'
    return ['osascript', '-e', script, title, message]
  }
  if (process.platform === 'win32') {
    const script = `Add-Type -AssemblyName System.Windows.Forms
      [System.Windows.Forms.MessageBox]::Show(${textValue(message)}, ${textValue(title)}, 'OK', 'Error')`
    return [windowsPowerShell(), ...scriptArguments(script)]
  }
  const zenity = findProgram('zenity')
  if (zenity) return [zenity, '--error', '--no-markup', `--title=${title}`, `--text=${message}`]
  const kdialog = findProgram('kdialog')
  return kdialog ? [kdialog, '--title', title, '--error', message] : null
}

/** "*.qvel" for dialogs that compare letter by letter: `*.[qQ][vV][eE][lL]`. */
function anyCase(extension: string): string {
  return `*.${extension.replace(/./g, (letter) => `[${letter}${letter.toUpperCase()}]`)}`
}

function run(program: string, args: readonly string[]): Promise<{ code: number; output: string }> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { windowsHide: true }, (error, output) => {
      if (error && typeof error.code !== 'number') reject(error)
      else resolve({ code: error ? Number(error.code) : 0, output })
    })
  })
}
