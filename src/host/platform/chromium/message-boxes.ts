import type { Question } from '../desktop-platform.ts'
import { scriptArguments, textValue, windowsPowerShell } from '../windows-powershell.ts'
import { type DialogCommand, dialogCommand, type DialogOwner, runForOutput } from './dialog-programs.ts'

export async function showErrorBox(title: string, message: string, owner: DialogOwner = {}): Promise<void> {
  console.error(`${title}: ${message}`)
  const command = dialogCommand(
    {
      zenity: () => ['--error', '--no-markup', `--title=${title}`, `--text=${message}`],
      kdialog: () => ['--title', title, '--error', message],
      apple: () => appleAlert('as critical', title, message),
      windows: () => windowsBox(title, message, 'OK', 'Error'),
    },
    owner,
  )
  if (command) await runForOutput(command, owner.signal).catch(() => {})
}

/** True when the user agrees. Return refuses where the program allows that, and so does a dialog that can't be shown. */
export async function showQuestion({ title, message, yes, no }: Question, owner: DialogOwner): Promise<boolean> {
  const appleButtons = 'buttons {item 3 of argv, item 4 of argv} cancel button 1'
  const labels = [`--ok-label=${yes}`, `--cancel-label=${no}`, '--default-cancel']
  const command = dialogCommand(
    {
      zenity: () => ['--question', '--no-markup', `--title=${title}`, `--text=${message}`, ...labels],
      kdialog: () => ['--title', title, '--yes-label', yes, '--no-label', no, '--warningyesno', message],
      apple: () => appleAlert(appleButtons, title, message, no, yes),
      windows: () => windowsBox(title, message, 'YesNo', 'Warning'),
    },
    owner,
  )
  return command !== null && (await runForOutput(command, owner.signal).catch(() => null)) !== null
}

/** The texts are handed over as arguments, never as part of the script. */
function appleAlert(options: string, ...texts: string[]): DialogCommand {
  const alert = `display alert (item 1 of argv) message (item 2 of argv) ${options}`
  return ['osascript', '-e', `on run argv\n${alert}\nend run`, ...texts]
}

function windowsBox(title: string, message: string, buttons: 'OK' | 'YesNo', icon: string): DialogCommand {
  const script = `Add-Type -AssemblyName System.Windows.Forms
    $front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
    $answer = [System.Windows.Forms.MessageBox]::Show($front, ${textValue(message)}, ${textValue(title)}, '${buttons}', '${icon}', 'Button2')
    if ($answer -eq 'No') { exit 1 }`
  return [windowsPowerShell(), ...scriptArguments(script)]
}
