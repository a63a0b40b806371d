import path from 'node:path'

/** A program with its arguments, and what it finds in its environment besides the host's own. */
export interface ProgramCall {
  readonly program: string
  readonly args: readonly string[]
  readonly env?: Readonly<Record<string, string>>
}

/** By its full path: a bare name would also be looked for in the working folder. */
export function windowsPowerShell(): string {
  const windows = process.env['SystemRoot'] ?? 'C:\\Windows'
  return path.win32.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}

/**
 * Runs a script with texts that it reads from its environment, where nothing in them can pass for a command. The script
 * itself stays readable, because virus scanners stop encoded ones.
 */
export function powerShellCall(script: string, texts: Readonly<Record<string, string>>): ProgramCall {
  const args = ['-NoProfile', '-STA', '-Command', `$ErrorActionPreference = 'Stop'\n${script}`]
  return { program: windowsPowerShell(), args, env: texts }
}
