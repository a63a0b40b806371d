import type { Cubic } from '../../../document/paths/bezier.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Region } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { Guide, SnapTargetSet } from '../../state/editor-store-types.ts'

// All in composition pixels.

/** An outline that can be snapped to. */
export interface SnapPath {
  id: string
  vertices: readonly Vec2[]
  segments: readonly Cubic[]
  /** The filled area that the outline belongs to. */
  region?: Region
  hole?: boolean
}

export type SnapLineSource = 'compCenter' | 'compBounds' | 'guide' | 'layerBounds'

export interface SnapLine {
  /** "x" is a vertical line. */
  axis: 'x' | 'y'
  pos: number
  source: SnapLineSource
  bounds?: { layerId: string; min: Vec2; max: Vec2 }
}

/** What a drag has latched onto. Handed back with the next move, it holds on while the pointer stays near. */
export interface SnapAttachment {
  pathId: string
  sourceIndex: number
  vertexIndex?: number
  sourcePathId?: string
}

export interface SnapPoint {
  pos: Vec2
  /** "point" on a vertex, "line" on an edge. */
  kind: 'point' | 'line'
  path: SnapPath
  attachment: SnapAttachment
}

export interface SnapResult {
  /** To be added to the drag. */
  correction: Vec2
  /** At most one for each axis, x first. */
  lines: readonly SnapLine[]
  point?: SnapPoint
  /** Where a single point or a drop lands. */
  position?: Vec2
}

/** Where and to what something snaps. */
export interface SnapScene {
  composition: Composition
  project: Project
  time: number
  /** Of the composition. */
  guides: readonly Guide[]
  targets: SnapTargetSet
  /** Screen pixels per composition pixel. */
  scale: number
  /** Layers that are no targets, as they are being moved. */
  excludedLayerIds: ReadonlySet<string>
  /** More outlines to snap to. */
  extraPaths?: readonly SnapPath[]
}
