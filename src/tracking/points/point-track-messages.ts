import type { TrackSample } from '../../document/records/tracking-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import type { PixelBox } from './gray-patch.ts'
import type { FollowSettings } from './point-follower.ts'

/** A part of a frame for one tracker. Each request is answered, in order. */
export interface PointTrackRequest {
  trackerId: string
  box: PixelBox
  /** Red, green, blue and alpha; transferred. */
  pixels: Uint8ClampedArray<ArrayBuffer>
  /** Tells where the feature is, so that it is learned anew; without this it is searched for. */
  known?: { settings: FollowSettings; position: Vec2 }
}

/** Null for a feature that was learned. */
export type PointTrackReply = TrackSample | null
