import { abortableWait, nextTask, runSteps } from '../../../base/cooperative-tasks.ts'
import { plannedBytes, planEmission, SIMULATION_BYTES } from './emission-plan.ts'
import { type ParticleStatus, publishParticleStatus } from './particle-statuses.ts'
import { type ParticleSimulationRequest, type ParticleSimulationResult, ParticleWaitError } from './particle-types.ts'
import { simulateParticles } from './simulation.ts'

const TOTAL_BYTES = 512 * 1024 * 1024
/** Simulations used within this time are never dropped. */
const KEPT_MS = 10_000
const SLICE_MS = 6
const PROGRESS_MS = 100
const RETRY_MS = 100
const OUT_OF_MEMORY = 'Particle cache memory limit reached. Reduce particle budgets or lifetimes.'
const CALCULATING: ParticleStatus = { state: 'calculating', progress: 0, count: 0, limited: false }

/** Who needs simulations. Told when one of them is ready, or has failed. */
interface SimulationUser {
  onSettled: () => void
}

interface Entry {
  key: string
  signature: string
  status: ParticleStatus
  result: ParticleSimulationResult | null
  running: AbortController | null
  usedAt: number
  /** Bytes that its emission plan asks for; 0 until that is made. */
  needed: number
  /** Bytes that nobody else may use. */
  reserved: number
  users: Set<SimulationUser>
}

/** Keeps the particles of every emitter, and calculates them in the background when they are first asked for. */
export class ParticleSimulationCache {
  /** The longest unused ones first. */
  readonly #entries = new Map<string, Entry>()
  readonly #now: () => number

  constructor(now = () => performance.now()) {
    this.#now = now
  }

  /**
   * Null while the particles are being calculated; throws what went wrong. `key` stands for the emitter and
   * `signature` for everything that its particles depend on.
   */
  get(
    key: string,
    signature: string,
    request: ParticleSimulationRequest,
    user: SimulationUser,
  ): ParticleSimulationResult | null {
    const entry = this.#find(key, signature) ?? this.#start(key, signature, request)
    entry.users.add(user)
    entry.usedAt = this.#now()
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    if (entry.status.state === 'error') throw new Error(entry.status.error)
    return entry.result
  }

  /** Drops what only this user needed. */
  release(user: SimulationUser): void {
    for (const entry of this.#entries.values()) {
      if (entry.users.delete(user) && entry.users.size === 0) this.#drop(entry)
    }
  }

  #find(key: string, signature: string): Entry | null {
    const entry = this.#entries.get(key)
    if (entry?.signature !== signature) return null
    const mayFitNow = entry.status.error === OUT_OF_MEMORY && this.#makeRoom(entry.needed)
    return mayFitNow ? null : entry
  }

  #start(key: string, signature: string, request: ParticleSimulationRequest): Entry {
    const earlier = this.#entries.get(key)
    earlier?.running?.abort()
    const running = new AbortController()
    const entry: Entry = {
      key,
      signature,
      status: CALCULATING,
      result: null,
      running,
      usedAt: this.#now(),
      needed: 0,
      reserved: 0,
      users: new Set(earlier?.users),
    }
    this.#entries.set(key, entry)
    publishParticleStatus(key, CALCULATING)
    void this.#run(entry, request, running.signal)
    return entry
  }

  /** Drops simulations that nobody looks at until so many bytes are free, and tells whether they are. */
  #makeRoom(bytes: number): boolean {
    const idleSince = this.#now() - KEPT_MS
    let free = TOTAL_BYTES
    for (const { reserved } of this.#entries.values()) free -= reserved
    for (const entry of this.#entries.values()) {
      if (free >= bytes) break
      if (entry.running || entry.usedAt > idleSince) continue
      free += entry.reserved
      this.#drop(entry)
    }
    return free >= bytes
  }

  /**
   * All that the entry needs, or nothing: an emitter's particles never depend on what else is calculated. Running
   * simulations are waited for, as they give back what they didn't use.
   */
  async #reserve(entry: Entry, signal: AbortSignal) {
    entry.reserved = 0
    while (!this.#makeRoom(entry.needed)) {
      const mayGetRoom = [...this.#entries.values()].some(({ running, reserved }) => running && reserved > 0)
      if (!mayGetRoom) throw new Error(OUT_OF_MEMORY)
      await pause(signal)
      signal.throwIfAborted()
    }
    entry.reserved = entry.needed
  }

  #drop(entry: Entry) {
    entry.running?.abort()
    this.#entries.delete(entry.key)
    publishParticleStatus(entry.key, null)
  }

  async #run(entry: Entry, request: ParticleSimulationRequest, signal: AbortSignal) {
    let publishedAt = this.#now()
    const onProgress = (progress: number) => {
      if (this.#now() - publishedAt <= PROGRESS_MS) return
      publishedAt = this.#now()
      publish(entry, { ...entry.status, state: 'calculating', progress })
    }
    // Never within the call that asked for it.
    await nextTask()
    while (!signal.aborted) {
      try {
        const plan = await runSteps(planEmission(request), signal, undefined, { sliceMs: SLICE_MS })
        entry.needed = plannedBytes(plan)
        await this.#reserve(entry, signal)
        const result = await runSteps(simulateParticles(request, plan), signal, undefined, {
          sliceMs: SLICE_MS,
          onProgress,
        })
        return settle(entry, result)
      } catch (error) {
        if (signal.aborted) return
        if (!(error instanceof ParticleWaitError)) return fail(entry, error)
        publish(entry, { ...entry.status, state: 'waiting', progress: 0 })
      }
      await pause(signal)
    }
  }
}

/** The particles of this thread. */
export const particleSimulations = new ParticleSimulationCache()

/** Ends early when the work is given up. */
async function pause(signal: AbortSignal) {
  await abortableWait(new Promise((resolve) => setTimeout(resolve, RETRY_MS)), signal).catch(() => {})
}

function publish(entry: Entry, status: ParticleStatus) {
  entry.status = status
  publishParticleStatus(entry.key, status)
}

function settle(entry: Entry, result: ParticleSimulationResult) {
  entry.running = null
  entry.result = result
  entry.reserved = Math.min(SIMULATION_BYTES, result.bytes)
  publish(entry, { state: 'ready', progress: 1, count: result.count, limited: result.limited })
  for (const user of entry.users) user.onSettled()
}

function fail(entry: Entry, reason: unknown) {
  entry.running = null
  entry.reserved = 0
  const error = (reason instanceof Error && reason.message) || 'Particle precalculation failed'
  publish(entry, { ...CALCULATING, state: 'error', limited: error === OUT_OF_MEMORY, error })
  for (const user of entry.users) user.onSettled()
}
