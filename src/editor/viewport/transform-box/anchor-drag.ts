import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { createAnchorMover } from '../../commands/align/anchor-mover.ts'
import { lockPointToAxis } from '../../services/viewport-input-state.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { BoxDrag, DragScene } from '../drawing/box-drag.ts'
import { snapPoint } from '../snapping/snap-engine.ts'
import { findSnapTargets, type SnapTargets } from '../snapping/snap-targets.ts'
import type { SnapResult } from '../snapping/snap-types.ts'
import { layerSpaceOf } from './scale-drag.ts'

/** Snaps the anchor point, also to the layer that it belongs to. */
function anchorSnapping({ comp, project, time, scale }: DragScene) {
  let targets: SnapTargets | null = null
  return (point: Vec2, direction: Vec2 | null): (SnapResult & { position: Vec2 }) | null => {
    const { snappingEnabled, anchorSnapTargets, guides } = editorStore.getState()
    if (!snappingEnabled) return null
    targets ??= findSnapTargets({
      composition: comp,
      project,
      time,
      scale,
      guides: guides[comp.id] ?? [],
      targets: anchorSnapTargets,
      excludedLayerIds: new Set(),
    })
    return snapPoint(targets, point, direction)
  }
}

export function createAnchorDrag(scene: DragScene, box: LayerBox): BoxDrag | null {
  const { layer, anchorComp } = box
  const toLocal = layerSpaceOf(box)
  if (!toLocal) return null
  const { anchor, moveBy } = createAnchorMover(scene.comp, layer, scene.time)
  const snap = anchorSnapping(scene)
  return {
    threshold: 3,
    update({ point, shiftKey }) {
      const locked = shiftKey ? lockPointToAxis(anchorComp, point) : point
      const direction = shiftKey ? { x: locked.x - anchorComp.x, y: locked.y - anchorComp.y } : null
      const snapped = snap(locked, direction)
      const local = toLocal(snapped?.position ?? locked)
      if (local) moveBy({ x: local.x - anchor.x, y: local.y - anchor.y })
      return snapped ? { snap: snapped } : {}
    },
  }
}
