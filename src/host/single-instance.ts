import { createHash } from 'node:crypto'
import { mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { APP_NAME } from '../bridge/app-config.ts'
import { errorCode } from './files/busy-retry.ts'
import { unusableFolder } from './user-folders.ts'

/** What a further start of the application was given. */
export interface LaunchRequest {
  /** The arguments after the program's own name. */
  readonly args: readonly string[]
  readonly workingFolder: string
}

export interface InstanceLock {
  release(): void
}

const HANDOVER_BUDGET_MS = 5000
/** How often a running instance may say nothing for so long. */
const MOST_SILENCES = 4
const TAKEOVER_BUDGET_MS = 10_000

/**
 * Makes this process the user's one instance and answers the lock. When another already runs, it's given the request, and
 * the answer is null. Fails with a sentence when that one doesn't answer, and when the user folder can't be written.
 */
export async function becomeOnlyInstance(
  userData: string,
  request: LaunchRequest,
  onFurtherLaunch: (request: LaunchRequest) => void,
): Promise<InstanceLock | null> {
  const address = lockAddress(userData)
  try {
    mkdirSync(userData, { recursive: true })
    for (let silences = 0; silences < MOST_SILENCES;) {
      const outcome = await handOver(address, request)
      if (outcome === 'taken') return null
      if (outcome === 'silent') silences++
      const server = await takeOver(userData, address, onFurtherLaunch)
      if (server) return { release: () => server.close() }
      await wait(50)
    }
  } catch (cause) {
    throw unusableFolder(userData, cause)
  }
  const advice = 'If it was suspended in a terminal (Ctrl+Z), type “fg” there; otherwise end it and start again.'
  throw new Error(`${APP_NAME} is already open, but does not answer. ${advice}`)
}

function lockAddress(userData: string): string {
  const name = `quorvel-${createHash('sha256').update(userData).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const own = path.join(userData, 'instance.sock')
  // Systems allow about a hundred characters for the path of a socket.
  return own.length < 100 ? own : path.join(os.tmpdir(), `${name}.sock`)
}

/**
 * Gives the request to a running instance, unless there is none or it's ending. A line break ends it: the pipes of Windows
 * can't be closed in one direction alone.
 */
function handOver(address: string, request: LaunchRequest): Promise<'taken' | 'silent' | 'absent'> {
  return new Promise((resolve) => {
    const socket = connect(address)
    socket.setTimeout(HANDOVER_BUDGET_MS, () => {
      resolve('silent')
      socket.destroy()
    })
    socket.once('connect', () => socket.write(`${JSON.stringify(request)}\n`))
    socket.once('data', () => {
      resolve('taken')
      socket.destroy()
    })
    socket.once('error', () => resolve('absent'))
    socket.once('close', () => resolve('absent'))
  })
}

/**
 * Whatever lies in the socket's place and isn't answered is cleared away, as what a crash has left. Only one process at a
 * time may put its own there.
 */
async function takeOver(userData: string, address: string, onFurtherLaunch: (request: LaunchRequest) => void) {
  const turn = path.join(userData, 'instance.turn')
  try {
    mkdirSync(turn)
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
    const since = statSync(turn, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
    // It lies in the future when the clock was set back.
    if (Math.abs(Date.now() - since) > TAKEOVER_BUDGET_MS) rmSync(turn, { recursive: true, force: true })
    return null
  }
  try {
    if (await isAnswered(address)) return null
    if (process.platform !== 'win32') rmSync(address, { recursive: true, force: true })
    return await listen(address, onFurtherLaunch)
  } finally {
    rmdirSync(turn)
  }
}

function isAnswered(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address)
    socket.once('connect', () => {
      socket.destroy()
      resolve(true)
    })
    socket.once('error', () => resolve(false))
  })
}

function listen(address: string, onFurtherLaunch: (request: LaunchRequest) => void): Promise<Server | null> {
  const server = createServer((socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', (part: string) => {
      text += part
      if (!text.endsWith('\n')) return
      // An instance that ends takes nothing more; without an answer the other start becomes the one.
      if (!server.listening) return socket.destroy()
      // A start that has given up meanwhile has told its user so, or asks again.
      socket.write('taken', (error) => !error && onFurtherLaunch(JSON.parse(text) as LaunchRequest))
    })
  })
  return new Promise((resolve, reject) => {
    server.once('error', (error) => (errorCode(error) === 'EADDRINUSE' ? resolve(null) : reject(error)))
    server.listen(address, () => resolve(server))
  })
}
