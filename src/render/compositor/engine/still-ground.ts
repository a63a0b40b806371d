import type { Steps } from '../../../base/cooperative-tasks.ts'
import { isSameValue } from '../../../base/same-value.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { allPixels, movedPixels } from '../../gpu/pixel-rect.ts'
import { currentFrame } from '../../gpu/texture-retention.ts'
import { runDrawing } from '../passes/drawing.ts'
import { alignedDrawing } from '../passes/textured-passes.ts'
import { type EngineContext, type FrameTargets, withCompleteness } from './engine-context.ts'
import type { GroundLevel, PlacedPicture, StillGround } from './engine-parts.ts'
import type { FrameJob } from './frame-job.ts'
import { lookOf } from './layer-looks.ts'
import { routeInFrame } from './layer-routes.ts'
import type { LayerStack } from './layer-stack.ts'
import type { SeenItem } from './seen-items.ts'
import { lookOfMatte } from './track-mattes.ts'

/** The lowest layers of a composition as they were drawn last. */
interface Ground {
  /**
   * From the bottom up, as far as they are known. `change` counts on through all of them, so that each look has a number
   * of its own. Those without a look never look as before.
   */
  layers: { look: unknown[] | null; change: number }[]
  lastUsed: number
}

/** An adjustment or a blend mode makes one picture of all below, which takes passes over the whole frame. */
function joinsAllBelow({ item: { state } }: SeenItem): boolean {
  return state.layer.adjustment === true || state.blendMode !== 'normal'
}

/** All that the layer adds to the picture below it depends on; null if that can't be said. */
function lookInStack(engine: EngineContext, frameJob: FrameJob, { item, needed }: SeenItem): unknown[] | null {
  const { comp: drawn, time } = frameJob.frame
  const { state, cuts } = item
  if (cuts.length > 0) return null
  const job = { state, drawn, time }
  const look = lookOf(engine, job, routeInFrame(engine, job, frameJob.camera))
  const matte = look && lookOfMatte(engine, frameJob, job)
  return matte && [look, state.opacity, state.blendMode, matte, needed]
}

/** Finds the layers from the bottom up that look as before, for keeping one picture of them all. */
export class StillGroundFinder implements StillGround {
  readonly #engine: EngineContext
  readonly #grounds = new Map<string, Ground>()
  #changes = 0

  constructor(engine: EngineContext) {
    this.#engine = engine
  }

  levels(frameJob: FrameJob, seen: readonly SeenItem[]): GroundLevel[] {
    const { takesShortcuts, scope, gl } = this.#engine
    const joinBelow = (end: number) => seen.slice(0, end).findLastIndex(joinsAllBelow) + 1
    const most = joinBelow(seen.length)
    // For an adjustment with echoes, the layers below it are drawn at many times of one frame.
    if (!takesShortcuts || most === 0 || scope.backdropDepth > 0) return []
    const key = `${frameJob.frame.comp.id} ${scope.path} ${scope.width} ${scope.height}`
    const layers = this.#layersOf(key, currentFrame(gl))
    const looksAsBefore = (index: number) => {
      const look = lookInStack(this.#engine, frameJob, seen[index]!)
      if (look && isSameValue(layers[index]?.look, look)) return true
      layers.splice(index, Infinity, { look, change: ++this.#changes })
      return false
    }
    // What has moved mostly moves on, and then nothing else above a join needs to be looked at.
    const moved = layers.length - 1
    const end = moved >= 0 && moved < most && !looksAsBefore(moved) ? joinBelow(moved) : most
    const levels: GroundLevel[] = []
    let latest = 0
    for (const [index, item] of seen.slice(0, end).entries()) {
      const isNew = index >= layers.length
      if (!looksAsBefore(index) && !(isNew && layers[index]!.look)) break
      latest = Math.max(latest, layers[index]!.change)
      if (joinsAllBelow(item)) levels.unshift({ count: index + 1, key: `${key} ${index}`, look: latest })
    }
    return levels
  }

  endFrame(): void {
    const frame = currentFrame(this.#engine.gl)
    for (const [key, { lastUsed }] of this.#grounds) if (lastUsed < frame - 2) this.#grounds.delete(key)
  }

  releaseDocument(): void {
    this.#grounds.clear()
  }

  #layersOf(key: string, frame: number): Ground['layers'] {
    const layers = this.#grounds.get(key)?.layers ?? []
    this.#grounds.set(key, { layers, lastUsed: frame })
    return layers
  }
}

interface GroundJob {
  frameJob: FrameJob
  seen: readonly SeenItem[]
  stack: LayerStack
  /** Adds some of the layers to the stack. */
  draw: (items: readonly SeenItem[]) => Steps<void>
}

/** Adds all layers to the stack; those at the bottom as an earlier frame has kept them, if they stand still. */
export function* drawOverGround(engine: EngineContext, own: FrameTargets, job: GroundJob): Steps<void> {
  const { frameJob, seen, stack, draw } = job
  const { ground, stills } = engine.parts
  const levels = ground.levels(frameJob, seen)
  let drawn = 0
  for (const { count, key, look } of levels) {
    const kept = stills.keptPicture(key, look)
    if (!kept) continue
    stack.replace(copyOf(engine, own, kept))
    drawn = count
    break
  }
  const [highest] = levels
  if (highest && highest.count > drawn) {
    // Layers above, which may move, leave nothing of it out.
    const lasting = seen.slice(drawn, highest.count).map((item) => ({ ...item, hidden: null }))
    const { isComplete } = yield* withCompleteness(engine, draw(lasting))
    const picture = isComplete ? stack.settled() : null
    if (picture) stills.keepPicture(highest.key, highest.look, picture)
    drawn = highest.count
  }
  yield* draw(seen.slice(drawn))
}

/** To be drawn on. */
function copyOf({ pass }: EngineContext, own: FrameTargets, { target, corner }: PlacedPicture): RenderTarget {
  const picture = own.next()
  const region = movedPixels(allPixels(target), corner)
  runDrawing(pass, picture, alignedDrawing(target.texture, corner, region, false))
  picture.opaque = movedPixels(target.opaque, corner)
  return picture
}
