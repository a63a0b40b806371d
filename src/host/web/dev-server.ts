/*
 * Relays a request to the development server and brings its answer back. A ServerResponse as
 * target means an ordinary exchange, with status, headers and body copied over. A bare socket
 * means an upgrade: the 101 answer is written by hand, and from then on bytes flow both ways until
 * one side ends or fails.
 */
import { type IncomingMessage, request as sendRequest, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

/** Where `npm run dev` serves the pages from their sources. */
const DEV_SERVER = { host: 'localhost', port: 3000 }

/** Passes a request on, or a connection that becomes a web socket. */
export function forwardToDevServer(request: IncomingMessage, target: ServerResponse | Duplex, head?: Buffer) {
  // The browser's host name is replaced by the development server's own; the other headers go on
  // as they came.
  const headers = { ...request.headers, host: `${DEV_SERVER.host}:${DEV_SERVER.port}` }
  const forwarded = sendRequest({ ...DEV_SERVER, method: request.method, path: request.url, headers })
  forwarded.on('error', () => {
    if (target instanceof ServerResponse) target.writeHead(502).end('Start the development server first: npm run dev')
    else target.destroy()
  })
  forwarded.on('upgrade', (answer, socket, rest) => {
    if (target instanceof ServerResponse) return
    const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${String(value)}`)
    // The two empty strings at the end produce the blank line that closes the headers.
    target.write(['HTTP/1.1 101 Switching Protocols', ...lines, '', ''].join('\r\n'))
    target.write(rest)
    // These bytes were read along with the client's handshake, so they must go out before the pipe
    // carries what follows.
    socket.write(head ?? Buffer.alloc(0))
    socket.pipe(target).pipe(socket)
    socket.on('error', () => target.destroy())
    target.on('error', () => socket.destroy())
  })
  if (!(target instanceof ServerResponse)) {
    forwarded.end()
    return
  }
  forwarded.on('response', (answer) => {
    // The host's own policy and isolation headers stay.
    for (const [name, value] of Object.entries(answer.headers)) {
      if (value !== undefined && !target.hasHeader(name)) target.setHeader(name, value)
    }
    target.writeHead(answer.statusCode ?? 502)
    answer.pipe(target)
  })
  request.pipe(forwarded)
}
