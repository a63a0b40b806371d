import { invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import { drawnMatrix2D } from '../../../document/layers/layer-placement.ts'
import { layerOverlayMapper, type OverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import { pathToPolylineSvg } from '../../../document/layers/overlay-paths.ts'
import { mapPathAffine2D } from '../../../document/layers/shape-outlines.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { hasPicture } from '../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { findLayer } from '../../state/document-lookups.ts'
import type { EditorStoreState } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { layerLabelColor } from '../../state/label-colors.ts'
import type { DraggedShape } from './dragged-shape.ts'

export type DrawnKind = EditorStoreState['shapeToolKind']

/** The one selected layer, if a shape that is drawn now becomes a mask of it. */
export function maskTargetLayer(comp: Composition, selectedIds: readonly string[], time: number): Layer | null {
  const layer = selectedIds.length === 1 ? findLayer(comp, selectedIds[0]!) : null
  if (!layer?.visible || !hasPicture(layer) || isLayerLockedInComp(layer, comp)) return null
  return isLayerActiveAt(layer, time) ? layer : null
}

/** Straight lines for each curve of the outline that shows while a mask is drawn. */
const OUTLINE_STEPS = 48

/** A mask that is being drawn. In perspective it is drawn on the layer's plane, else as the composition has it. */
export class DrawnMask {
  readonly path: string
  readonly layerId: string
  readonly #layer: Layer
  readonly #mapper: OverlayMapper
  readonly #time: number
  readonly #toLayer: ReturnType<typeof invertAffine2D>

  private constructor(layer: Layer, maskId: string, place: { mapper: OverlayMapper; comp: Composition; time: number }) {
    this.layerId = layer.id
    this.path = `effects.${maskId}.path`
    this.#layer = layer
    this.#mapper = place.mapper
    this.#time = place.time
    this.#toLayer = place.mapper.projected ? null : invertAffine2D(drawnMatrix2D(place.comp, layer, place.time))
  }

  /** Null when the layer takes no mask, "missed" when the drag didn't begin on its plane. */
  static create(comp: Composition, layer: Layer, time: number, start: Vec2): DrawnMask | 'missed' | null {
    const mapper = layerOverlayMapper(comp, layer, time, drawnMatrix2D(comp, layer, time))
    if (mapper.projected && !mapper.toLocal(start)) return 'missed'
    const maskId = editorStore.getState().addMaskEffect(layer.id)
    return maskId ? new DrawnMask(layer, maskId, { mapper, comp, time }) : null
  }

  /** A point of the composition in the space that the mask is drawn in; null beside the layer's plane. */
  place(point: Vec2): Vec2 | null {
    return this.#mapper.projected ? this.#mapper.toLocal(point) : point
  }

  /** Answers what shows of it in the composition. */
  write(kind: DrawnKind, { center, size, phase }: DraggedShape, points: number): { d: string; color: string } {
    const drawn = primitiveShapePath(kind, center, size, { points, innerRatio: 0.5, phaseDeg: phase })
    const path = this.#toLayer ? mapPathAffine2D(drawn, this.#toLayer) : drawn
    editorStore.getState().setPropertyValue(this.layerId, this.path, path, this.#time, { interactive: true })
    return { d: pathToPolylineSvg(this.#mapper, path, OUTLINE_STEPS), color: layerLabelColor(this.#layer) }
  }
}
