/*
 * Owns the settings, the HTTP server and the relay to the page, and keeps the three in step.
 * Public operations line up in one chain, so a port change never overlaps with a stop, and each
 * reports the status when it ends, even if it failed. Requests do not join that chain: they read
 * the current settings through the object from endpoint(), and accessRevision tells them when
 * their rights have changed on the way.
 */
import { createServer, type Server } from 'node:http'
import { errorMessage } from '../../base/error-message.ts'
import type { McpStatus } from '../../bridge/desktop-bridge.ts'
import { errorCode } from '../files/busy-retry.ts'
import { type Endpoint, ENDPOINT_PATH, handleRequest } from './handle-request.ts'
import { handleMessage } from './json-rpc.ts'
import { isValidPort, loadSettings, persistSettings, randomToken, sanitizeSettings } from './mcp-settings.ts'
import { PageRelay, RENDERER_TIMEOUT_MS } from './page-relay.ts'
import { BODY_TIMEOUT_MS } from './read-body.ts'

const HOST = '127.0.0.1'
const STOPPED = 'The MCP server stopped. The operation may already have run; inspect the project before retrying.'

interface McpServerOptions {
  readonly settingsPath: string
  readonly version: string
  readonly onStatusChange: (status: McpStatus) => void
  /** How long the page may take to answer. */
  readonly timeoutMs?: number
}

/**
 * Resolves once the port is open and rejects if that fails, for example because it is taken.
 */
function listen(port: number, endpoint: Endpoint): Promise<Server> {
  const limits = {
    maxHeaderSize: 16 * 1024,
    requestTimeout: BODY_TIMEOUT_MS,
    headersTimeout: BODY_TIMEOUT_MS,
    connectionsCheckingInterval: 5000,
    keepAliveTimeout: 1000,
  }
  const server = createServer(limits, (request, response) => void handleRequest(request, response, endpoint))
  server.maxConnections = 32
  server.maxRequestsPerSocket = 100
  // A socket may be silent while its body is awaited and again while the page works, so both
  // limits are added.
  server.timeout = RENDERER_TIMEOUT_MS + BODY_TIMEOUT_MS
  // The error listener stays on. After the start its reject has no effect, but without a listener
  // a later error event would be thrown.
  return new Promise((resolve, reject) => server.on('error', reject).listen(port, HOST, () => resolve(server)))
}

/** The endpoint for AI clients on this machine, and its settings. Changes run one after the other. */
export class McpServer {
  readonly relay: PageRelay
  private readonly options: McpServerOptions
  private settings = sanitizeSettings(undefined, randomToken)
  /**
   * Null means not running, also while enabled is true but the port could not be opened.
   */
  private server: Server | null = null
  private error: string | null = null
  private loading: Promise<void> | null = null
  private chain: Promise<unknown> = Promise.resolve()
  /**
   * Grows with every change that should end requests whose body is still arriving.
   */
  private accessRevision = 0

  constructor(options: McpServerOptions) {
    this.options = options
    this.relay = new PageRelay(options.timeoutMs)
  }

  /** Reads the settings once; after a failure, the next call tries again. */
  async load(): Promise<McpStatus> {
    // Keeps the promise rather than the result, so that calls made during the read share it.
    this.loading ??= loadSettings(this.options.settingsPath).then(
      (settings) => {
        this.settings = settings
        this.error = null
      },
      (error: unknown) => {
        // Cleared for the next attempt, and thrown again so that this call fails as well.
        this.loading = null
        throw error
      },
    )
    await this.loading
    return this.status()
  }

  /** Never fails: what went wrong is in the status. */
  startIfEnabled(): Promise<McpStatus> {
    return this.enqueue(async () => {
      try {
        await this.load()
        // Reports a port that cannot be opened through the status, so the catch is for settings
        // that cannot be read.
        await this.open()
      } catch (error) {
        this.error = errorMessage(error)
      }
    })
  }

  /**
   * Leaves the stored settings alone: a server that was enabled opens again at the next start.
   */
  stop(): Promise<McpStatus> {
    return this.enqueue(() => this.close())
  }

  /** A right is taken away before the file is written and given afterwards, so a failed write errs on the safe side. */
  setEnabled(enabled: unknown): Promise<McpStatus> {
    return this.change(async () => {
      if (typeof enabled !== 'boolean') throw new TypeError('Enabled must be true or false.')
      if (!enabled) {
        // Requests see the server as closed from here on, even if saving fails below.
        this.settings = { ...this.settings, enabled }
        await this.close()
      }
      this.settings = await this.persist({ enabled })
      // Does nothing after switching off, or if the server already runs.
      await this.open()
    })
  }

