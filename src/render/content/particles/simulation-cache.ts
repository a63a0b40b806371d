import { abortableWait, nextTask, runSteps, runStepsSync, type Steps } from '../../../base/cooperative-tasks.ts'
import { type EmissionPlan, planEmission } from './emission-plan.ts'
import { ParticleCourse } from './particle-course.ts'
import { courseBytes, heldBytes, wholeBytes } from './particle-memory.ts'
import { type ParticleStatus, publishParticleStatus } from './particle-statuses.ts'
import { type ParticleSimulationRequest, type ParticleStretch, ParticleWaitError } from './particle-types.ts'
import { simulateParticles } from './simulation.ts'

const TOTAL_BYTES = 512 * 1024 * 1024
/** Simulations that take no more are kept whole. */
const WHOLE_BYTES = 160 * 1024 * 1024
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
  request: ParticleSimulationRequest
  status: ParticleStatus
  plan: EmissionPlan | null
  /** All of its particles, or a course that gives those of any frame. */
  whole: ParticleStretch | null
  course: ParticleCourse | null
  /** Asked for last. */
  frame: number
  running: AbortController | null
  usedAt: number
  /** Bytes that it can't do without; 0 until its plan is made. */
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
   * The particles on a frame and the one after it. Null while they are being calculated; throws what went wrong. `key`
   * stands for the emitter and `signature` for everything that its particles depend on.
   */
  get(
    key: string,
    signature: string,
    request: ParticleSimulationRequest,
    frame: number,
    user: SimulationUser,
  ): ParticleStretch | null {
    const entry = this.#find(key, signature) ?? this.#start(key, signature, request, frame)
    entry.users.add(user)
    entry.usedAt = this.#now()
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    if (entry.status.state === 'error') throw new Error(entry.status.error)
    return entry.whole ?? (entry.course && this.#follow(entry, entry.course, frame))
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

  /** Frames that follow soon are calculated at once, so that playback never lacks them; others in the background. */
  #follow(entry: Entry, course: ParticleCourse, frame: number): ParticleStretch | null {
    const known = course.at(frame)
    if (known) return known
    entry.frame = frame
    try {
      if (course.isNear(frame)) return runStepsSync(course.reach(frame))
    } catch (error) {
      if (!(error instanceof ParticleWaitError)) throw error
    }
    if (!entry.running) this.#run(entry)
    return null
  }

  #start(key: string, signature: string, request: ParticleSimulationRequest, frame: number): Entry {
    const earlier = this.#entries.get(key)
    earlier?.running?.abort()
    const entry: Entry = {
      key,
      signature,
      request,
      status: CALCULATING,
      plan: null,
      whole: null,
      course: null,
      frame,
      running: null,
      usedAt: this.#now(),
      needed: 0,
      reserved: 0,
      users: new Set(earlier?.users),
    }
    this.#entries.set(key, entry)
    this.#run(entry)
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
   * Takes the memory that the particles need. Where these can't be kept whole, they are no others, but take longer.
   * Running simulations are waited for, as they give back what they didn't use.
   */
  async #reserve(entry: Entry, plan: EmissionPlan, signal: AbortSignal): Promise<'whole' | 'course'> {
    const whole = wholeBytes(plan)
    entry.reserved = 0
    entry.needed = Math.min(whole, courseBytes(plan))
    if (whole <= WHOLE_BYTES && this.#makeRoom(whole)) {
      entry.reserved = whole
      return 'whole'
    }
    while (!this.#makeRoom(entry.needed)) {
      const mayGetRoom = [...this.#entries.values()].some(({ running, reserved }) => running && reserved > 0)
      if (!mayGetRoom) throw new Error(OUT_OF_MEMORY)
      await pause(signal)
      signal.throwIfAborted()
    }
    entry.reserved = entry.needed
    return whole === entry.needed ? 'whole' : 'course'
  }

  #drop(entry: Entry) {
    entry.running?.abort()
    this.#entries.delete(entry.key)
    publishParticleStatus(entry.key, null)
  }

  #run(entry: Entry) {
    entry.running = new AbortController()
    publish(entry, CALCULATING)
    void this.#calculate(entry, entry.running.signal)
  }

  /** The whole simulation, or the stretch of its course that was asked for last. */
  async #calculate(entry: Entry, signal: AbortSignal) {
    const { request } = entry
    let publishedAt = this.#now()
    const onProgress = (progress: number) => {
      if (this.#now() - publishedAt <= PROGRESS_MS) return
      publishedAt = this.#now()
      publish(entry, { ...entry.status, state: 'calculating', progress })
    }
    const run = <Result>(steps: Steps<Result>) => runSteps(steps, signal, undefined, { sliceMs: SLICE_MS, onProgress })
    // Never within the call that asked for it.
    await nextTask()
    while (!signal.aborted) {
      try {
        entry.plan ??= await runSteps(planEmission(request), signal, undefined, { sliceMs: SLICE_MS })
        if (entry.course || (await this.#reserve(entry, entry.plan, signal)) === 'course') {
          entry.course ??= new ParticleCourse(request, entry.plan)
          await run(entry.course.reach(entry.frame))
        } else {
          entry.whole = await run(simulateParticles(request, entry.plan))
          entry.reserved = heldBytes(entry.whole)
        }
        return settle(entry, entry.plan)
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

function settle(entry: Entry, { total, limited }: EmissionPlan) {
  entry.running = null
  publish(entry, { state: 'ready', progress: 1, count: total, limited })
  for (const user of entry.users) user.onSettled()
}

function fail(entry: Entry, reason: unknown) {
  entry.running = null
  entry.reserved = 0
  const error = (reason instanceof Error && reason.message) || 'Particle precalculation failed'
  publish(entry, { ...CALCULATING, state: 'error', limited: error === OUT_OF_MEMORY, error })
  for (const user of entry.users) user.onSettled()
}
