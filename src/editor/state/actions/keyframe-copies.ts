import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { changeDocument } from '../document-commit.ts'
import { findActiveLayer, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState, KeyframeRef } from '../editor-store-types.ts'
import { arrangeKeyframes } from '../properties/handle-reach.ts'
import { addKeyframeCopies, copyKeyframe, frameReach } from '../properties/keyframe-merge.ts'
import { groupByProperty } from '../properties/keyframe-refs.ts'
import { editablePropertyAtPath } from '../properties/property-access.ts'
import { deselectLostKeyframes, uneditableLayerIds } from '../selection-cleanup.ts'
import { getState } from '../store-state.ts'
import { roundToFrame } from '../time-functions.ts'
import { plainRecord } from '../working-copy.ts'
import { keyframeKey } from '../selection-records.ts'

interface KeyframeCopyActions {
  /**
   * Starts a drag that leaves the keyframes behind: selects copies at the same times. Answers the copies by the
   * `keyframeKey` of their originals.
   */
  duplicateKeyframesForDrag: (refs: readonly KeyframeRef[]) => Map<string, KeyframeRef>
  /** The earliest copy lands at the time. The selection stays, but for what the copies replace. */
  duplicateKeyframes: (refs: readonly KeyframeRef[], time: number) => void
  duplicateKeyframesAtPlayhead: (refs: readonly KeyframeRef[]) => void
}

interface FoundKeyframes {
  layer: Layer
  path: string
  property: AnimatedProperty
  sources: Keyframe[]
}

function findKeyframes({ project }: EditorStoreState, refs: readonly KeyframeRef[]): FoundKeyframes[] {
  return groupByProperty(refs).flatMap(({ layerId, path, ids }) => {
    const layer = findActiveLayer(project, layerId)
    const property = layer && editablePropertyAtPath(layer, path)
    const sources = plainRecord(property?.keyframes ?? []).filter(({ id }) => ids.has(id))
    return layer && property && sources.length > 0 ? { layer, path, property, sources } : []
  })
}

function duplicateKeyframesForDrag(refs: readonly KeyframeRef[]): Map<string, KeyframeRef> {
  const copyOf = new Map<string, KeyframeRef>()
  changeDocument((draft) => {
    const locked = uneditableLayerIds(plainRecord(getActiveComp(draft.project)))
    const free = refs.filter(({ layerId }) => !locked.has(layerId))
    for (const { layer, path, property, sources } of findKeyframes(draft, free)) {
      const copies = sources.map((source) => copyKeyframe(source, source.time))
      addKeyframeCopies(layer, path, property, copies, true)
      for (const { source, copy } of copies) {
        const row = { layerId: layer.id, path }
        copyOf.set(keyframeKey({ ...row, kfId: source.id }), { ...row, kfId: copy.id })
      }
    }
    if (copyOf.size > 0) draft.selectedKeyframes = [...copyOf.values()]
  })
  return copyOf
}

function duplicateKeyframes(refs: readonly KeyframeRef[], time: number) {
  changeDocument((draft) => {
    const found = findKeyframes(draft, refs)
    const earliest = Math.min(...found.map(({ sources }) => sources[0]!.time))
    // On their own frames they would only give way to their copies, and no longer be selected.
    if (Math.abs(time - earliest) <= frameReach()) return
    for (const { layer, path, property, sources } of found) {
      const together = arrangeKeyframes(plainRecord(property.keyframes), sources)
      const copies = together.map((source) => copyKeyframe(source, Math.max(0, time + source.time - earliest)))
      addKeyframeCopies(layer, path, property, copies)
    }
    deselectLostKeyframes(draft)
  })
}

export const keyframeCopyActions: KeyframeCopyActions = {
  duplicateKeyframesForDrag,
  duplicateKeyframes,
  duplicateKeyframesAtPlayhead(refs) {
    const { project, currentTime } = getState()
    const comp = getActiveComp(project)
    if (comp) duplicateKeyframes(refs, roundToFrame(currentTime, comp.fps))
  },
}
