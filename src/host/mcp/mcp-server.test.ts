/*
 * Runs the real server on a free port with its settings in a temporary folder, and talks to it
 * over HTTP. start writes a settings file and puts the new server into the shared variable that
 * post, attachPage and the cleanup use, so each test calls it first. attachPage plays the editor
 * page: it records what the relay sends, and the tests reply or leave on its behalf.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { type ClientRequest, type IncomingHttpHeaders, request } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { McpPageRequest } from '../../bridge/desktop-bridge.ts'
import type { EditorPage } from '../bridge/channel-registry.ts'
import { freePort } from '../testing/free-port.ts'
import { McpServer } from './mcp-server.ts'

/**
 * As long as the tokens that the server makes itself. A shorter one such as "short" would be
 * replaced and the server would stay off.
 */
const TOKEN = 't'.repeat(43)
let folder: string
let settingsPath: string
let port: number
let server: McpServer

/**
 * Port 0 lets the system choose. free resolves only when the port is really released, so a test
 * can use it again straight away.
 */
async function occupyPort() {
  const other = createServer()
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve))
  return { port: (other.address() as AddressInfo).port, free: () => new Promise((resolve) => other.close(resolve)) }
}

/**
 * The default is evaluated at each call and so contains the port of the present test. Undefined
 * selects it, while null writes nothing and leaves the path as it is.
 */
function start(stored: unknown = { enabled: true, readOnly: false, port, token: TOKEN }, timeoutMs?: number) {
  if (stored !== null) writeFileSync(settingsPath, JSON.stringify(stored))
  // Replaces the shared server without stopping the former one, so a test that starts twice has to
  // close the first itself.
  server = new McpServer({ settingsPath, version: '9.9.9', onStatusChange: () => {}, timeoutMs })
  return server.startIfEnabled()
}

beforeEach(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'quorvel-mcp-'))
  settingsPath = path.join(folder, 'mcp-server.json')
  port = await freePort()
})

afterEach(async () => {
  // Stopping a server that is already closed does no harm, so tests may end in either state.
  await server.stop()
  rmSync(folder, { recursive: true })
})

interface Sent {
  method?: string
  path?: string
  headers?: Record<string, string>
  /**
   * A function gets the open request and sends the body itself, in parts, late or not at all.
   */
  body?: string | Buffer | ((request: ClientRequest) => void)
}

/**
 * Members come last and can replace the id. An id of undefined disappears in JSON.stringify, which
 * makes a notification.
 */
const rpc = (members: object) => JSON.stringify({ jsonrpc: '2.0', id: 1, ...members })
/**
 * The readOnly: false is there to be ignored: the mode that reaches the page has to be the stored
 * one.
 */
const CALL = { body: rpc({ method: 'tools/call', params: { name: 'get_project', readOnly: false } }) }

function post({ body = rpc({ method: 'ping' }), headers, ...rest }: Sent = {}) {
  const usual = {
    authorization: `Bearer ${TOKEN}`,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  }
  // Without an agent each request has its own connection, so one that is refused halfway cannot
  // affect the next.
  const options = { host: '127.0.0.1', port, path: '/mcp', method: 'POST', agent: false, ...rest }
  return new Promise<{ status?: number; headers: IncomingHttpHeaders; text: string }>((resolve, reject) => {
    // Headers are merged one by one, so a case names only what differs from a valid request.
    const sent = request({ ...options, headers: { ...usual, ...headers } }, (response) => {
      let text = ''
      response.setEncoding('utf8').on('data', (chunk: string) => (text += chunk))
      response.on('end', () => resolve({ status: response.statusCode, headers: response.headers, text }))
    }).on('error', reject)
    if (typeof body === 'function') body(sent)
    else sent.end(options.method === 'GET' ? undefined : body)
  })
}

function attachPage() {
  const requests: McpPageRequest[] = []
  let leave = () => {}
  const send = (_: string, payload: McpPageRequest) => void requests.push(payload)
  // The relay hands its callback to whenGone. Calling leave later runs it, as if the page had been
  // closed.
  server.relay.attachRenderer({ id: 'page', send, whenGone: (callback) => (leave = callback) } as EditorPage)
  return { requests, leave: () => leave() }
}

