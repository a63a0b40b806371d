import { type OverlayMapper, overlayMapperForLayer } from '../../../document/layers/overlay-mapper.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import { isVec2 } from '../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import type { BoxDrag } from '../drawing/box-drag.ts'
import { DRAG_THRESHOLD } from '../drawing/point-drags.ts'
import { editableEffects, type LayerEffect } from '../drawing/selected-effects.ts'
import { evaluatedParam, hasModifiers } from './effect-values.ts'

/** What an Average Color effect averages, in the layer's own pixels. */
export interface ColorArea extends LayerEffect {
  center: Vec2
  size: Vec2
  /** Modifiers say how large it is. */
  isDriven: boolean
  mapper: OverlayMapper
}

export function colorAreas(
  comp: Composition,
  project: Project,
  selectedIds: readonly string[],
  time: number,
): ColorArea[] {
  return editableEffects(comp, selectedIds, time).flatMap((owner): ColorArea[] => {
    if (owner.effect.effectId !== 'average-color') return []
    const read = (id: string) => evaluatedParam(comp, project, owner, id, time)
    const center = read('center') ?? { x: 0, y: 0 }
    const width = read('width') ?? 200
    const height = read('height') ?? 200
    if (!isVec2(center) || typeof width !== 'number' || typeof height !== 'number') return []
    const size = { x: Math.max(width, 1), y: Math.max(height, 1) }
    const isDriven = hasModifiers(owner, 'width') || hasModifiers(owner, 'height')
    return [{ ...owner, center, size, isDriven, mapper: overlayMapperForLayer(comp, owner.layer, time) }]
  })
}

/** Which side or corner of the area: −1, 0 or 1 along each axis. */
export type AreaGrip = readonly [x: number, y: number]

export function createAreaDrag({ effect: { id: effectId }, size: start }: ColorArea, [gx, gy]: AreaGrip): BoxDrag {
  return {
    threshold: DRAG_THRESHOLD,
    update({ point, shiftKey }) {
      const { project, currentTime } = editorStore.getState()
      const comp = getActiveComp(project)
      const area = comp && colorAreas(comp, project, [effectId], currentTime)[0]
      const place = area?.mapper.toLocal(point)
      if (!area || !place) return {}
      let width = gx === 0 ? start.x : Math.max(2 * Math.abs(place.x - area.center.x), 1)
      let height = gy === 0 ? start.y : Math.max(2 * Math.abs(place.y - area.center.y), 1)
      if (shiftKey && gx !== 0 && gy !== 0) {
        const growth = Math.max(width / start.x, height / start.y)
        width = Math.max(start.x * growth, 1)
        height = Math.max(start.y * growth, 1)
      }
      const write = (paramId: string, value: number) => ({
        id: area.layer.id,
        path: `effects.${effectId}.${paramId}`,
        value: Math.round(value * 10) / 10,
      })
      const writes = [...(gx === 0 ? [] : [write('width', width)]), ...(gy === 0 ? [] : [write('height', height)])]
      writeProperties(writes, currentTime)
      return {}
    },
  }
}
