import type { DesktopBridge } from '../desktop-bridge.ts'
import { BRIDGE_CHANNELS, type ChannelMember, type EventChannels } from '../desktop-channels.ts'

interface BridgeCall {
  member: keyof DesktopBridge
  args: readonly unknown[]
}

type EventMember = {
  [M in ChannelMember]: (typeof BRIDGE_CHANNELS)[M] extends { event: string } ? M : never
}[ChannelMember]
type EventPayload<M extends EventMember> = EventChannels[(typeof BRIDGE_CHANNELS)[M]['event']]

interface FakeDesktopBridge {
  /** Install it with `globalThis.quorvel = fake.bridge`, and remove it after the test. */
  readonly bridge: DesktopBridge
  /** Every call of a request or message, in order. */
  readonly calls: readonly BridgeCall[]
  /** The arguments of each call of one member. */
  callsOf(member: keyof DesktopBridge): (readonly unknown[])[]
  /** Sends an event, as the host would: `emit('onMenuCommand', 'close-request')`. */
  emit<M extends EventMember>(member: M, payload: EventPayload<M>): void
}

/**
 * A bridge for tests. `answers` replaces single members; a request that has no answer there rejects, a message does
 * nothing.
 */
export function createFakeDesktopBridge(answers: Partial<DesktopBridge> = {}): FakeDesktopBridge {
  const calls: BridgeCall[] = []
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const members: Record<string, unknown> = {
    platform: 'linux',
    systemRamGb: 16,
    homeFolder: '/home/me',
    softwareRendering: false,
    getPathForFile: () => null,
    readMediaFile: async () => null,
    openMediaFile: async () => null,
    findPathForFile: async () => null,
  }

  function subscribe(member: string) {
    return (callback: (payload: unknown) => void) => {
      const own = (payload: unknown) => callback(payload)
      const known = listeners.get(member) ?? new Set()
      listeners.set(member, known.add(own))
      return () => known.delete(own)
    }
  }

  function record(member: keyof DesktopBridge, answer: (...args: unknown[]) => unknown) {
    return (...args: unknown[]) => {
      calls.push({ member, args })
      return answer(...args)
    }
  }

  for (const [member, channel] of Object.entries(BRIDGE_CHANNELS)) {
    const name = member as ChannelMember
    if ('event' in channel) members[name] = subscribe(name)
    else if ('message' in channel) members[name] = record(name, () => undefined)
    else members[name] = record(name, () => Promise.reject(new Error(`The fake bridge has no answer for ${name}`)))
  }
  for (const [member, answer] of Object.entries(answers)) {
    const name = member as keyof DesktopBridge
    members[name] = typeof answer === 'function' ? record(name, answer as (...args: unknown[]) => unknown) : answer
  }

  return {
    bridge: members as unknown as DesktopBridge,
    calls,
    callsOf: (member) => calls.filter((call) => call.member === member).map((call) => call.args),
    emit(member, payload) {
      for (const listener of listeners.get(member) ?? []) listener(payload)
    },
  }
}
