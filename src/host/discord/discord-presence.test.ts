/*
 * Runs the presence against a local server that plays Discord's part. Each test gets its own
 * folder, server and presence; `received` gathers the frames the server gets, and `log` what the
 * presence reports. Since both fill up in their own time, the tests poll until the expected count
 * is reached. The last test needs no connection and only counts paths.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { decodeFrames, encodeFrame, ipcPaths, type DiscordFrame } from './discord-frames.ts'
import { DiscordPresence } from './discord-presence.ts'

let folder: string
let server: Server
let presence: DiscordPresence
let socket: Socket
let received: DiscordFrame[]
let log: string[]

beforeEach(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'discord-'))
  received = []
  log = []
  server = createServer((connected) => {
    socket = connected
    connected.on('error', () => {})
    connected.on('data', (bytes) => received.push(...decodeFrames(bytes).frames))
  })
  // Pipes on Windows lie outside the file system; the folder lends only its unique name.
  const place = process.platform === 'win32' ? `\\\\.\\pipe\\${path.basename(folder)}` : folder
  const endpoint = path.join(place, 'discord-ipc-1')
  await new Promise<void>((resolve) => server.listen(endpoint, resolve))
  // Nobody listens at the first path, so a connection also proves that the search goes on to the
  // second.
  const paths = [path.join(place, 'discord-ipc-0'), endpoint]
  presence = new DiscordPresence({ clientId: '42', paths, onLog: (message) => void log.push(message) })
})
afterEach(() => {
  presence.stop()
  server.close()
  rmSync(folder, { recursive: true })
})

/**
 * Counts all frames since the test began, not just new ones.
 */
const sent = (count: number) => vi.waitFor(() => expect(received).toHaveLength(count))

it('publishes what the user does, and takes it away at the end', async () => {
  presence.start()
  await sent(1)
  expect(received[0]).toEqual({ op: 0, data: { v: 1, client_id: '42' } })
  // A ping, sent before the connection is ready; the same data must come back as a pong.
  socket.write(encodeFrame(3, { still: 'there' }))
  await sent(2)
  expect(received[1]).toEqual({ op: 4, data: { still: 'there' } })
  const ready = encodeFrame(1, { cmd: 'DISPATCH', evt: 'READY' })
  // Cut after the 8 bytes of the header and 3 of the body, so that the frame may arrive in two
  // pieces.
  socket.write(ready.subarray(0, 11))
  socket.write(ready.subarray(11))
  await sent(3)
  expect(received[2]!.data).toMatchObject({
    cmd: 'SET_ACTIVITY',
    args: { pid: process.pid, activity: { details: 'Cooking an animation' } },
  })
  presence.stop()
  await sent(4)
  expect(received[3]!.data).toMatchObject({ args: { pid: process.pid } })
  expect(received[3]!.data).not.toHaveProperty('args.activity')
})

it('gives up a connection that breaks the rules, and says so once', async () => {
  presence.start()
  await sent(1)
  const frame = encodeFrame(1, {})
  // One byte above the limit of 64 × 1024 = 65,536.
  frame.writeInt32LE(65_537, 4)
  socket.write(frame)
  // The first message is the reason for the end, the second comes because no further path is left
  // to try.
  await vi.waitFor(() => expect(log).toHaveLength(2))
  expect(log[0]).toBe('Discord IPC protocol error: Invalid Discord IPC frame length')
  expect(log[1]).toContain('Retrying in 15 seconds.')
})

it('looks into each folder once', () => {
  // '/a' counts once and '/tmp' is added: 2 folders × 40 paths.
  expect(ipcPaths('linux', { TMP: '/a', TEMP: '/a' })).toHaveLength(80)
  expect(ipcPaths('linux', { XDG_RUNTIME_DIR: '/tmp' })).toHaveLength(40)
  expect(ipcPaths('win32', {})[9]).toBe('\\\\?\\pipe\\discord-ipc-9')
})
