import { useEffect, type RefObject } from 'react'
import { useSmoothWheelZoom, type ZoomTarget } from './use-smooth-wheel-zoom.ts'

/** The point of the composition that stays under the pointer while the wheel zooms. */
export interface ViewerZoomAnchor {
  compX: number
  compY: number
  clientX: number
  clientY: number
}

interface ViewerWheelZoomOptions {
  containerRef: RefObject<HTMLElement | null>
  /** Read by the viewer after `onZoom`, to keep the anchor in place. */
  zoomAnchorRef: RefObject<ViewerZoomAnchor | null>
  /** Holds the pan gesture that is in progress. */
  panRef: RefObject<unknown>
  compId: string
  compWidth: number
  compHeight: number
  recenterTick: number
  onZoom: (scale: number) => void
}

/** The wheel zoom of the composition's viewport. Answers how to stop it and forget its anchor. */
export function useViewerWheelZoom(options: ViewerWheelZoomOptions): () => void {
  const { containerRef, zoomAnchorRef, panRef, compId, compWidth, compHeight, recenterTick, onZoom } = options

  function begin({ clientX, clientY }: WheelEvent): ZoomTarget | null {
    const area = containerRef.current?.querySelector('.checkerboard')?.getBoundingClientRect()
    const scale = area ? area.width / compWidth : 0
    if (!area || !scale) return null
    const anchor = {
      compX: (clientX - area.left) / scale,
      compY: (clientY - area.top) / scale,
      clientX,
      clientY,
    }
    return {
      scale,
      update(next) {
        zoomAnchorRef.current = anchor
        onZoom(next)
      },
    }
  }

  const resetKey = [compId, compWidth, compHeight, recenterTick].join(':')
  const cancel = useSmoothWheelZoom({
    containerRef,
    begin,
    isInteracting: () => panRef.current !== null,
    resetKey,
  })
  useEffect(() => {
    zoomAnchorRef.current = null
  }, [zoomAnchorRef, resetKey])
  return () => {
    cancel()
    zoomAnchorRef.current = null
  }
}
