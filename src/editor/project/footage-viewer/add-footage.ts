import type { Asset } from '../../../document/records/document-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'

/** Puts a part of the footage into the open composition, at its playhead. */
export function addFootageToComposition({ id, name, type }: Asset, inPoint: number, outPoint: number): void {
  const { project, currentTime, addLayer, updateLayer } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!comp) return
  const start = Math.max(0, roundToFrame(currentTime, comp.fps))
  runInUndoBatch(() => {
    const layerId = addLayer(type, { assetId: id, name, assetDuration: outPoint - inPoint })
    updateLayer(layerId, (layer) => {
      const { props } = layer
      if (props.type === 'video') props.video.startTime = inPoint
      if (props.type === 'audio') props.audio.startTime = inPoint
      layer.outPoint += start - layer.inPoint
      layer.inPoint = start
    })
  })
}