  setReadOnly(readOnly: unknown): Promise<McpStatus> {
    return this.change(async () => {
      if (typeof readOnly !== 'boolean') throw new TypeError('Read-only must be true or false.')
      if (readOnly) {
        this.settings = { ...this.settings, readOnly }
        // Raised before the write, so that requests still arriving lose their right to edit even
        // if the file cannot be saved.
        this.accessRevision++
      }
      this.settings = await this.persist({ readOnly })
      // Needed when edits are allowed too: a request that began under the old mode is refused
      // instead of running under the new one.
      this.accessRevision++
    })
  }

  setPort(port: unknown): Promise<McpStatus> {
    return this.change(async () => {
      if (!isValidPort(port)) throw new RangeError('Port must be a whole number between 1024 and 65535.')
      if (port === this.settings.port) return
      // Saved before the old server closes, so a failed write leaves it running on its port.
      const settings = await this.persist({ port })
      await this.close()
      // Has to stand between the two calls, because open takes the port from the settings.
      this.settings = settings
      await this.open()
    })
  }

  regenerateToken(): Promise<McpStatus> {
    return this.change(async () => {
      // The old token stays valid until the new one is in the file.
      this.settings = await this.persist({ token: randomToken() })
      this.accessRevision++
      // Ends only connections without a request. One whose body is still on its way is refused
      // through the revision.
      this.server?.closeIdleConnections()
    })
  }

  private status(): McpStatus {
    const url = `http://${HOST}:${this.settings.port}${ENDPOINT_PATH}`
    return { ...this.settings, running: this.server !== null, url, error: this.error }
  }

  /**
   * Runs an operation after all earlier ones. An operation must not await another public method
   * that queues, since that one would wait for it to finish; this is why they use load, open and
   * close directly.
   */
  private enqueue(operation: () => Promise<void>): Promise<McpStatus> {
    const done = this.chain.then(async () => {
      try {
        await operation()
        return this.status()
      } finally {
        this.options.onStatusChange(this.status())
      }
    })
    // The chain swallows the failure so that later operations still run, while the caller gets it
    // through done.
    this.chain = done.catch(() => {})
    return done
  }

  /**
   * Loading first keeps the other stored values from being overwritten by defaults. If the file
   * cannot be read, the change fails and the file is left as it is.
   */
  private change(operation: () => Promise<void>): Promise<McpStatus> {
    return this.enqueue(() => this.load().then(operation))
  }

  /**
   * Returns the new settings without applying them, so each caller decides whether they take
   * effect before or after the write.
   */
  private async persist(changes: Partial<McpServer['settings']>) {
    const settings = { ...this.settings, ...changes }
    await persistSettings(this.options.settingsPath, settings)
    return settings
  }

  private async open() {
    const { enabled, port } = this.settings
    if (this.server || !enabled) return
    try {
      this.server = await listen(port, this.endpoint())
      this.error = null
    } catch (error) {
      const isTaken = errorCode(error) === 'EADDRINUSE'
      this.error = isTaken ? `Port ${port} is already in use. Choose another port.` : errorMessage(error)
    }
  }

  /**
   * Everything up to the first await happens in one go, so no request can find the server half
   * closed.
   */
  private async close() {
    const { server } = this
    this.accessRevision++
    this.relay.rejectPending(STOPPED)
    this.server = null
    this.error = null
    if (!server) return
    // Clients that were waiting are told why, before their connections end.
    await new Promise((resolve) => setImmediate(resolve))
    // close alone would wait for connections that clients keep open; ending them lets its callback
    // run.
    await new Promise((resolve) => server.close(resolve).closeAllConnections())
  }

  private endpoint(): Endpoint {
    return {
      access: () => {
        const { enabled, port, token } = this.settings
        // Both are needed: enabled turns false before the server is closed, and a stopped server
        // can still be enabled.
        return { isOpen: enabled && this.server !== null, port, token, revision: this.accessRevision }
      },
      handleMessage: (message) =>
        handleMessage(message, {
          version: this.options.version,
          readOnly: this.settings.readOnly,
          callRenderer: (method, params) => this.relay.callRenderer(method, params),
        }),
    }
  }
}
