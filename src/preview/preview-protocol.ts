import type { SvgPart } from '../render/compositor/raster/svg-rasterizer.ts'
import type { Project, SequenceInfo, WorkArea } from '../document/records/document-types.ts'
import type { Vec2 } from '../document/records/value-types.ts'
import type { FloatImage, FrameFlowOptions } from '../render/compositor/engine/video-source-types.ts'
import type { FontAxis } from '../render/content/fonts/font-file-parser.ts'
import type { ParticleStatuses } from '../render/content/particles/particle-statuses.ts'
import type { PuppetOverlayMesh } from '../render/content/puppet/overlay-meshes.ts'
import type { AnyCanvas } from '../render/gpu/gpu-context.ts'
import type { AudioRequest } from '../sound/audio-analysis.ts'
import type { DecodedSound } from '../sound/sound-decoding.ts'
import type { StructuralPatch } from './structural-patch-types.ts'

// Everything that the editor page and its preview worker say to each other. Messages are handled in order;
// records are copied, what is marked as transferred belongs to the other side from then on.

/** The project whole, when the worker has no copy; else the patch to the one sent last, or neither when it is that. */
export interface ProjectUpdate {
  project?: Project
  projectPatch?: StructuralPatch
}

export interface PixelSize {
  width: number
  height: number
}

export interface RenderRequest extends ProjectUpdate {
  /** Grows with every render of a client, from 1. */
  id: number
  time: number
  /** Scale of the composition's size. */
  resolution: number
  /** The size of the surface that shows the frame; absent means the frame's own. */
  surface?: PixelSize
  /** False only fills the cache; absent means true. */
  present?: boolean
  /** The resolution that the user chose: frames of one such value are cached. */
  cacheResolution: number
  /** Bytes. */
  budget: number
  diskBudget: number
  cacheReadable?: boolean
  cacheEligible?: boolean
  opticalFlowCacheOnly?: boolean
  liveMeshWanted?: boolean
  workArea?: WorkArea
  selection: { layerId: string; start: number; end: number } | null
}

export interface FrameReport {
  id: number
  /** Some media were not ready: the picture will change. */
  incomplete: boolean
  /** Incomplete, so the picture before was kept. */
  held: boolean
  /** Always null; "render-cost" follows. */
  renderMs: null
  gpuPending: boolean
  cached: boolean
  /** Some media are missing or can't be read. */
  lacksMedia?: boolean
  meshes?: [layerId: string, mesh: PuppetOverlayMesh][]
}

/** `from` and `to` are frames, both included. */
export type CacheCommand =
  | { kind: 'budget'; bytes: number }
  | { kind: 'purge' }
  | { kind: 'invalidate'; compId: string; from: number; to: number }

export type FrameRange = [from: number, to: number]

export interface CacheState {
  /** By composition id, ascending. */
  ranges: Record<string, FrameRange[]>
  bytes: number
  budget: number
  diskRanges: Record<string, FrameRange[]>
  diskBytes: number
  diskBudget: number
  /** Of the last "cache" message that was applied. */
  revision: number
}

export type MediaRequest =
  | {
      kind: 'video'
      key: string
      url: string
      time: number
      flow?: FrameFlowOptions
      sequence?: SequenceInfo
      reuseSequence?: boolean
      stamp?: number
    }
  | { kind: 'svg'; blob: Blob; hiRes: boolean; part?: SvgPart }
  | { kind: 'analysis'; request: AudioRequest }

export type MediaResult =
  | {
      kind: 'video'
      /** Transferred. */
      frame: VideoFrame | ImageBitmap | null
      stamp: number | null
      hdr?: FloatImage
      incomplete: boolean
      unchanged: boolean
    }
  | { kind: 'svg'; canvas: ImageBitmap; width: number; height: number }
  | { kind: 'analysis'; data: DecodedSound }

export interface AlphaSnapshot {
  /** 0 to 1, by rows from the top. */
  alpha: Float32Array
  width: number
  height: number
  /** Pixels for each composition pixel. */
  scale: number
}

export type PreviewWorkerCall =
  | { type: 'init'; canvas: AnyCanvas }
  | { type: 'visibility'; active: boolean; throughId: number }
  | { type: 'font'; family: string; buffer: ArrayBuffer; axes: FontAxis[]; continuous: boolean }
  | { type: 'cache'; revision: number; command: CacheCommand }
  | {
      type: 'cached-frame'
      id: number
      compId: string
      frame: number
      width: number
      height: number
      revision: number
    }
  | { type: 'evict'; assetId: string }
  | ({ type: 'sample'; id: number; time: number; resolution: number } & ProjectUpdate & Vec2)
  | ({ type: 'alpha'; id: number; time: number; layerId: string; compId?: string } & ProjectUpdate)
  | ({ type: 'render' } & RenderRequest)
  | { type: 'media-result'; id: number; result?: MediaResult; error?: string }
  | { type: 'ping'; id: number }
  /** The last call. */
  | { type: 'end' }

export type PreviewWorkerReport =
  | { type: 'ready' }
  | ({ type: 'frame' } & FrameReport)
  | { type: 'frame-cancelled'; id: number }
  | { type: 'frame-failed'; id: number; message: string }
  | { type: 'render-cost'; id: number; renderMs: number }
  | { type: 'cache-state'; cache: CacheState }
  | { type: 'particle-status'; statuses: ParticleStatuses }
  | { type: 'media'; id: number; request: MediaRequest }
  | { type: 'invalidate' }
  | { type: 'cached-frame-result'; id: number; pixels: Uint8Array<ArrayBuffer> | null }
  | { type: 'sample-result'; id: number; color: { r: number; g: number; b: number } | null }
  | { type: 'alpha-result'; id: number; snapshot: AlphaSnapshot | null }
  | { type: 'pong'; id: number }
  /** Final: the worker has stopped. */
  | { type: 'error'; message: string; reason: 'context-lost' | 'crash' | 'unsupported'; cacheBytes: number }
