import { type Bounds, growBounds, intersectBounds, mapBounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import type { LayerFrame, LayerJob } from '../../content/raster/layer-job.ts'
import { hasEffect } from '../engine/effect-lists.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import { effectPlace, paintedBounds } from './content-rect.ts'
import { areaBefore, reachingPasses, shownThroughEffects } from './effect-reach.ts'

/** In frames. */
const LARGEST_AREA = 4
/** For smooth edges. */
const BORDER = 2

const isAdjusting = ({ state }: LayerJob) => state.layer.adjustment && state.effects.length > 0
const sizeOf = ({ minX, minY, maxX, maxY }: Bounds) => (maxX - minX) * (maxY - minY)

/**
 * What has to be drawn of the frame and of what lies round it, because effects of adjustment layers read it. `near` is
 * half a frame on each side: that much counts where nobody can say where layers end.
 */
export function adjustedArea(engine: EngineContext, frame: LayerFrame, shown: Bounds, near: Bounds): Bounds {
  const jobs = frame.layers
    .filter(({ isMatteSource, opacity }) => !isMatteSource && opacity > 0)
    .map((state): LayerJob => ({ state, drawn: frame.comp, time: frame.time }))
  const adjusting = jobs.filter(isAdjusting)
  let area = shown
  let most: Bounds | null = null
  for (const job of adjusting.toReversed()) {
    const place = effectPlace(engine, job)
    for (const effect of job.state.effects.toReversed()) {
      const wanted = uniteBounds(shown, areaBefore(effect, area, place))
      if (sizeOf(wanted) === sizeOf(shown)) continue
      most ??= largestArea(contentsOf(engine, jobs, shown, near), shown, near)
      area = intersectBounds(wanted, most) ?? shown
    }
  }
  return area
}

/** Where the picture shows that effects of adjustment layers read. */
function contentsOf(engine: EngineContext, jobs: readonly LayerJob[], shown: Bounds, near: Bounds): Bounds {
  const top = jobs.findLast(isAdjusting)!
  let all = shown
  for (const job of jobs) {
    const isElsewhere = ['ghosts', 'stutter', 'temporal-blur'].some((id) => hasEffect(job.state.effects, id))
    if (isElsewhere || (isAdjusting(job) && job !== top)) return uniteBounds(all, near)
    if (job === top) break
    if (!job.state.layer.adjustment) all = uniteBounds(all, layerBounds(engine, job, near) ?? near)
  }
  const place = effectPlace(engine, top)
  const passes = reachingPasses(place.effects.at(-1)!)
  // Of what the very last pass draws, only the frame is looked at.
  const isLast = passes.length === 1 && !passes[0]!.blurs
  return shownThroughEffects(all, isLast ? { ...place, effects: place.effects.slice(0, -1) } : place, near)
}

/** Null when that can't be said. */
function layerBounds(engine: EngineContext, job: LayerJob, near: Bounds): Bounds | null {
  if (job.state.world) return null
  let all: Bounds | null = null
  for (const moment of engine.parts.motionBlur.moments(job)) {
    const painted = paintedBounds(engine, moment)
    if (!painted) return null
    const place = effectPlace(engine, moment)
    const shown = shownThroughEffects(growBounds(mapBounds(place.matrix, painted), BORDER, BORDER), place, near)
    all = all ? uniteBounds(all, shown) : shown
  }
  return all
}

/** What is near comes first; the rest as far as there is room for it. */
function largestArea(contents: Bounds, shown: Bounds, near: Bounds): Bounds {
  const first = uniteBounds(shown, intersectBounds(contents, near) ?? shown)
  const at = (share: number): Bounds => ({
    minX: first.minX + share * (contents.minX - first.minX),
    minY: first.minY + share * (contents.minY - first.minY),
    maxX: first.maxX + share * (contents.maxX - first.maxX),
    maxY: first.maxY + share * (contents.maxY - first.maxY),
  })
  const room = LARGEST_AREA * sizeOf(shown)
  if (sizeOf(contents) <= room) return contents
  let [fits, exceeds] = [0, 1]
  for (let step = 0; step < 12; step++) {
    const middle = (fits + exceeds) / 2
    if (sizeOf(at(middle)) <= room) fits = middle
    else exceeds = middle
  }
  return at(fits)
}
