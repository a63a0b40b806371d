import type { BodyPose } from './layer-pose.ts'
import type { RigidBodySimulation } from './rigid-body-simulation.ts'

export interface BakedPose extends BodyPose {
  /** Of the simulated composition. */
  frame: number
}

export interface BakedBodyTrack {
  layerId: string
  poses: readonly BakedPose[]
}

/** The frames solved so far, for each active body that took part in any of them. */
export function collectBakedTracks(simulation: RigidBodySimulation): BakedBodyTrack[] {
  const tracks = new Map<string, BakedPose[]>()
  for (let frame = simulation.startFrame; frame <= simulation.cachedThrough; frame++) {
    for (const [layerId, pose] of simulation.posesAt(frame) ?? []) {
      if (!tracks.has(layerId)) tracks.set(layerId, [])
      tracks.get(layerId)!.push({ frame, ...pose })
    }
  }
  return Array.from(tracks, ([layerId, poses]) => ({ layerId, poses }))
}