// The rows follow the order of the checks. Some break several rules at once, and the expected
// message then shows which check comes first: a foreign host with a wrong path and no token must
// read "Forbidden host".
it('refuses what is not one JSON message from a client of this machine with the token', async () => {
  await start()
  // 1,048,577 bytes, one more than 1 MiB. The row with only an announced length uses the same
  // number, and never sends a body.
  const tooLarge = Buffer.alloc(2 ** 20 + 1, ' ')
  const cases: [Sent, status: number, code: number, message: string][] = [
    [{ headers: { host: `evil.example:${port}`, authorization: '' }, path: '/' }, 403, -32_000, 'Forbidden host'],
    [{ headers: { host: 'localhost' } }, 403, -32_000, 'Forbidden host'],
    [{ headers: { origin: 'null' } }, 403, -32_000, 'Forbidden origin'],
    [{ headers: { origin: 'http://127.0.0.1:80/' } }, 403, -32_000, 'Forbidden origin'],
    [{ headers: { origin: 'http://localhost.evil.example' }, path: '/' }, 403, -32_000, 'Forbidden origin'],
    [{ path: '/mcp?x=1', headers: { authorization: '' } }, 404, -32_000, 'Not found'],
    [{ method: 'GET', headers: { authorization: '' } }, 401, -32_001, 'Unauthorized'],
    [{ headers: { authorization: TOKEN } }, 401, -32_001, 'Unauthorized'],
    [{ headers: { authorization: `Bearer ${'u'.repeat(43)}` } }, 401, -32_001, 'Unauthorized'],
    [{ method: 'GET' }, 405, -32_000, 'Method not allowed'],
    [{ headers: { 'content-type': 'application/json-rpc' } }, 415, -32_600, 'Send uncompressed'],
    [{ headers: { 'content-encoding': 'identity' } }, 415, -32_600, 'Send uncompressed'],
    [{ headers: { accept: '*/*' } }, 406, -32_600, 'Accept must include'],
    [{ headers: { 'content-length': '1048577' }, body: (sent) => sent.flushHeaders() }, 413, -32_600, 'too large'],
    [{ body: (sent) => sent.write(tooLarge) }, 413, -32_600, 'too large'],
    [{ headers: { 'mcp-protocol-version': '1999-01-01' } }, 400, -32_600, 'Version: 1999-01-01'],
    [{ body: Buffer.from([0x22, 0xff, 0x22]) }, 400, -32_600, 'valid UTF-8'],
    [{ body: '{' }, 400, -32_700, 'Parse error'],
    [{ body: `[${rpc({ method: 'ping' })}]` }, 400, -32_600, 'Expected a single'],
    [{ body: rpc({ id: 1.5, method: 'ping' }) }, 400, -32_600, 'Invalid Request'],
    [{ body: rpc({ method: 'ping', result: {} }) }, 400, -32_600, 'Invalid Request'],
    [{ body: rpc({ id: undefined, method: 'tools/list' }) }, 400, -32_600, 'Requests require an id'],
    [{ body: rpc({ method: 'ping', params: [] }) }, 400, -32_602, 'Parameters must be an object'],
    [{ body: rpc({ method: 'initialize' }) }, 400, -32_602, 'initialize requires'],
    [{ body: rpc({ method: 'tools/list', params: { cursor: '' } }) }, 400, -32_602, 'cursors'],
    [{ body: rpc({ method: 'tools/call', params: { name: 'A' } }) }, 400, -32_602, 'valid tool name'],
    [{ body: rpc({ method: 'tools/call', params: { name: 'a', arguments: [] } }) }, 400, -32_602, 'must be an object'],
    [{ body: rpc({ method: 'constructor' }) }, 200, -32_601, 'Method not found: constructor'],
    [{ body: rpc({ method: 'tools/list' }) }, 200, -32_603, 'not ready'],
  ]
  for (const [sent, status, code, message] of cases) {
    const answer = await post(sent)
    // Spreads the parsed reply over the HTTP answer, so that status, headers and error are matched
    // in one go.
    expect({ ...answer, ...JSON.parse(answer.text) }).toMatchObject({
      status,
      headers: { 'cache-control': 'no-store' },
      error: { code, message: expect.stringContaining(message) },
    })
  }
})

it('takes the forms that clients really send, and falls back to its newest version', async () => {
  await start()
  // Each header differs from the usual form but is valid: another case, two spaces after the
  // scheme, a charset, and an origin on a port that is not the server's.
  const headers = {
    host: `localhost:${port}`,
    origin: 'https://[::1]:3000',
    authorization: `bEARER  ${TOKEN}`,
    'content-type': 'Application/JSON ; charset=utf-8',
  }
  expect((await post({ headers })).text).toBe('{"jsonrpc":"2.0","id":1,"result":{}}')
  // The first is a notification, the second has an id and a result and so counts as a client's
  // response. Neither is owed an answer.
  for (const members of [{ id: undefined, method: 'notifications/initialized' }, { result: {} }]) {
    expect(await post({ body: rpc(members) })).toMatchObject({ status: 202, text: '' })
  }
  const params = { protocolVersion: '1999-01-01', capabilities: {}, clientInfo: { name: 'a', version: '1' } }
  const { result } = JSON.parse((await post({ body: rpc({ method: 'initialize', params }) })).text)
  expect(result).toMatchObject({ protocolVersion: '2025-11-25', serverInfo: { version: '9.9.9' } })
})

