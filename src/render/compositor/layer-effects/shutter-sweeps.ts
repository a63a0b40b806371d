import { isSameValue } from '../../../base/same-value.ts'
import { withinFrame } from '../../../document/evaluation/open-shutter.ts'
import { layerPlaneHomography } from '../../../document/geometry/camera-projection.ts'
import type { CameraView } from '../../../document/records/geometry-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { ProjectionPlan, ShutterSweep } from '../engine/engine-parts.ts'
import { reEval } from '../engine/spliced-layers.ts'
import { isStaticContent, isStaticWithOthers } from '../engine/static-content.ts'

/** A 3D layer at one moment of the shutter, with what the camera sees of it then. */
interface ProjectedSample {
  job: LayerJob
  camera: CameraView
  /** Null when it looks as if it were flat. */
  plan: ProjectionPlan | null
}

export interface ProjectedSweep extends ShutterSweep {
  readonly samples: readonly ProjectedSample[]
  /** One flat picture serves all samples. */
  readonly isOnePicture: boolean
}

interface SweepTimes {
  layer: readonly number[]
  /** When the camera is looked through; as many. */
  camera: readonly number[]
  /** When the pictures of films are taken. */
  footage: number
}

/** The layer as the camera sees it while the shutter is open. Null when no sample needs a projection. */
export function projectSamples(
  engine: EngineContext,
  { state, drawn, time: frameTime }: LayerJob,
  times: SweepTimes,
): ProjectedSample[] | null {
  if (!state.world || engine.scope.groupMatrix) return null
  const { projection } = engine.parts
  const samples = times.layer.flatMap((time, index): ProjectedSample[] => {
    const job = { state: reEval(state, time, times.footage), drawn, time }
    if (!job.state.world) return []
    const cameraTime = times.camera[index]!
    const camera = withinFrame(frameTime, cameraTime, () => projection.cameraAt(drawn, cameraTime))
    return [{ job, camera, plan: projection.planOf(job, () => camera) }]
  })
  return samples.some(({ plan }) => plan) ? samples : null
}

/** Whether all samples are the same picture. */
export function isStillSweep(job: LayerJob, samples: readonly ProjectedSample[]): boolean {
  const [first, ...others] = samples
  if (!first) return false
  const last = others.at(-1) ?? first
  if (!isStaticContent(job.state) && !isStaticWithOthers(job, first.job.time, last.job.time)) return false
  const place = placeOf(first)
  return others.every((sample) => {
    if (!isSameValue(lensOf(sample.camera), lensOf(first.camera))) return false
    return isNearly(placeOf(sample), place, 1e-6)
  })
}

function placeOf({ job, camera }: ProjectedSample): number[] {
  return [...layerPlaneHomography(job.state.world!, camera), ...job.state.matrix]
}

/** What besides its place decides what a camera shows, such as its focus. */
function lensOf({ view: _view, zoom: _zoom, centerX: _x, centerY: _y, near: _near, ...lens }: CameraView): object {
  return lens
}

/** Each entry within a tolerance relative to its size. */
export function isNearly(a: readonly number[], b: readonly number[], tolerance: number): boolean {
  return a.every((value, index) => {
    const other = b[index]!
    return Math.abs(value - other) <= tolerance * Math.max(1, Math.abs(value), Math.abs(other))
  })
}
