import type { Composition, Project, WorkArea } from '../../../document/records/document-types.ts'
import { roundToFrame } from '../time-functions.ts'
import { plainRecord } from '../working-copy.ts'
import { bakeReplacedDrifts, followCompStart } from './comp-start.ts'
import { trimLayerEdge } from './layer-trimming.ts'
import { keepEarlierParticles } from './particle-lives.ts'

export interface CompPart {
  start: number
  duration: number
}

/** The part of a composition that a work area covers, in whole frames and at least one. */
export function workAreaPart({ fps, duration }: Composition, area: WorkArea): CompPart {
  const start = Math.max(0, roundToFrame(area.start, fps))
  return { start, duration: Math.max(1 / fps, roundToFrame(Math.min(area.end, duration), fps) - start) }
}

/**
 * Makes a part of a composition the whole: everything in it moves to the new start, and layers that `isTrimmed` accepts
 * end with it. Layers outside the part stay as long as they are.
 */
export function trimCompTo(
  comp: Composition,
  project: Project,
  { start, duration }: CompPart,
  isTrimmed: (layerId: string) => boolean,
): void {
  const frame = 1 / comp.fps
  for (const marker of (start !== 0 && comp.markers) || []) marker.time -= start
  if (start !== 0) for (const layer of comp.layers) bakeReplacedDrifts(plainRecord(comp), layer)
  comp.duration = duration
  const plainProject = plainRecord(project)
  for (const layer of comp.layers) {
    followCompStart(layer, start, comp.fps)
    if (!isTrimmed(layer.id) || layer.outPoint <= 0 || layer.inPoint >= duration) continue
    const { inPoint } = layer
    if (inPoint < 0) trimLayerEdge(layer, plainProject, 'in', 0, frame)
    if (inPoint < layer.inPoint) keepEarlierParticles(layer, layer.inPoint - inPoint)
    if (layer.outPoint > duration) trimLayerEdge(layer, plainProject, 'out', duration, frame)
  }
}