it('refuses a request whose rights changed while its body arrived', async () => {
  await start()
  // The new token has to come last, because it makes TOKEN useless for any further request.
  for (const change of [() => server.setReadOnly(true), () => server.regenerateToken()]) {
    // Node answers the Expect header when the request reaches the server, so by the "continue"
    // event the first check has passed. Only then do the rights change, and the body follows after
    // that.
    const body = (sent: ClientRequest) =>
      sent.on('continue', () => void change().then(() => sent.end(CALL.body))).flushHeaders()
    const answer = await post({ headers: { expect: '100-continue' }, body })
    expect(answer).toMatchObject({ status: 401, text: expect.stringContaining('Access changed') })
  }
  // Proves that the old token is refused from the start, not only in the middle of a request.
  expect((await post()).text).toContain('Unauthorized')
})

it('relays one call at a time with the stored access mode, and ends each that waits', async () => {
  // No readOnly is stored, so the expected mode below is the default, true.
  await start({ enabled: true, port, token: TOKEN })
  const page = attachPage()
  const first = post(CALL)
  await expect.poll(() => page.requests[0]?.params).toEqual({ name: 'get_project', arguments: {}, readOnly: true })
  // Refused at once while the first call waits, and never sent to the page: the count below is
  // two, not three.
  expect((await post(CALL)).text).toContain('busy')
  // Listing the tools is not held up by a running call.
  const list = post({ body: rpc({ method: 'tools/list' }) })
  await expect.poll(() => page.requests.length).toBe(2)
  // The waiting call has id 1 and the refused one used up none, so 2 is the list. Answering it
  // leaves the first call pending.
  server.relay.receiveRendererReply({ id: '2', result: [] })
  expect((await list).text).toContain('"tools":[]')
  page.leave()
  expect((await first).text).toContain('closed before answering')

  const { requests } = attachPage()
  const last = post(CALL)
  await expect.poll(() => requests.length).toBe(1)
  // The waiting client must still receive the reason before its connection is cut.
  await server.setEnabled(false)
  expect((await last).text).toContain('The MCP server stopped')
  await expect(post()).rejects.toThrow('ECONNREFUSED')
})

it('gives up on a page that does not answer, and is free again', async () => {
  await start(undefined, 5)
  attachPage()
  // The second round would read "busy" if the call that timed out still held its place.
  for (const _ of [1, 2]) expect((await post(CALL)).text).toContain('did not answer in time')
})

it('stays off without a sound token, and keeps the new one where only its owner reads it', async () => {
  // Two values are unusable: the port lies below 1024 and becomes 7420, and the token is too
  // short, which also switches the server off.
  const { token, ...status } = await start({ enabled: true, port: 80, token: 'short' })
  expect(status).toMatchObject({ enabled: false, running: false, readOnly: true, port: 7420 })
  expect(token).toMatch(/^[\w-]{43}$/)
  // The corrected settings must be in the file too, or the next start would make yet another
  // token.
  expect(readFileSync(settingsPath, 'utf8')).toBe(`{"enabled":false,"readOnly":true,"port":7420,"token":"${token}"}`)
  // Windows keeps such files from others by the rights of the user's folder.
  const rightsOfOthers = process.platform === 'win32' ? 0 : statSync(settingsPath).mode & 0o077
  // The mask covers group and others: 0o600 gives 0, while 0o644 would give 0o044.
  expect(rightsOfOthers).toBe(0)
})

it('reports a taken port, and moves to another', async () => {
  const taken = await occupyPort()
  await start()
  // Rejected before anything is saved or closed.
  await expect(server.setPort(1023)).rejects.toThrow('between 1024 and 65535')
  const error = `Port ${taken.port} is already in use. Choose another port.`
  // A taken port is no rejection. The choice is kept and the server stays enabled, but it does not
  // run and the status says why.
  expect(await server.setPort(taken.port)).toMatchObject({ enabled: true, running: false, error })
  await taken.free()
  expect(await server.setPort(port)).toMatchObject({ running: true, error: null })
  expect((await post()).status).toBe(200)
})

it('takes rights away even when the file cannot be written, and replaces no file that it cannot read', async () => {
  await start()
  // A folder in place of the file makes both writing and reading fail, while the settings in
  // memory live on.
  rmSync(settingsPath)
  mkdirSync(settingsPath)
  // True holds although it was not saved, because the right is taken first. False then fails
  // before it is given, so the mode is true both times.
  for (const readOnly of [true, false]) {
    await expect(server.setReadOnly(readOnly)).rejects.toThrow('Could not securely save')
    expect((await server.load()).readOnly).toBe(true)
  }
  await expect(server.setEnabled(false)).rejects.toThrow('Could not securely save')
  expect((await server.load()).running).toBe(false)
  // A new server has nothing in memory and must read the path. Null keeps start from writing
  // there.
  expect((await start(null)).error).toContain('Could not read')
  // No temporary file is left over, and the unreadable entry is still in its place.
  expect(readdirSync(folder)).toEqual(['mcp-server.json'])
})
