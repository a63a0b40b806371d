import path from 'node:path'

/** By its full path: a bare name would also be looked for in the working folder. */
export function windowsPowerShell(): string {
  const windows = process.env['SystemRoot'] ?? 'C:\\Windows'
  return path.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}

/** Arguments that run a script. */
export function scriptArguments(script: string): string[] {
  const stopping = `$ErrorActionPreference = 'Stop'\n${script}`
  return ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(stopping, 'utf16le').toString('base64')]
}

/** A text as a value in a script, written so that nothing in it is read as a command. */
export function textValue(text: string): string {
  return `([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(text).toString('base64')}')))`
}
