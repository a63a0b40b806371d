/*
 * Decides whether one HTTP request may speak to the MCP endpoint and turns the result into a
 * response. The checks run from the sender to the form to the body, and each one that fails throws
 * a Refusal, so they need no access to the response. handleRequest is the one place that catches,
 * and it writes both replies and refusals through send. Rights are read from the endpoint twice,
 * before and after the body, because they can change while it arrives.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isPlainObject } from '../../base/is-plain-object.ts'
import { isSameSecret } from '../web/access-guard.ts'
import { RPC_ERROR, rpcError, type RpcReply, SUPPORTED_PROTOCOL_VERSIONS } from './json-rpc.ts'
import { checkAnnouncedLength, readBody } from './read-body.ts'
import { Refusal } from './refusal.ts'

export const ENDPOINT_PATH = '/mcp'
/**
 * The IPv6 address keeps its brackets because both a Host header and URL.hostname write it that
 * way.
 */
const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']
const UNAUTHORIZED = "Unauthorized. Send the token from Quorvel's Preferences → MCP Server as a Bearer token."

/** Who is let in at one moment. */
interface Access {
  readonly isOpen: boolean
  readonly port: number
  readonly token: string
  /** Grows whenever a client may have lost a right. */
  readonly revision: number
}

export interface Endpoint {
  /**
   * Has to give the present state at each call, since two results are compared within one request.
   */
  access(): Access
  handleMessage(message: Record<string, unknown>): Promise<RpcReply | null>
}

/** Keeps out web pages whose own name has been pointed at this machine. */
function isLoopbackHost(value: string | undefined, port: number): boolean {
  // Compares the whole value: with port 7420, "localhost:7420" passes, while "localhost" alone or
  // a missing header does not.
  return LOOPBACK_NAMES.some((name) => value === `${name}:${port}`)
}

function isLoopbackOrigin(value: string): boolean {
  // Without this test, new URL would throw on "null", which browsers send for an opaque origin.
  if (!URL.canParse(value)) return false
  const { origin, protocol, hostname } = new URL(value)
  return origin === value && ['http:', 'https:'].includes(protocol) && LOOPBACK_NAMES.includes(hostname)
}

function presentsToken({ headers }: IncomingMessage, token: string): boolean {
  // The scheme matches in any case and extra spaces are trimmed. A header that is missing or of
  // another scheme becomes an empty string.
  const presented = /^bearer (.*)$/is.exec(headers.authorization ?? '')?.[1]?.trim() ?? ''
  return isSameSecret(Buffer.from(presented), Buffer.from(token))
}

/**
 * The order decides which refusal is seen: a foreign host gets 403 whatever its path or token, and
 * a closed server answers 503 before the token is looked at.
 */
function checkSender(request: IncomingMessage, { isOpen, port, token }: Access) {
  const { host, origin } = request.headers
  if (!isLoopbackHost(host, port)) throw new Refusal(403, RPC_ERROR.refused, 'Forbidden host')
  // A request without an Origin passes, as clients other than browsers usually send none.
  if (origin && !isLoopbackOrigin(origin)) throw new Refusal(403, RPC_ERROR.refused, 'Forbidden origin')
  if (request.url !== ENDPOINT_PATH) throw new Refusal(404, RPC_ERROR.refused, 'Not found. The MCP endpoint is /mcp.')
  if (!isOpen) throw new Refusal(503, RPC_ERROR.refused, 'MCP server is disabled')
  if (!presentsToken(request, token)) {
    throw new Refusal(401, RPC_ERROR.unauthorized, UNAUTHORIZED, { 'WWW-Authenticate': 'Bearer realm="quorvel"' })
  }
}

function checkForm(request: IncomingMessage) {
  const { method, headers } = request
  if (method !== 'POST') throw new Refusal(405, RPC_ERROR.refused, 'Method not allowed', { Allow: 'POST' })
  // The type may be followed by parameters but not by more letters, so "application/json-rpc"
  // fails. A Content-Encoding is refused whatever it says, even "identity".
  if (!/^application\/json(\s*;|$)/i.test(headers['content-type'] ?? '') || headers['content-encoding'] !== undefined) {
    throw new Refusal(415, RPC_ERROR.invalidRequest, 'Send uncompressed application/json')
  }
  const accepted = (headers.accept ?? '').split(',').map((piece) => piece.trim().toLowerCase())
  if (!accepted.includes('application/json') || !accepted.includes('text/event-stream')) {
    throw new Refusal(406, RPC_ERROR.invalidRequest, 'Accept must include application/json and text/event-stream')
  }
  checkAnnouncedLength(request)
  const version = String(headers['mcp-protocol-version'] ?? '')
  if (version && !SUPPORTED_PROTOCOL_VERSIONS.includes(version)) {
    throw new Refusal(400, RPC_ERROR.invalidRequest, `Unsupported MCP-Protocol-Version: ${version}`)
  }
}

function parseMessage(body: string): Record<string, unknown> {
  let message: unknown
  try {
    message = JSON.parse(body)
  } catch {
    throw new Refusal(400, RPC_ERROR.parse, 'Parse error')
  }
  if (!isPlainObject(message)) throw new Refusal(400, RPC_ERROR.invalidRequest, 'Expected a single JSON-RPC message')
  return message
}

/**
 * The body is parsed only after the second look at the rights, so a sender who lost them gets 401
 * even for broken JSON.
 */
async function answer(request: IncomingMessage, endpoint: Endpoint): Promise<RpcReply | null> {
  const before = endpoint.access()
  checkSender(request, before)
  checkForm(request)
  const body = await readBody(request)
  const { revision, isOpen, token } = endpoint.access()
  // The token alone would not do: switching to read-only keeps it and only raises the revision.
  if (revision !== before.revision || !isOpen || !presentsToken(request, token)) {
    throw new Refusal(401, RPC_ERROR.unauthorized, 'Access changed. Reconnect with the current token and permissions.')
  }
  return endpoint.handleMessage(parseMessage(body))
}

function send(response: ServerResponse, status: number, body: RpcReply | null, headers = {}) {
  // A client may hang up while the page is still working.
  if (response.destroyed || response.writableEnded) return
  const text = body ? JSON.stringify(body) : ''
  response.writeHead(status, {
    ...(body && { 'Content-Type': 'application/json' }),
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    ...headers,
  })
  response.end(text)
}

/**
 * Only a malformed message or bad parameters count as an HTTP failure. An unknown method or an
 * internal error travels with 200, and null becomes 202 with an empty body.
 */
function statusOf(reply: RpcReply | null): number {
  if (!reply) return 202
  const code = reply.error?.code
  return code === RPC_ERROR.invalidRequest || code === RPC_ERROR.invalidParams ? 400 : 200
}

/** One POST with one message gets one JSON answer. Never fails, and leaves no request unanswered. */
export async function handleRequest(request: IncomingMessage, response: ServerResponse, endpoint: Endpoint) {
  try {
    const reply = await answer(request, endpoint)
    send(response, statusOf(reply), reply)
  } catch (error) {
    // A head can be sent only once, so all that is left is to end the response.
    if (response.headersSent) return void response.end()
    // The text of an unexpected error stays here; the client reads only "Internal error".
    const refusal = error instanceof Refusal ? error : new Refusal(500, RPC_ERROR.internal, 'Internal error')
    send(response, refusal.status, rpcError(null, refusal.code, refusal.message), refusal.headers)
  }
}
