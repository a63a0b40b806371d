import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import { clamp } from '../../base/clamp.ts'
import { type BakedBodyTrack, collectBakedTracks } from '../../rigid-bodies/baked-tracks.ts'
import type { RigidBodySimulation } from '../../rigid-bodies/rigid-body-simulation.ts'

interface PlayerState {
  /** Never beyond `lastSolved`. */
  frame: number
  lastSolved: number
  activity: 'idle' | 'playing' | 'baking'
}

const BAKE_SLICE_MS = 24

/** Plays, scrubs and bakes one simulation, on the display's refresh. Its owner stops it when that is out of date. */
export class SimulationPlayer {
  readonly simulation: RigidBodySimulation
  readonly state: ReadableStore<PlayerState>
  private readonly store
  /** Without any tracks when no active body took part. */
  private readonly onBake: (tracks: BakedBodyTrack[]) => void
  private request = 0

  constructor(simulation: RigidBodySimulation, onBake: (tracks: BakedBodyTrack[]) => void) {
    const { startFrame: frame, cachedThrough: lastSolved } = simulation
    this.simulation = simulation
    this.onBake = onBake
    this.state = this.store = createStore<PlayerState>({ frame, lastSolved, activity: 'idle' })
  }

  /** Ends playback, or a bake with nothing written. What is solved stays. */
  stop() {
    cancelAnimationFrame(this.request)
    this.store.set({ activity: 'idle' })
  }

  /** Solves nothing: it goes no further than what is solved. */
  showFrame(frame: number) {
    this.stop()
    this.store.set({ frame: clamp(Math.round(frame), this.simulation.startFrame, this.simulation.cachedThrough) })
  }

  stepBy(frames: number) {
    this.showFrame(this.store.get().frame + frames)
  }

  /** Playback always begins at the first frame. */
  togglePlayback() {
    const { activity } = this.store.get()
    if (activity === 'playing') return this.stop()
    if (activity === 'baking') return
    this.store.set({ frame: this.simulation.startFrame, activity: 'playing' })
    this.playNextAt(performance.now() + 1000 / this.simulation.comp.fps)
  }

  bakeSolvedFrames() {
    this.stop()
    this.onBake(collectBakedTracks(this.simulation))
  }

  bakeFullRange() {
    if (!this.simulation.hasActiveBody) return this.bakeSolvedFrames()
    this.stop()
    this.store.set({ activity: 'baking' })
    this.solveNextSlice()
  }

  /** No frame is skipped: one that is slow to solve lowers the rate. */
  private playNextAt(dueMs: number) {
    const { simulation } = this
    this.request = requestAnimationFrame((now) => {
      if (now < dueMs) return this.playNextAt(dueMs)
      const frame = this.store.get().frame + 1
      if (frame > simulation.endFrame) return this.stop()
      // Counted from when it was due: from the refresh, 24 frames a second would play as 20 on a 60 Hz display.
      this.playNextAt(Math.max(now, dueMs + 1000 / simulation.comp.fps))
      this.store.set({ frame, lastSolved: simulation.simulateTo(frame, Infinity) })
    })
  }

  private solveNextSlice() {
    const { simulation } = this
    this.request = requestAnimationFrame(() => {
      const lastSolved = simulation.simulateTo(simulation.endFrame, BAKE_SLICE_MS)
      if (lastSolved < simulation.endFrame) {
        this.solveNextSlice()
        return this.store.set({ lastSolved })
      }
      this.store.set({ frame: lastSolved, lastSolved })
      this.bakeSolvedFrames()
    })
  }
}
