import { errorMessage } from '../base/error-message.ts'
import type { McpPageRequest } from '../bridge/desktop-bridge.ts'

/** The tools are loaded with the first request: most sessions never see one. */
async function answerMcpRequest({ method, params }: McpPageRequest): Promise<unknown> {
  const readOnly = params['readOnly'] !== false
  if (method === 'tools/list') return (await import('./tool-table.ts')).listToolDescriptors(readOnly)
  if (method !== 'tools/call') throw new Error(`Unsupported MCP request: ${method}`)
  const { McpToolDispatcher } = await import('./tool-dispatcher.ts')
  const name = typeof params['name'] === 'string' ? params['name'] : ''
  return McpToolDispatcher(name, params['arguments'], { readOnly })
}

/** Makes this page the one that AI clients reach through the host. Answers what ends that. */
export function serveMcpRequests(): () => void {
  const bridge = globalThis.quorvel
  if (!bridge) return () => {}
  const stopListening = bridge.onMcpRequest((request) => {
    answerMcpRequest(request).then(
      (result) => bridge.mcpRespond(request.id, { result }),
      (error: unknown) => bridge.mcpRespond(request.id, { error: errorMessage(error) }),
    )
  })
  bridge.mcpAttach()
  return () => {
    bridge.mcpDetach()
    stopListening()
  }
}
