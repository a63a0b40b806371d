import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { scriptArguments, textValue, windowsPowerShell } from '../windows-powershell.ts'
import type { FileDialog } from '../desktop-platform.ts'
import { type DialogCommand, dialogCommand, type DialogOwner, runForOutput } from './dialog-programs.ts'

/** "open-several" answers a line for each file, and is shown on Linux alone. */
export type DialogKind = 'open' | 'open-several' | 'save' | 'folder'

/** Shows one of the system's own dialogs. Null when it's cancelled. */
export async function showFileDialog(kind: DialogKind, dialog: FileDialog, owner: DialogOwner): Promise<string | null> {
  const singleKind = kind === 'open-several' ? 'open' : kind
  const command = dialogCommand(
    {
      zenity: () => zenityArguments(kind, dialog),
      kdialog: () => kdeArguments(kind, dialog),
      apple: () => appleDialog(singleKind, dialog),
      windows: () => windowsDialog(singleKind, dialog),
    },
    owner,
  )
  if (!command) throw new Error('File dialogs need the program zenity or kdialog; install one of them.')
  const chosen = await runForOutput(command, owner.signal)
  if (!chosen) return null
  const extension = kind === 'save' && dialog.filter ? `.${dialog.filter.extension}` : ''
  if (chosen.toLowerCase().endsWith(extension)) return chosen
  // With its extension the name may be that of another file, about which only the dialog can ask.
  const complete = chosen + extension
  return existsSync(complete) ? showFileDialog(kind, { ...dialog, start: complete }, owner) : complete
}

function zenityArguments(kind: DialogKind, { title, start, filter }: FileDialog): string[] {
  const folderStart = kind === 'save' ? start : start && `${start}${path.sep}`
  const options = {
    open: [],
    'open-several': ['--multiple', '--separator=\n'],
    save: ['--save', '--confirm-overwrite'],
    folder: ['--directory'],
  }[kind]
  return [
    '--file-selection',
    `--title=${title}`,
    ...options,
    ...(folderStart ? [`--filename=${folderStart}`] : []),
    ...(filter ? [`--file-filter=${filter.name} | ${anyCase(filter.extension)}`] : []),
  ]
}

function kdeArguments(kind: DialogKind, { title, start, filter }: FileDialog): string[] {
  const options = {
    open: ['--getopenfilename'],
    'open-several': ['--multiple', '--separate-output', '--getopenfilename'],
    save: ['--getsavefilename'],
    folder: ['--getexistingdirectory'],
  }[kind]
  return [
    '--title',
    title,
    ...options,
    start ? path.resolve(os.homedir(), start) : os.homedir(),
    ...(filter ? [`${filter.name} (${anyCase(filter.extension)})`] : []),
  ]
}

type SingleKind = Exclude<DialogKind, 'open-several'>

/** The texts are handed over as arguments, never as part of the script. */
function appleDialog(kind: SingleKind, { title, start, filter }: FileDialog): DialogCommand {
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

function windowsDialog(kind: SingleKind, { title, start, filter }: FileDialog): DialogCommand {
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

/** "*.qvel" for dialogs that compare letter by letter: `*.[qQ][vV][eE][lL]`. */
function anyCase(extension: string): string {
  return `*.${extension.replace(/./g, (letter) => `[${letter}${letter.toUpperCase()}]`)}`
}
