import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import { drawnMatrix2D } from '../../../document/layers/layer-placement.ts'
import { shapeLayerPath } from '../../../document/layers/shape-outlines.ts'
import { contourCubics, type Cubic } from '../../../document/paths/bezier.ts'
import { contourVertexOffset, listContours } from '../../../document/paths/path-model.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import type { SnapPath } from '../snapping/snap-types.ts'

/** The layer whose own outlines can be snapped to while it is drawn on, and what of them is being changed. */
export interface PathSnapContext {
  layerId: string
  /** The property path of the outline that is being changed. */
  path?: string
  /** Leaves out all of it. */
  excludePath?: boolean
  /** Leaves out these vertices, counted through all contours, with the segments at them. */
  excludedVertices?: readonly number[]
}

/** The shape's outline and the masks of the layer, in the composition. */
export function ownOutlines(comp: Composition, context: PathSnapContext, t: number): SnapPath[] {
  const layer = findLayer(comp, context.layerId)
  if (!layer?.visible || layer.type === 'audio' || !isLayerActiveAt(layer, t)) return []
  const matrix = drawnMatrix2D(comp, layer, t)
  return pathsOf(comp, layer, t).flatMap(({ name, path }) => {
    const isChanged = name === context.path
    if (isChanged && context.excludePath) return []
    const excluded = new Set(isChanged ? context.excludedVertices : undefined)
    return listContours(path).flatMap((contour, index) => {
      const offset = contourVertexOffset(path, index)
      const isKept = (at: number) => !excluded.has(offset + (at % contour.vertices.length))
      const vertices = contour.vertices.filter((_, at) => isKept(at)).map(({ p }) => applyAffine2D(matrix, p))
      const segments = contourCubics(contour)
        .filter((_, at) => isKept(at) && isKept(at + 1))
        .map((cubic) => cubic.map((point) => applyAffine2D(matrix, point)) as unknown as Cubic)
      return vertices.length + segments.length > 0
        ? { id: `${layer.id}:original:${name}:${index}`, vertices, segments }
        : []
    })
  })
}

function pathsOf(comp: Composition, layer: Layer, t: number): { name: string; path: PathValue }[] {
  const { props, effects } = layer
  const drawn = props.type === 'shape' && props.shape.kind === 'path' ? props.shape.path : undefined
  const outline = drawn ? interpolateKeyframes(drawn, t) : shapeLayerPath(comp, layer, t)
  const masks = effects.flatMap(({ id, effectId }) => {
    const name = `effects.${id}.path`
    const property = effectId === 'mask' ? getPropertyAtPath(layer, name) : null
    return property ? { name, path: interpolateKeyframes(property, t) as PathValue } : []
  })
  return outline ? [{ name: 'props.shape.path', path: outline }, ...masks] : masks
}
