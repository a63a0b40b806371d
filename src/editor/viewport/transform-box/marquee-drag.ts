import { boxCornersOverlap, quadsOverlap } from '../../../document/geometry/box-overlap.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { BoxDrag, DragScene } from '../drawing/box-drag.ts'
import { findBoxes } from './shown-boxes.ts'
import { marqueeRect } from '../drawing/marquee-rect.ts'

/** Selects every layer that a rectangle touches; with Shift, in addition to those that are selected. */
export function createMarqueeDrag({ comp, project, time }: DragScene, start: Vec2, isAdditive: boolean): BoxDrag {
  const { selectedLayerIds, selectLayers } = editorStore.getState()
  const kept = isAdditive ? selectedLayerIds : []
  // Nothing in the document changes meanwhile.
  const boxes = findBoxes(comp, project, comp.layers, time).filter(({ layer }) => !isLayerLockedInComp(layer, comp))
  return {
    threshold: 3,
    update({ point }) {
      const marquee = marqueeRect(start, point)
      const [min, max] = [marquee, { x: marquee.x + marquee.w, y: marquee.y + marquee.h }]
      const touched = boxes.filter(({ outline, corners }) =>
        outline ? quadsOverlap(outline, min, max) : boxCornersOverlap(corners, min, max),
      )
      selectLayers([...kept, ...touched.map(({ layer }) => layer.id)])
      return { marquee }
    },
    end(hasMoved) {
      if (!hasMoved && !isAdditive) selectLayers([])
    },
    cancel: () => selectLayers(selectedLayerIds),
  }
}
