/*
 * Runs a real PageServer on the loopback interface over a temporary folder of pages and talks to
 * it by plain HTTP. The setup enters by ticket once and keeps the cookie, which `get` sends unless
 * a test gives other headers. The last test starts a new session, after which that cookie is
 * refused, so tests that need it must come before.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request, type IncomingMessage } from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { EDITOR_ORIGIN } from '../../bridge/app-config.ts'
import { isEditorUrl } from './editor-url.ts'
import { PageServer } from './page-server.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'pages-'))
/**
 * The root is one level below the temporary folder, so that private.txt can lie just outside it.
 */
const root = path.join(folder, 'page')
const server = new PageServer({ root, origin: EDITOR_ORIGIN })
let cookie = ''

beforeAll(async () => {
  mkdirSync(path.join(root, 'help'), { recursive: true })
  writeFileSync(path.join(root, 'index.html'), '<script nonce="NONCE-OF-THIS-START">')
  writeFileSync(path.join(root, 'help/index.html'), 'help')
  writeFileSync(path.join(folder, 'private.txt'), 'private')
  await server.listen()
  const { headers } = await get(server.enterAddress().slice(EDITOR_ORIGIN.length), {})
  // Keeps the name and value alone; the attributes after the semicolon don't belong in a request.
  cookie = headers['set-cookie']![0]!.split(';')[0]!
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

async function get(target: string, headers: Record<string, string> = { cookie }) {
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    // The connection goes to the loopback address, while the host header carries the name that the
    // guard expects. Given headers replace the default cookie, so `{}` means a request without
    // one.
    const all = { host: 'quorvel.localhost', ...headers }
    request({ port: server.port, host: '127.0.0.1', path: target, headers: all }, resolve).on('error', reject).end()
  })
  return { status: response.statusCode, headers: response.headers, body: await text(response) }
}

it('serves the pages under a policy that allows the scripts of this start alone', async () => {
  const { headers, body } = await get('/')
  const nonce = /nonce="(.+)"/.exec(body)![1]!
  expect(nonce).not.toContain('NONCE')
  expect(headers['content-security-policy']).toContain(`script-src 'self' 'wasm-unsafe-eval' blob: 'nonce-${nonce}'`)
  expect(headers['cross-origin-embedder-policy']).toBe('require-corp')
  expect((await get('/help/')).body).toBe('help')
  expect((await get('/missing.js')).status).toBe(404)
})

it('answers nobody but its own browser', async () => {
  // No cookie, a wrong one, then the right one with a foreign host and with a foreign origin: the
  // cookie alone isn't enough.
  const strangers: Record<string, string>[] = [
    {},
    { cookie: `${cookie}x` },
    { cookie, host: `127.0.0.1:${server.port}` },
    { cookie, origin: 'http://example.org' },
  ]
  for (const headers of strangers) expect((await get('/', headers)).status).toBe(403)
  expect((await get('/?ticket=guess', {})).status).toBe(403)
})

it('serves nothing from outside its folder', async () => {
  // The first two are folded back below the root and find no file (404), the null character is
  // refused (403), and the broken escape fails to decode (400).
  for (const target of ['/..%2fprivate.txt', '/help/..%2f..%2f..%2fprivate.txt', '/%00', '/%']) {
    const { status, body } = await get(target)
    expect([400, 403, 404]).toContain(status)
    expect(body).not.toContain('private')
  }
})

it('knows the addresses of the editor', () => {
  expect(isEditorUrl(`${EDITOR_ORIGIN}/any?thing`, EDITOR_ORIGIN)).toBe(true)
  const others = [
    'http://me@quorvel.localhost/',
    'https://quorvel.localhost/',
    'http://quorvel.localhost:81/',
    'blob:x',
    '',
  ]
  for (const address of others) expect(isEditorUrl(address, EDITOR_ORIGIN)).toBe(false)
})

it('knows when its browser has the secret of a new session', async () => {
  const entered = vi.fn<() => void>()
  const address = server.enterAddress('/help/')
  // Read after `enterAddress`, since that call puts a new promise in place.
  void server.entered.then(entered)
  const { headers } = await get(address.slice(EDITOR_ORIGIN.length))
  // Redeeming the ticket merely hands out the new cookie. This request still sends the old one, so
  // it is refused and the promise stays open until a request brings the new cookie.
  expect((await get('/help/')).status).toBe(403)
  expect(entered).not.toHaveBeenCalled()
  await get('/help/', { cookie: headers['set-cookie']![0]!.split(';')[0]! })
  expect(entered).toHaveBeenCalledOnce()
})
