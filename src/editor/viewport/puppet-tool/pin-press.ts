import type { Vec2 } from '../../../document/records/value-types.ts'
import { mapPointThroughMesh } from '../../../render/content/puppet/map-point-through-mesh.ts'
import { PUPPET_OVERLAY_MESHES } from '../../../render/content/puppet/overlay-meshes.ts'
import { editorStore } from '../../state/editor-store.ts'
import { createPointDrag, createPointMarquee, pressDistance, wayOnLayer } from '../drawing/point-drags.ts'
import { PointSelection } from '../drawing/point-selection.ts'
import type { BoxDrag } from '../drawing/box-drag.ts'
import { currentPuppetTarget, type PuppetTarget } from './puppet-target.ts'

export const PinSelection = new PointSelection({
  scope: 'puppet',
  find() {
    const target = currentPuppetTarget()
    return target && { ownerId: target.layer.id, ids: target.pins.map(({ id }) => id) }
  },
  remove(ids) {
    const target = currentPuppetTarget()
    if (target?.effectId) editorStore.getState().removePuppetPins(target.layer.id, target.effectId, ids)
  },
})

interface PinPress {
  point: Vec2
  /** Screen pixels per composition pixel. */
  scale: number
  shiftKey: boolean
}

/** Grabs the pin under the pointer. */
export function grabPin({ pins, mapper }: PuppetTarget, { point, scale, shiftKey }: PinPress): BoxDrag | null {
  // Later pins lie over earlier ones.
  const pin = pins.findLast(({ pos }) => pressDistance(mapper.toComp(pos), point, scale) < Infinity)
  if (!pin) return null
  const wasSelected = PinSelection.press(pin.id, shiftKey)
  const selectedIds = PinSelection.ids
  const moved = pins.filter(({ id }) => selectedIds.includes(id))
  return createPointDrag(PinSelection, { id: pin.id, wasSelected }, (pointer) => {
    const target = currentPuppetTarget()
    const way = target?.effectId ? wayOnLayer(target.mapper, point, pointer) : null
    if (!target?.effectId || !way) return
    const { currentTime, setPuppetPinPositions } = editorStore.getState()
    const moves = moved.map(({ id, pos }) => ({ id, pos: { x: pos.x + way.x, y: pos.y + way.y } }))
    setPuppetPinPositions(target.layer.id, target.effectId, moves, currentTime)
  })
}

/** A click sets a pin, a drag selects those in a rectangle. */
export function pressBesidePins({ pins, mapper }: PuppetTarget, { point }: PinPress): BoxDrag {
  const places = pins.map(({ id, pos }) => ({ id, at: mapper.toComp(pos) }))
  return createPointMarquee(PinSelection, point, places, () => addPin(point))
}

function addPin(point: Vec2) {
  const target = currentPuppetTarget()
  const place = target?.mapper.toLocal(point)
  if (!target || !place) return
  const { currentTime, addPuppetPin } = editorStore.getState()
  const pinId = addPuppetPin(target.layer.id, restPlace(target, place), currentTime, place)
  if (pinId) PinSelection.select([pinId])
}

/** Where the part of the picture that is seen at a place lies before any pin bends it. */
function restPlace({ layer, effectId }: PuppetTarget, place: Vec2): Vec2 {
  const mesh = effectId && PUPPET_OVERLAY_MESHES.get(layer.id)
  if (!mesh) return place
  const tris = mesh.surfaceTris.length > 0 ? mesh.surfaceTris : mesh.tris
  return mapPointThroughMesh(mesh.rest, mesh.verts, tris, place.x, place.y) ?? place
}
