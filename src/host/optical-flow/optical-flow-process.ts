/*
 * Runs the optical-flow work of one consumer through a queue, so that the helper sees one task at
 * a time. An infer request is validated, waits its turn, starts the helper if none runs, uploads
 * its pair if needed and then asks for the frame. Callers may leave out the images; they are told
 * when the pair is missing and can send it. When the helper ends, the sessions and the backend are
 * reset, and the next task starts a new one.
 */
import type {
  OpticalFlowBackend,
  OpticalFlowFrame,
  OpticalFlowMissingPair,
  OpticalFlowRequest,
  OpticalFlowStatus,
} from '../../bridge/desktop-bridge.ts'
import { FlowHelperConnection } from './flow-helper-connection.ts'
import { MAX_PIXELS, nextNumber, OPS, type FlowFrame } from './flow-protocol.ts'
import { validateResources } from './flow-resources.ts'
import { FlowSessions, type FlowSession } from './flow-sessions.ts'

/** For one answer of the helper, which may have to do without a GPU. */
const ANSWER_BUDGET_MS = 120_000
const MAX_FAILURES = 3
const MAX_QUEUED = 16
const MAX_QUEUED_BYTES = 192 * 1024 * 1024
const MAX_SIDE = 8192
const KEY = /^[\w:.-]{1,240}$/

const isSide = (value: unknown) => Number.isInteger(value) && (value as number) >= 1 && (value as number) <= MAX_SIDE

/**
 * Images come both or not at all; without them the request relies on a pair uploaded earlier. Both
 * sides may be within 8192 and still be too large together: 8192 by 2048 is exactly `MAX_PIXELS`,
 * one more row is refused.
 */
function validateInput({ key, width, height, time, left, right }: OpticalFlowRequest): void {
  const isValid =
    typeof key === 'string' &&
    KEY.test(key) &&
    isSide(width) &&
    isSide(height) &&
    width * height <= MAX_PIXELS &&
    typeof time === 'number' &&
    time > 0 &&
    time < 1
  if (!isValid) throw new Error('Invalid Optical Flow request')
  const isImage = (pixels: unknown) => pixels instanceof Uint8Array && pixels.length === width * height * 3
  const hasNone = left === undefined && right === undefined
  if (!hasNone && !(isImage(left) && isImage(right))) throw new Error('Invalid Optical Flow pixels')
}

interface ProcessOptions {
  /** The script that stands in when the native helper isn't installed. */
  ownProgram?: string
  onChange?: (status: OpticalFlowStatus) => void
}

/**
 * The helper program of one editor page: started when it's first needed, fed one task at a time, started again on the
 * processor after a failure, and given up after the third.
 */
export class OpticalFlowProcess {
  private readonly root: string
  private readonly ownProgram: string | undefined
  private readonly onChange: (status: OpticalFlowStatus) => void
  private helper: FlowHelperConnection | null = null
  /**
   * The greeting of the running helper, shared by all tasks; null means that the next task has to
   * start one.
   */
  private ready: Promise<unknown> | null = null
  private readonly sessions = new FlowSessions()
  private backend: OpticalFlowBackend = 'unavailable'
  /**
   * Goes up when a helper starts or ends and when its backend changes, so a caller can tell that
   * earlier state is gone.
   */
  private generation = 0
  private lastSession = 0
  private failures = 0
  private isDisposed = false
  private tail: Promise<unknown> = Promise.resolve()
  private queued = 0
  private queuedBytes = 0

  constructor(root: string, { ownProgram, onChange = () => {} }: ProcessOptions = {}) {
    this.root = root
    this.ownProgram = ownProgram
    this.onChange = onChange
  }

  async infer(input: OpticalFlowRequest): Promise<OpticalFlowFrame | OpticalFlowMissingPair> {
    validateInput(input)
    // Read before queueing, so a restart during the wait counts too. The very first start also
    // does: 0 before, 1 after.
    const before = this.generation
    // Validation made both images equally long, so twice the left one is the size of the pair.
    return this.enqueue(2 * (input.left?.length ?? 0), async () => {
      await this.start()
      const { width, height, time } = input
      const session = await this.sessionFor(input)
      if (!session) return { missingPair: true, generation: this.generation, backend: this.backend }
      const { payload } = await this.request({ op: OPS.infer, session: session.id, width, height, time })
      return {
        pixels: new Uint8Array(payload),
        width,
        height,
        backend: this.backend,
        generation: this.generation,
        restarted: this.generation !== before,
      }
    })
  }

  /** Never fails. */
  status(): Promise<OpticalFlowStatus> {
    return this.enqueue(0, () => this.start()).then(
      () => ({ available: true, backend: this.backend, generation: this.generation }),
      (error: Error) => this.unavailable(error),
    )
  }

