import path from 'node:path'

/** By its full path: a bare name would also be looked for in the working folder. */
export function windowsPowerShell(): string {
  const windows = process.env['SystemRoot'] ?? 'C:\\Windows'
  return path.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}
