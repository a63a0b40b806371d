import { lazy } from 'react'
import { useEditor } from '../kit/use-editor.ts'
import { LazyWindow } from '../kit/windows/lazy-window.tsx'
import { editorStore } from '../state/editor-store.ts'

const TrackingWindow = lazy(async () => ({ default: (await import('./window/tracking-window.tsx')).TrackingWindow }))

/** The Track Motion window, while the editor's store names a layer for it. */
export function TrackingWindowHost() {
  const layerId = useEditor((state) => state.trackingWindowLayerId)
  if (layerId === null) return null
  return (
    <LazyWindow onClose={() => editorStore.getState().closeTrackingWindow()}>
      <TrackingWindow key={layerId} layerId={layerId} />
    </LazyWindow>
  )
}