  release(prefix: string): Promise<void> {
    return this.enqueue(0, async () => {
      for (const { id } of this.sessions.forget(prefix)) {
        // Without a helper there is nothing to release, and none is started for it.
        if (this.helper) await this.request({ op: OPS.release, session: id })
      }
    })
  }

  dispose(): void {
    // Set first, so that tasks still in the queue fail at their turn instead of starting a new
    // helper. Ending it here is not a fault and doesn't count as a failure.
    this.isDisposed = true
    this.helper?.end(new Error('Optical Flow helper stopped'))
  }

  private enqueue<Result>(bytes: number, task: () => Promise<Result>): Promise<Result> {
    // Refused before the counters go up, since only a queued task brings them down again. The
    // running task counts as queued.
    if (this.queued >= MAX_QUEUED || this.queuedBytes + bytes > MAX_QUEUED_BYTES) {
      return Promise.reject(new Error('Optical Flow queue is full'))
    }
    this.queued++
    this.queuedBytes += bytes
    const run = async () => {
      if (this.isDisposed) throw new Error('Optical Flow consumer was released')
      return task()
    }
    const result = this.tail.then(run).finally(() => {
      this.queued--
      this.queuedBytes -= bytes
    })
    // The next task has to run after a failure too, so the chain swallows the error that the
    // caller gets through `result`.
    this.tail = result.catch(() => {})
    return result
  }

  private async start(): Promise<void> {
    if (this.ready) {
      await this.ready
      return
    }
    if (this.failures >= MAX_FAILURES) {
      throw new Error('Optical Flow repeatedly failed. Restart the desktop application.')
    }
    // Missing files throw here, before any state changes: that counts as no failure, and the next
    // task looks again.
    const helper = new FlowHelperConnection(validateResources(this.root, this.ownProgram), {
      usesProcessor: this.failures > 0,
      timeout: ANSWER_BUDGET_MS,
      onEnd: (error, isFault) => this.helperEnded(error, isFault),
    })
    // Has to be set before the greeting, because `request` refuses without a helper.
    this.helper = helper
    this.generation++
    // A helper that answers the greeting with an error is still running and has to be ended. After
    // a crash this `end` does nothing.
    this.ready = this.request({ op: OPS.hello }).catch((error: Error) => {
      helper.end(error, true)
      throw error
    })
    await this.ready
  }

  private helperEnded(error: Error, isFault: boolean) {
    // Never reset by a success: after the third fault `start` refuses for good.
    if (isFault) this.failures++
    this.helper = null
    this.ready = null
    this.backend = 'unavailable'
    this.generation++
    // The pairs were lost with the program; a kept entry would send a session number that the next
    // helper doesn't know.
    this.sessions.forget()
    this.onChange(this.unavailable(error))
  }

  private unavailable({ message }: Error): OpticalFlowStatus {
    return { available: false, backend: 'unavailable', generation: this.generation, error: message }
  }

  private async request(fields: Omit<Parameters<FlowHelperConnection['request']>[0], 'id'>): Promise<FlowFrame> {
    if (!this.helper) throw new Error('Optical Flow helper is not running')
    const { helper } = this
    const frame = await helper.request(fields)
    // The helper can end between its answer and this line; its backend then no longer applies.
    if (helper === this.helper) this.noteBackend(frame.backend === 2 ? 'gpu' : 'cpu')
    return frame
  }

  private noteBackend(backend: OpticalFlowBackend) {
    if (backend === this.backend) return
    // Coming from `unavailable`, the start has already raised the generation.
    if (this.backend !== 'unavailable') this.generation++
    this.backend = backend
    this.onChange({ available: true, backend, generation: this.generation })
  }

  /** The pair as the helper holds it; null when it hasn't got the frames. */
  private async sessionFor({ key, width, height, left, right }: OpticalFlowRequest): Promise<FlowSession | null> {
    const known = this.sessions.find(key)
    if (known) {
      if (known.width === width && known.height === height) return known
      throw new Error('Optical Flow session dimensions changed')
    }
    if (!left || !right) return null
    for (const { id } of this.sessions.makeRoom({ width, height })) {
      // The helper may have lost the pair by itself; the new one doesn't depend on it.
      await this.request({ op: OPS.release, session: id }).catch(() => {})
    }
    // Numbers go on across restarts instead of beginning again with each helper.
    const session = { id: (this.lastSession = nextNumber(this.lastSession)), width, height }
    const payload = Buffer.concat([left, right])
    await this.request({ op: OPS.upload, session: session.id, width, height, payload })
    // Recorded only once the upload has succeeded, so a failed one is never taken for a pair that
    // the helper holds.
    this.sessions.keep(key, session)
    return session
  }
}
