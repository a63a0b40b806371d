/*
 * Checks the commands by which dialogs, files, links and the browser are started on each system.
 * Most tests pass a platform name and compare program, arguments and environment, so that they run
 * on any machine without showing anything. The last ones start real processes: a shell script in
 * place of the browser, and Node in place of a dialog program.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, it, vi } from 'vitest'
import type { WindowOptions } from '../desktop-platform.ts'
import type { ProgramCall } from '../windows-powershell.ts'
import { browserSwitches } from './browser-process.ts'
import { ChromiumPlatform } from './chromium-platform.ts'
import { runDialog } from './dialog-programs.ts'
import { fileDialogCommand } from './file-dialogs.ts'
import { errorBoxCommand, questionCommand } from './message-boxes.ts'
import { openCall, revealCall, strayPageCall } from './system-opener.ts'

const filter = { name: 'Quorvel Project', extension: 'qvel' }
/**
 * The apostrophe and the "$(...)" would break a script, or be run by it, if the text were pasted
 * into it.
 */
const question = { title: 'Hangs', message: "It's $(silent)", yes: 'End', no: 'Wait' }
/**
 * Must be a folder that exists, since the macOS dialog falls back to the home folder for any
 * other.
 */
const folder = os.tmpdir()

/** The lines of a script that tell one call from another. */
const linesOf = (call: ProgramCall | null, part: RegExp) =>
  call?.args.flatMap((text) => text.split('\n').filter((line) => part.test(line))).map((line) => line.trim())

it('asks macOS for dialogs that come to the front, with all texts as arguments', () => {
  // Drops the leading "-e", which leaves the script and then its arguments.
  const ask = (kind: 'open' | 'save' | 'folder', start: string) =>
    fileDialogCommand(kind, { title: 'A "title"', start, filter }, {}, 'darwin')?.args.slice(1)
  const script = (command: string) => `on run argv\nactivate\n${command}\nend run`
  expect(ask('open', folder)).toEqual([
    script(
      'return POSIX path of (choose file with prompt (item 1 of argv) of type {item 3 of argv} default location (POSIX file (item 2 of argv)))',
    ),
    ...['A "title"', folder, 'qvel', path.basename(folder)],
  ])
  // The path is split: its folder is where the dialog starts, and "cut.qvel" is the proposed name.
  expect(ask('save', `${folder}/cut.qvel`)?.slice(1)).toEqual(['A "title"', folder, 'qvel', 'cut.qvel'])
  expect(questionCommand(question, {}, 'darwin')).toEqual({
    program: 'osascript',
    args: [
      '-e',
      script(
        'display alert (item 1 of argv) message (item 2 of argv) buttons {item 3 of argv, item 4 of argv} default button 1 cancel button 1',
      ),
      ...['Hangs', "It's $(silent)", 'Wait', 'End'],
    ],
    refusal: '(-128)',
  })
})

it('asks Windows by readable scripts, with all texts in the environment', () => {
  // The path is taken apart by Windows rules on whatever system the test runs.
  const save = fileDialogCommand('save', { title: "It's", start: 'C:\\Films\\cut.qvel', filter }, {}, 'win32')
  expect(save?.program).toMatch(/^C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe$/i)
  expect(save?.args.slice(0, 3)).toEqual(['-NoProfile', '-STA', '-Command'])
  expect(linesOf(save, /New-Object|ShowDialog|FileName/)).toEqual([
    '$front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }',
    '$dialog = New-Object System.Windows.Forms.SaveFileDialog',
    "if ($dialog.ShowDialog($front) -ne 'OK') { exit 2 }",
    '$dialog.FileName',
  ])
  expect(JSON.parse(save?.env?.['QUORVEL_DIALOG'] ?? '')).toEqual({
    Title: "It's",
    FileName: 'cut.qvel',
    InitialDirectory: 'C:\\Films',
    Filter: 'Quorvel Project|*.qvel',
    DefaultExt: 'qvel',
  })
  const box = questionCommand(question, {}, 'win32')
  expect(box?.env).toEqual({ QUORVEL_TITLE: 'Hangs', QUORVEL_MESSAGE: "It's $(silent)" })
  expect(linesOf(box, /MessageBox/)).toEqual([
    "if ([System.Windows.Forms.MessageBox]::Show($front, $env:QUORVEL_MESSAGE, $env:QUORVEL_TITLE, 'YesNo', 'Warning', 'Button2') -eq 'No') { exit 2 }",
  ])
  expect(linesOf(errorBoxCommand('A', 'B', {}, 'win32'), /MessageBox/)?.[0]).toContain("'OK', 'Error'")
})

