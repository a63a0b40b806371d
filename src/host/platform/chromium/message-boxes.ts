/*
 * Shows error messages and yes-or-no questions in the system's own boxes. Both kinds build a
 * command for the platform and run it; the outcome of an error box is ignored, while that of a
 * question becomes a boolean in which every failure counts as no.
 */
import type { Question } from '../desktop-platform.ts'
import {
  appleScript,
  type DialogCommand,
  dialogCommand,
  type DialogOwner,
  runDialog,
  windowsDialog,
} from './dialog-programs.ts'

export async function showErrorBox(title: string, message: string, owner: DialogOwner = {}): Promise<void> {
  // Logged first, so that the message is still told when no dialog program exists or the box
  // fails.
  console.error(`${title}: ${message}`)
  const command = errorBoxCommand(title, message, owner)
  if (command) await runDialog(command, owner.signal).catch(() => {})
}

export function errorBoxCommand(title: string, message: string, owner: DialogOwner, platform = process.platform) {
  return dialogCommand(
    {
      zenity: () => ['--error', '--no-markup', `--title=${title}`, `--text=${message}`],
      kdialog: () => ['--title', title, '--error', message],
      apple: () => appleAlert('as critical', title, message),
      windows: () => windowsBox(title, message, 'OK', 'Error'),
    },
    owner,
    platform,
  )
}

/** True when the user agrees. Return refuses where the program allows that, and so does a dialog that can't be shown. */
export async function showQuestion(question: Question, owner: DialogOwner): Promise<boolean> {
  const command = questionCommand(question, owner)
  // Compared with null, not tested for truth: an empty answer is agreement too.
  return command !== null && (await runDialog(command, owner.signal).catch(() => null)) !== null
}

export function questionCommand(
  { title, message, yes, no }: Question,
  owner: DialogOwner,
  platform = process.platform,
): DialogCommand | null {
  // Button 1 is the refusing one, as `no` is passed before `yes`. Making it the cancel button lets
  // AppleScript end with error -128, which is taken as a refusal.
  const appleButtons = 'buttons {item 3 of argv, item 4 of argv} default button 1 cancel button 1'
  const labels = [`--ok-label=${yes}`, `--cancel-label=${no}`, '--default-cancel']
  return dialogCommand(
    {
      // zenity would otherwise read "<" and "&" in the message as markup.
      zenity: () => ['--question', '--no-markup', `--title=${title}`, `--text=${message}`, ...labels],
      kdialog: () => ['--title', title, '--yes-label', yes, '--no-label', no, '--warningyesno', message],
      apple: () => appleAlert(appleButtons, title, message, no, yes),
      // The labels aren't passed on, because this Windows box has fixed buttons.
      windows: () => windowsBox(title, message, 'YesNo', 'Warning'),
    },
    owner,
    platform,
  )
}

function appleAlert(options: string, ...texts: string[]): DialogCommand {
  return appleScript(`display alert (item 1 of argv) message (item 2 of argv) ${options}`, texts)
}

function windowsBox(title: string, message: string, buttons: 'OK' | 'YesNo', icon: string): DialogCommand {
  // 'Button2' makes No the default of a YesNo box. Title and message are only named as variables
  // here, so PowerShell never parses their text.
  const values = `$front, $env:QUORVEL_MESSAGE, $env:QUORVEL_TITLE, '${buttons}', '${icon}', 'Button2'`
  const script = `if ([System.Windows.Forms.MessageBox]::Show(${values}) -eq 'No') { exit 2 }`
  return windowsDialog(script, { QUORVEL_MESSAGE: message, QUORVEL_TITLE: title })
}
