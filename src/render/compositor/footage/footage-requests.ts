import type { Asset } from '../../../document/records/document-types.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { FrameFlowOptions } from '../engine/video-source-types.ts'
import { type VideoSeek, timeKey } from './video-seeks.ts'

/** One picture to decode, whoever shows it. */
export interface FootageRequest {
  asset: Asset & { objectUrl: string }
  mediaTime: number
  flow: FrameFlowOptions
  /** Names the picture: the same one has the same position in later frames. */
  position: string
  uses: VideoSeek[]
}

/** Of one asset's pictures in a frame. Hundreds of echoes of a large film would fill the GPU. */
const MAX_PICTURE_BYTES = 2 ** 30

/** The pictures to decode for a frame, by asset id, in the order in which they play. Offline media have none. */
export function footageRequests(
  { frame, scope }: EngineContext,
  uses: readonly VideoSeek[],
  flowCacheOnly: boolean,
): Map<string, FootageRequest[]> {
  const requests = new Map<string, FootageRequest>()
  // Film has no more to follow than its own pixels.
  const resolution = Math.min(1, scope.resScale)
  for (const use of uses) {
    const asset = frame.assets.get(use.assetId)
    if (!asset?.objectUrl) continue
    const { isEnabled, engine, motionBlur } = use.flow
    const flowKey = isEnabled ? `${engine} ${frame.mode} ${resolution} ${JSON.stringify(motionBlur)}` : ''
    const position = [asset.id, asset.objectUrl, asset.sequence?.fps ?? '', timeKey(use.mediaTime), flowKey].join(' ')
    const known = requests.get(position)
    if (known) known.uses.push(use)
    else {
      const flow: FrameFlowOptions = {
        enabled: isEnabled,
        resolution,
        engine,
        ...(motionBlur && { motionBlur }),
        mode: frame.mode,
        cacheOnly: frame.mode !== 'export' && flowCacheOnly,
        ...(asset.hdr && { unsupported: 'HDR/EXR footage is not supported by Optical Flow' }),
      }
      const online = { ...asset, objectUrl: asset.objectUrl }
      requests.set(position, { asset: online, mediaTime: use.mediaTime, flow, position, uses: [use] })
    }
  }
  const byAsset = new Map<string, FootageRequest[]>()
  for (const request of requests.values()) {
    const own = byAsset.get(request.asset.id)
    if (own) own.push(request)
    else byAsset.set(request.asset.id, [request])
  }
  const inOrder = (a: FootageRequest, b: FootageRequest) => a.mediaTime - b.mediaTime
  for (const [assetId, own] of byAsset) byAsset.set(assetId, thinOut(own).toSorted(inOrder))
  return byAsset
}

/** Leaves out frames at even distances when they are too many. The first request, for the frame itself, stays. */
function thinOut(requests: FootageRequest[]): FootageRequest[] {
  const { width = 1920, height = 1080, fps = 60, hdr } = requests[0]!.asset
  const most = Math.max(8, Math.floor(MAX_PICTURE_BYTES / (width * height * (hdr ? 16 : 4) * (4 / 3))))
  if (requests.length <= most) return requests
  const frameOf = ({ mediaTime }: FootageRequest) => Math.floor(mediaTime * fps + 1e-3)
  const frames = [...new Set(requests.map(frameOf))].toSorted((a, b) => a - b)
  const step = Math.ceil(frames.length / most)
  const kept = new Set(frames.filter((_frame, index) => index % step === 0))
  return requests.filter((request, index) => index === 0 || kept.has(frameOf(request)))
}
