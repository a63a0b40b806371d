/*
 * Connects the MCP server with the editor page. Requests to read or change settings come in
 * through answering channels, and each change of status goes back to the page. Three one-way
 * channels let the page attach to the relay, leave it and return results.
 */
import path from 'node:path'
import { isPlainObject } from '../../base/is-plain-object.ts'
import { APP_VERSION } from '../../bridge/app-config.ts'
import type { McpPageReply } from '../../bridge/desktop-bridge.ts'
import { anything, nothing } from '../bridge/payload-checks.ts'
import type { HostServices } from '../host-services.ts'
import { McpServer } from './mcp-server.ts'

/**
 * Tests no more than the id, by which a reply finds its call.
 */
const isReply = (value: unknown): value is McpPageReply => isPlainObject(value) && typeof value['id'] === 'string'

/** Starts the endpoint if the user has switched it on. No sender is tested here: only the editor page has channels. */
export function registerMcpIpc({ channels, link, folders, onQuit }: HostServices): void {
  const server = new McpServer({
    settingsPath: path.join(folders.userData, 'mcp-server.json'),
    version: APP_VERSION,
    // The page is looked up at each change; without one the status is dropped.
    onStatusChange: (status) => link.currentPage?.send('mcp:status-changed', status),
  })
  channels.answer('mcp:status', nothing, () => server.load())
  // Accepts anything because the setters test the value themselves and reject with a readable
  // message.
  channels.answer('mcp:set-enabled', anything, (enabled) => server.setEnabled(enabled))
  channels.answer('mcp:set-port', anything, (port) => server.setPort(port))
  channels.answer('mcp:set-read-only', anything, (readOnly) => server.setReadOnly(readOnly))
  channels.answer('mcp:regenerate-token', nothing, () => server.regenerateToken())
  channels.receive('mcp:attach', nothing, (_, page) => server.relay.attachRenderer(page))
  channels.receive('mcp:detach', nothing, (_, page) => server.relay.detachRenderer(page))
  channels.receive('mcp:response', isReply, (reply) => server.relay.receiveRendererReply(reply))
  onQuit(() => server.stop())
  void server.startIfEnabled()
}
