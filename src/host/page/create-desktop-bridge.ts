import type { DesktopBridge, RemoveListener } from '../../bridge/desktop-bridge.ts'
import { BRIDGE_CHANNELS, type ChannelMember } from '../../bridge/desktop-channels.ts'

/** How the members of the bridge reach the host. */
export interface BridgeTransport {
  request(channel: string, payload: unknown): Promise<unknown>
  message(channel: string, payload: unknown): void
  subscribe(channel: string, callback: (payload: unknown) => void): RemoveListener
}

type LocalMembers = Omit<DesktopBridge, ChannelMember>

/** Payloads of the members that don't simply pass their first argument on. */
const payloads: Partial<Record<ChannelMember, (...args: unknown[]) => unknown>> = {
  saveFile: (defaultName, contents, existingPath) => ({ defaultName, contents, existingPath: existingPath ?? null }),
  saveBinaryFile: (dirPath, fileName, data) => ({ dirPath, fileName, data }),
  discardFiles: (dirPath, fileNames) => ({ dirPath, fileNames }),
  openFileStream: (dirPath, fileName) => ({ dirPath, fileName }),
  writeFileStream: (id, position, data) => ({ id, position, data }),
  closeFileStream: (id) => ({ id }),
  abortFileStream: (id) => ({ id }),
  chooseDirectory: (defaultPath) => ({ defaultPath: defaultPath ?? null }),
  savePreset: (dirPath, relPath, contents) => ({ dirPath, relPath, contents }),
  splashStatus: (label, progress) => ({
    label: asText(label),
    progress: typeof progress === 'number' && Number.isFinite(progress) ? progress : null,
  }),
  setDirty: Boolean,
  setRendering: Boolean,
  setCanSaveIncrement: Boolean,
  setTitle: (fileName, filePath) => ({ fileName: fileName ?? null, filePath: filePath ?? null }),
  notifyRenderComplete: (fileName, filePath) => ({ fileName, filePath: filePath ?? null }),
  fileExists: (dirPath, fileName) => ({ dirPath, fileName }),
  openExternal: asText,
  saveDiagnosticReport: asText,
  mcpRespond: (id, reply) => ({ ...(reply as object), id: asText(id) }),
}

/** The object that the page finds as `quorvel`: one member for each channel, and the local ones as they are given. */
export function createDesktopBridge(local: LocalMembers, transport: BridgeTransport): DesktopBridge {
  const members: Record<string, unknown> = { ...local }
  for (const [member, channel] of Object.entries(BRIDGE_CHANNELS)) {
    const payloadOf = payloads[member as ChannelMember] ?? ((argument: unknown) => argument)
    if ('event' in channel) {
      members[member] = (callback: (payload: unknown) => void) => transport.subscribe(channel.event, callback)
    } else if ('message' in channel) {
      members[member] = (...args: unknown[]) => transport.message(channel.message, payloadOf(...args))
    } else {
      members[member] = (...args: unknown[]) => transport.request(channel.request, payloadOf(...args))
    }
  }
  return Object.freeze(members) as unknown as DesktopBridge
}

function asText(value: unknown): string {
  return typeof value === 'string' ? value : value === undefined || value === null ? '' : String(value as number)
}
