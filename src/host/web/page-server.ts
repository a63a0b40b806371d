import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { BYTES_PATH } from '../page/bridge-messages.ts'
import { AccessGuard } from './access-guard.ts'
import { ByteTransfers } from './byte-transfers.ts'
import { contentPolicy, DEVICE_POLICY, ISOLATION_HEADERS, NONCE_PLACEHOLDER } from './content-policy.ts'
import { forwardToDevServer } from './dev-server.ts'
import { ScratchReader } from './scratch-reader.ts'
import { servePageFile } from './page-files.ts'

/** In the address by which a session's browser enters. */
const TICKET = 'ticket'
const BLANK_PATH = '/host/blank'
const BLANK_PAGE = '<!doctype html><meta name="color-scheme" content="dark"><title>Quorvel</title>'

interface PageServerOptions {
  /** Folder with the built pages. */
  readonly root: string
  /** The origin under which the browser knows this server; without one it's the loopback address with its port. */
  readonly origin?: string
  readonly port?: number
  readonly usesDevServer?: boolean
  /** Where the browser keeps its files; without it, byte arrays go by HTTP only. */
  readonly browserProfile?: string
}

/** Serves pages and byte arrays to this session's own browser, on the loopback interface only. */
export class PageServer {
  readonly transfers: ByteTransfers
  private readonly guard = new AccessGuard()
  private readonly nonce: string
  private readonly server: Server
  private readonly root: string
  private entryPath = '/'
  private letEnter = () => {}
  /** Resolves when the browser is in by the last `enterAddress`; until then it gets no other page. */
  entered: Promise<void> = Promise.resolve()

  private readonly options: PageServerOptions

  constructor(options: PageServerOptions) {
    this.options = options

    this.root = path.resolve(options.root)
    this.nonce = options.usesDevServer ? NONCE_PLACEHOLDER : randomBytes(16).toString('base64url')
    this.transfers = new ByteTransfers(new ScratchReader(options.browserProfile ?? ''))
    this.server = createServer((request, response) => {
      this.answer(request, response).catch(() => {
        if (response.headersSent) response.destroy()
        else response.writeHead(400).end()
      })
    })
    this.server.on('upgrade', (request, socket, head) => {
      if (options.usesDevServer && this.guard.admits(request.headers, this.origin))
        forwardToDevServer(request, socket, head)
      else socket.destroy()
    })
  }

  async listen(): Promise<void> {
    const attempt = (port: number) =>
      new Promise<void>((resolve, reject) => {
        this.server.once('error', reject).listen(port, '127.0.0.1', () => {
          this.server.off('error', reject)
          resolve()
        })
      })
    await attempt(this.options.port ?? 0).catch(() => attempt(0))
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port
  }

  get origin(): string {
    return this.options.origin ?? `http://localhost:${this.port}`
  }

  /**
   * Starts a new session and answers the address by which its browser enters and comes to the target. The browser names its
   * window after the first address, so that always has the same, short path.
   */
  enterAddress(target = '/'): string {
    this.transfers.clear()
    this.entryPath = target
    this.entered = new Promise((resolve) => (this.letEnter = resolve))
    return `${this.origin}/?${TICKET}=${this.guard.renew()}`
  }

  /**
   * An empty page that isn't isolated. The browser runs it apart from the pages before and after it, so that a page left by
   * way of it gives all its memory back.
   */
  get blankAddress(): string {
    return this.origin + BLANK_PATH
  }

  close() {
    this.server.close()
    this.server.closeAllConnections()
  }

  private async answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? '/', this.origin)
    const ticket = searchParams.get(TICKET)
    if (request.method === 'GET' && ticket !== null) {
      this.enter(ticket, response)
      return
    }
    if (!this.guard.admits(request.headers, this.origin)) {
      response.writeHead(403).end('Forbidden')
      return
    }
    this.letEnter()
    if (pathname.startsWith(BYTES_PATH)) {
      const token = pathname.slice(BYTES_PATH.length)
      if (request.method === 'PUT') await this.transfers.take(token, request, response)
      else this.transfers.give(token, response)
      return
    }
    if (request.method !== 'GET') {
      response.writeHead(405).end()
      return
    }
    response.setHeader('Content-Security-Policy', contentPolicy(this.nonce))
    response.setHeader('Permissions-Policy', DEVICE_POLICY)
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Referrer-Policy', 'no-referrer')
    if (pathname === BLANK_PATH) {
      response.writeHead(200, { 'Content-Type': 'text/html' }).end(BLANK_PAGE)
      return
    }
    for (const [name, value] of Object.entries(ISOLATION_HEADERS)) response.setHeader(name, value)
    if (this.options.usesDevServer) forwardToDevServer(request, response)
    else await servePageFile(this.root, pathname, this.nonce, response)
  }

  private enter(ticket: string, response: ServerResponse) {
    // In an ordinary browser the address is printed for a person, who may use it again.
    const cookie = this.guard.redeem(ticket, this.options.origin === undefined)
    if (!cookie) response.writeHead(403).end('Forbidden')
    else response.writeHead(303, { 'Set-Cookie': cookie, Location: this.origin + this.entryPath }).end()
  }
}
