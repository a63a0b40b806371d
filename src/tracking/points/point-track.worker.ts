import { grayPatchOf } from './gray-patch.ts'
import { PointFollower } from './point-follower.ts'
import type { PointTrackReply, PointTrackRequest } from './point-track-messages.ts'

const followers = new Map<string, PointFollower>()

self.onmessage = ({ data }: MessageEvent<PointTrackRequest>) => self.postMessage(answer(data))

function answer({ trackerId, box, pixels, known }: PointTrackRequest): PointTrackReply {
  const patch = grayPatchOf(box, pixels)
  if (!known) return followers.get(trackerId)!.follow(patch)
  followers.set(trackerId, new PointFollower(known.settings, patch, known.position))
  return null
}