it('opens files, folders and addresses by the program of each system', () => {
  // Flattens a call to the program's bare name, its arguments and the values of its environment.
  // The Windows basename splits at both kinds of slash, so the system folder doesn't matter.
  const words = ({ program, args, env }: ProgramCall) => [
    path.win32.basename(program),
    ...args,
    ...Object.values(env ?? {}),
  ]
  const powerShell = ['powershell.exe', '-NoProfile', '-STA', '-Command']
  const script = (command: string) => `$ErrorActionPreference = 'Stop'\n${command} $env:QUORVEL_TARGET`
  expect(words(openCall('/a b.mp4', 'darwin'))).toEqual(['open', '/a b.mp4'])
  expect(words(revealCall('/a b.mp4', 'darwin'))).toEqual(['open', '-R', '/a b.mp4'])
  // PowerShell would read "[1]" as a wildcard; -LiteralPath takes it as it stands.
  expect(words(openCall('C:\\a [1].mp4', 'win32'))).toEqual([
    ...powerShell,
    script('Invoke-Item -LiteralPath'),
    'C:\\a [1].mp4',
  ])
  expect(words(openCall('https://a.b/?c&d', 'win32'))).toEqual([
    ...powerShell,
    script('Start-Process -FilePath'),
    'https://a.b/?c&d',
  ])
  // The quotes keep the comma in the path from being read as the start of another Explorer option.
  expect(words(revealCall('C:\\a, b.mp4', 'win32'))).toEqual(['explorer.exe', '/select,"C:\\a, b.mp4"'])
})

it("passes links and new windows that macOS sends to the editor's browser on to the user's own", () => {
  const pass = (address: string, platform: NodeJS.Platform = 'darwin') => strayPageCall(address, '/Chrome', platform)
  expect(pass('https://a.b/c')).toEqual({ program: '/Chrome', args: ['https://a.b/c'] })
  // A new tab has no address to pass on, so the browser is started without arguments.
  expect(pass('chrome://newtab/')).toEqual({ program: '/Chrome', args: [] })
  // Other internal pages are not passed on, and outside macOS nothing is.
  expect([pass('devtools://a'), pass('https://a.b/c', 'linux')]).toEqual([null, null])
})

it('starts the browser so that it keeps its pipes and asks for no keyring', () => {
  const launch = { address: 'http://a.b/', origin: 'http://a.b', port: 1, executable: '', profile: '/p' }
  const switches = (platform: NodeJS.Platform) =>
    browserSwitches({ ...launch, softwareRendering: false, extraSwitches: [] }, platform)
  const special = [
    '--password-store=basic',
    '--use-mock-keychain',
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
  ]
  // Each system gets its own switches and none of the others': the first on Linux, the second on
  // macOS, the last two on Windows.
  expect(
    (['linux', 'darwin', 'win32'] as const).map((platform) =>
      special.filter((one) => switches(platform).includes(one)),
    ),
  ).toEqual([[special[0]], [special[1]], special.slice(2)])
})

it.skipIf(process.platform === 'win32').each([
  ['ends at once without a fault', 0, 2],
  ['fails', 1, 1],
])('opens a browser that %s, and then says what to try', async (_case, code, starts) => {
  const profile = mkdtempSync(path.join(os.tmpdir(), 'browser-'))
  const executable = path.join(profile, 'browser')
  // Each start appends a line to a file, which is how the test counts them. The variable is part
  // of the line, so it reads just "start" only if the layer was taken out of the environment.
  writeFileSync(executable, `#!/bin/sh\necho "start$__COMPAT_LAYER" >> '${profile}/starts'\nexit ${code}\n`)
  // In that layer a browser would start itself anew, without the pipes.
  vi.stubEnv('__COMPAT_LAYER', 'RunAsInvoker')
  chmodSync(executable, 0o700)
  const options = { address: 'http://a.b/', origin: 'http://a.b', port: 1, softwareRendering: false } as WindowOptions
  const opening = new ChromiumPlatform({ executable, profile, extraSwitches: [] }).openWindow(options)
  await expect(opening).rejects.toThrow('name another browser in CHROMIUM')
  // A browser that ends with code 0 is started a second time; one that ends with code 1 is given
  // up after the first.
  expect(readFileSync(path.join(profile, 'starts'), 'utf8')).toBe('start\n'.repeat(starts))
  vi.unstubAllEnvs()
  rmSync(profile, { recursive: true })
})

it.each([
  ['a path', 'console.log(process.env.TEXT)', 2, '/a b'],
  ['a refusal by exit code', 'process.exit(2)', 2, null],
  ['a refusal by what is printed', 'console.error("User cancelled. (-128)"); process.exit(1)', '(-128)', null],
])('takes %s for the answer of a dialog', async (_answer, script, refusal, expected) => {
  // A number as refusal is compared with the exit code, a text is looked for in what the program
  // prints. The path comes back without the line break that console.log adds.
  const command = { program: process.execPath, args: ['-e', script], env: { TEXT: '/a b' }, refusal }
  expect(await runDialog(command)).toBe(expected)
})

it('tells why a dialog could not be shown', async () => {
  const script = 'console.error("This script is blocked."); process.exit(1)'
  // The script ends with 1 while the refusal is 2, so this is a failure and not a cancelled
  // dialog; what it printed becomes part of the error.
  const showing = (program: string) => runDialog({ program, args: ['-e', script], refusal: 2 })
  await expect(showing(process.execPath)).rejects.toThrow(
    'The system could not show the dialog. This script is blocked.',
  )
  // Here no process comes into being, and the error of the start itself is passed on.
  await expect(showing('/no/such/program')).rejects.toThrow('ENOENT')
})
