export interface ParticleStatus {
  state: 'calculating' | 'waiting' | 'ready' | 'error'
  /** 0 to 1. */
  progress: number
  /** Particles that a finished simulation gives at most. */
  count: number
  /** Fewer than were asked for, or none for want of memory. */
  limited: boolean
  error?: string
}

export type ParticleStatuses = readonly (readonly [key: string, status: ParticleStatus])[]

/** Of the simulations of this thread, by composition, layer and emitter. */
const own = new Map<string, ParticleStatus>()
/** Of those that the preview worker calculates. */
let received: ReadonlyMap<string, ParticleStatus> = new Map()
const listeners = new Set<() => void>()

const notify = () => listeners.forEach((listener) => listener())

/** For the simulations themselves; null when one is gone. */
export function publishParticleStatus(key: string, status: ParticleStatus | null): void {
  if (status) own.set(key, status)
  else own.delete(key)
  notify()
}

/** What the preview worker knows comes first. */
export function particleStatus(key: string): ParticleStatus | undefined {
  return received.get(key) ?? own.get(key)
}

/** Whether this thread still calculates particles that somebody has asked for. */
export function isCalculatingParticles(): boolean {
  return [...own.values()].some(({ state }) => state === 'calculating')
}

export function listParticleStatuses(): ParticleStatuses {
  return [...own]
}

export function setParticleStatuses(statuses: ParticleStatuses): void {
  received = new Map(statuses)
  notify()
}

export function subscribeParticleStatuses(listener: () => void): () => void {
  const entry = () => listener()
  listeners.add(entry)
  return () => void listeners.delete(entry)
}
