// What `npm start` and `npm test` need on a machine: packages, a browser and, for tests, a display. Only Node's own
// modules are imported here, because the packages may still be missing.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

/** Ends with one sentence for the person at the terminal. */
export function giveUp(sentence) {
  console.error(sentence)
  process.exit(1)
}

export function ensurePackages() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19))
    giveUp(`Quorvel needs Node 20.19 or newer; this is ${process.version}.`)
  const packagesOf = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const isInstalled = existsSync('node_modules/.package-lock.json')
  if (isInstalled && isComplete(packagesOf('node_modules/.package-lock.json'), packagesOf('package-lock.json'))) return
  console.log('Installing packages …')
  const [program, ...args] = npmCommand()
  // What is there already may be in use by a running editor: only add to it.
  const command = isInstalled ? ['install', '--no-save'] : ['ci']
  const { status, error } = spawnSync(program, [...args, ...command, '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: 'inherit',
  })
  if (error) giveUp(`The packages could not be installed: npm could not be started (${error.code}).`)
  if (status !== 0) giveUp('The packages could not be installed: see above what npm says.')
}

/** Beside Node, npm is a script; on Windows only the command line can start it. */
export function npmCommand({ npm_execpath: script } = process.env, platform = process.platform) {
  if (script) return [process.execPath, script]
  return platform === 'win32' ? ['cmd.exe', '/d', '/c', 'npm'] : ['npm']
}

/**
 * npm notes in node_modules what it installed. Newer entries in the lock file mean that something is missing, and packages
 * for another system that the folder was copied from there.
 */
export function isComplete(installed, wanted, { platform, arch } = process) {
  const isForAll = ({ os: systems, cpu, libc, optional }) => !systems && !cpu && !libc && !optional
  const isForHere = ({ os: systems = [platform], cpu = [arch] }) => systems.includes(platform) && cpu.includes(arch)
  const isThere = ([name, entry]) => !name || !isForAll(entry) || installed[name]?.version === entry.version
  return Object.entries(wanted).every(isThere) && Object.values(installed).every(isForHere)
}

/** Finds or installs a browser, and names it in CHROMIUM for everything that is started from here. */
export function ensureBrowser() {
  const given = process.env.CHROMIUM
  if (given && !isFile(given)) giveUp(`CHROMIUM names ${given}, which does not exist.`)
  const browser = given ?? findBrowser() ?? (installDebianPackages('chromium') ? findBrowser() : undefined)
  if (!browser) giveUp('Quorvel needs Chromium, Google Chrome or Microsoft Edge; install one, or name it in CHROMIUM.')
  process.env.CHROMIUM = browser
}

/** File dialogs are those of the desktop, which one of two programs shows. Without them only the dialogs are missing. */
export function ensureDialogs() {
  if (process.platform === 'linux' && !onPath('zenity') && !onPath('kdialog')) installDebianPackages('zenity')
}

/** Whether this command is there after trying to install its package. */
export function ensureCommand(command, debianPackage) {
  return Boolean(onPath(command) ?? (installDebianPackages(debianPackage) && onPath(command)))
}

function findBrowser() {
  if (process.platform === 'darwin') {
    const names = ['Google Chrome', 'Chromium', 'Microsoft Edge']
    const folders = ['/Applications', path.join(os.homedir(), 'Applications')]
    return firstFile(
      folders,
      names.map((name) => `${name}.app/Contents/MacOS/${name}`),
    )
  }
  if (process.platform === 'win32') {
    const { LOCALAPPDATA, PROGRAMFILES, 'PROGRAMFILES(X86)': programs86 } = process.env
    const places = [
      'Google/Chrome/Application/chrome',
      'Chromium/Application/chrome',
      'Microsoft/Edge/Application/msedge',
    ]
    return firstFile(
      [LOCALAPPDATA, PROGRAMFILES, programs86].filter(Boolean),
      places.map((place) => `${place}.exe`),
    )
  }
  const names = [
    'google-chrome-stable',
    'google-chrome',
    'chromium',
    'chromium-browser',
    'microsoft-edge-stable',
    'microsoft-edge',
  ]
  return names.map(onPath).find(Boolean)
}

function firstFile(folders, names) {
  return names.flatMap((name) => folders.map((folder) => path.join(folder, name))).find(isFile)
}

function onPath(command) {
  const folders = (process.env.PATH ?? '').split(path.delimiter)
  return [...folders, '/snap/bin']
    .map((folder) => path.join(folder, command))
    .find((file) => {
      try {
        accessSync(file, constants.X_OK)
        return isFile(file)
      } catch {
        return false
      }
    })
}

function isFile(file) {
  return statSync(file, { throwIfNoEntry: false })?.isFile() ?? false
}

/** Only where it can be done without a question: on Debian and its relatives, as root. */
function installDebianPackages(...names) {
  if (process.platform !== 'linux' || process.getuid() !== 0 || !existsSync('/usr/bin/apt-get')) return false
  console.log(`Installing ${names.join(' and ')} …`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0
  return run('update', '-qq') && run('install', '-y', '-qq', ...names)
}
