/*
 * Asks the user for a file, a folder or a save path through the dialog program of the system. A
 * command is built for the platform and run, and the chosen path comes back, or null; for saving,
 * a missing extension is added first. Title, start and filter are the same everywhere, but each
 * builder words them for its program: switches for zenity and kdialog, AppleScript with arguments
 * for macOS, PowerShell with JSON in the environment for Windows.
 */
import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { FileDialog } from '../desktop-platform.ts'
import {
  appleScript,
  type DialogCommand,
  dialogCommand,
  type DialogOwner,
  runDialog,
  windowsDialog,
} from './dialog-programs.ts'

/** "open-several" answers a line for each file, and is shown on Linux alone. */
export type DialogKind = 'open' | 'open-several' | 'save' | 'folder'

/** Shows one of the system's own dialogs. Null when it's cancelled. */
export async function showFileDialog(kind: DialogKind, dialog: FileDialog, owner: DialogOwner): Promise<string | null> {
  const command = fileDialogCommand(kind, dialog, owner)
  if (!command) throw new Error('File dialogs need the program zenity or kdialog; install one of them.')
  const chosen = await runDialog(command, owner.signal)
  if (!chosen) return null
  const extension = kind === 'save' && dialog.filter ? `.${dialog.filter.extension}` : ''
  // Without a filter, or for any kind but saving, the extension is empty; every string ends with
  // that, so the choice goes back untouched.
  if (chosen.toLowerCase().endsWith(extension)) return chosen
  // With its extension the name may be that of another file, about which only the dialog can ask.
  const complete = chosen + extension
  // "/a/cut" becomes "/a/cut.qvel". If that exists, the dialog opens again with the full name
  // proposed, so that overwriting it is the user's decision.
  return existsSync(complete) ? showFileDialog(kind, { ...dialog, start: complete }, owner) : complete
}

export function fileDialogCommand(
  kind: DialogKind,
  dialog: FileDialog,
  owner: DialogOwner,
  platform = process.platform,
): DialogCommand | null {
  // The builders for macOS and Windows know no multiple choice, so there "open-several" lets the
  // user pick one file.
  const singleKind = kind === 'open-several' ? 'open' : kind
  return dialogCommand(
    {
      zenity: () => zenityArguments(kind, dialog),
      kdialog: () => kdeArguments(kind, dialog),
      apple: () => appleDialog(singleKind, dialog),
      windows: () => windowsFileDialog(singleKind, dialog),
    },
    owner,
    platform,
  )
}

function zenityArguments(kind: DialogKind, { title, start, filter }: FileDialog): string[] {
  // The separator at the end makes zenity start inside the folder: "/films" alone would select
  // "films" in its parent. When saving, the start may be a file name and stays as it is.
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
  // An absolute start wins over the home folder, while a bare name such as "cut.qvel" is placed in
  // it.
  return [
    '--title',
    title,
    ...options,
    start ? path.resolve(os.homedir(), start) : os.homedir(),
    ...(filter ? [`${filter.name} (${anyCase(filter.extension)})`] : []),
  ]
}

type SingleKind = Exclude<DialogKind, 'open-several'>

function appleDialog(kind: SingleKind, { title, start, filter }: FileDialog): DialogCommand {
  const folder = kind === 'save' ? path.dirname(start ?? '') : (start ?? '')
  // The dirname of a bare name, or of none, is ".", which exists but isn't absolute; hence both
  // tests before the home folder steps in.
  const place = existsSync(folder) && path.isAbsolute(folder) ? folder : os.homedir()
  const choose = {
    open: 'choose file with prompt (item 1 of argv) of type {item 3 of argv}',
    save: 'choose file name with prompt (item 1 of argv) default name (item 4 of argv)',
    folder: 'choose folder with prompt (item 1 of argv)',
  }[kind]
  const command = `return POSIX path of (${choose} default location (POSIX file (item 2 of argv)))`
  // The order is fixed by the "item n of argv" in the script. As arguments, the texts may hold
  // quotes without changing it.
  return appleScript(command, [title, place, filter?.extension ?? 'public.item', path.basename(start ?? '')])
}

function windowsFileDialog(kind: SingleKind, { title, start, filter }: FileDialog): DialogCommand {
  // "C:\Films\cut.qvel" gives the base "cut.qvel" and the dir "C:\Films". A bare name has no root,
  // and then no folder is proposed. The win32 variant parses this way on every host.
  const place = path.win32.parse(start ?? '')
  const type = { open: 'OpenFileDialog', save: 'SaveFileDialog', folder: 'FolderBrowserDialog' }[kind]
  // The keys must be property names of the .NET dialog, since the script assigns each of them to
  // it.
  const values = {
    ...(kind === 'folder' ? { Description: title, SelectedPath: start ?? '' } : { Title: title }),
    ...(kind === 'open' && { InitialDirectory: start ?? '' }),
    ...(kind === 'save' && {
      FileName: place.base,
      InitialDirectory: place.root ? place.dir : '',
    }),
    ...(filter && { Filter: `${filter.name}|*.${filter.extension}`, DefaultExt: filter.extension }),
  }
  // Exit code 2 stands for a cancelled dialog. UTF-8 output keeps letters in the path that the
  // console's code page may lack.
  const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
    $dialog = New-Object System.Windows.Forms.${type}
    $values = $env:QUORVEL_DIALOG | ConvertFrom-Json
    foreach ($value in $values.PSObject.Properties) { $dialog.($value.Name) = $value.Value }
    if ($dialog.ShowDialog($front) -ne 'OK') { exit 2 }
    $dialog.${kind === 'folder' ? 'SelectedPath' : 'FileName'}`
  return windowsDialog(script, { QUORVEL_DIALOG: JSON.stringify(values) })
}

/** "*.qvel" for dialogs that compare letter by letter: `*.[qQ][vV][eE][lL]`. */
function anyCase(extension: string): string {
  // Characters without case just appear twice, which does no harm: "mp4" gives `*.[mM][pP][44]`.
  return `*.${extension.replace(/./g, (letter) => `[${letter}${letter.toUpperCase()}]`)}`
}
