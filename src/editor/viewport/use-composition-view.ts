import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { Vec2 } from '../../document/records/value-types.ts'
import { useAreaSize } from '../kit/use-area-size.ts'
import { useCtrlMiddleDragZoom } from '../kit/zoom/use-ctrl-middle-drag-zoom.ts'
import { useViewerWheelZoom, type ViewerZoomAnchor } from '../kit/zoom/use-viewer-wheel-zoom.ts'
import type { ViewZoom } from '../kit/zoom/zoom-options.ts'
import { fitScale, viewMargins, type Size } from './view-scale.ts'

interface ViewedComp extends Size {
  id: string
}

interface View {
  zoom: ViewZoom
  /** Whether the middle of the view is elsewhere than that of the composition. */
  isPanned: boolean
}

const START_VIEW: View = { zoom: 'fit', isPanned: false }

/** Each composition's own view, for as long as the panel lives. */
function useViews(compId: string) {
  const [views, setViews] = useState<ReadonlyMap<string, View>>(new Map())
  const change = (members: Partial<View>) =>
    setViews((present) => {
      const view = present.get(compId) ?? START_VIEW
      const next = { ...view, ...members }
      const isSame = next.zoom === view.zoom && next.isPanned === view.isPanned
      return isSame ? present : new Map(present).set(compId, next)
    })
  return [views.get(compId) ?? START_VIEW, change] as const
}

/**
 * Which part of a composition is seen, and how large. The container scrolls; its content is the composition's frame
 * with the margins round it.
 */
export function useCompositionView(comp: ViewedComp, rulerBand: number) {
  const containerRef = useRef<HTMLDivElement>(null)
  const panRef = useRef<unknown>(null)
  const anchorRef = useRef<ViewerZoomAnchor | null>(null)
  const centers = useRef(new Map<string, Vec2>())
  /** Where the panel itself has scrolled to, until the user scrolls on. */
  const placed = useRef<Vec2 | null>(null)
  const [recenterTick, setRecenterTick] = useState(0)
  const [view, changeView] = useViews(comp.id)
  const area = useAreaSize(containerRef)
  const fit = area.width > 0 ? fitScale(area, comp, rulerBand) : 0.5
  const scale = view.zoom === 'fit' ? fit : view.zoom
  const margins = viewMargins(area)

  function scrollTo(container: HTMLElement, left: number, top: number) {
    container.scrollLeft = left
    container.scrollTop = top
    placed.current = { x: container.scrollLeft, y: container.scrollTop }
  }

  /** The middle of the area beside the rulers, in pixels from the container's corner. */
  const middle = { x: (area.width + rulerBand) / 2, y: (area.height + rulerBand) / 2 }

  function noteCenter(container: HTMLElement) {
    const x = (container.scrollLeft + middle.x - margins.x) / scale
    const y = (container.scrollTop + middle.y - margins.y) / scale
    centers.current.set(comp.id, { x, y })
    const offset = Math.max(Math.abs(x - comp.width / 2), Math.abs(y - comp.height / 2))
    changeView({ isPanned: offset * scale > 1 })
  }

  const place = useEffectEvent(() => {
    const container = containerRef.current
    if (!container || panRef.current || area.width === 0) return
    const anchor = anchorRef.current
    anchorRef.current = null
    if (anchor) {
      const { left, top } = container.getBoundingClientRect()
      scrollTo(
        container,
        margins.x + anchor.compX * scale - (anchor.clientX - left),
        margins.y + anchor.compY * scale - (anchor.clientY - top),
      )
      return noteCenter(container)
    }
    const kept = view.zoom !== 'fit' || view.isPanned ? centers.current.get(comp.id) : undefined
    const center = kept ?? { x: comp.width / 2, y: comp.height / 2 }
    scrollTo(container, margins.x + center.x * scale - middle.x, margins.y + center.y * scale - middle.y)
  })
  useLayoutEffect(() => place(), [scale, view.zoom, comp.id, comp.width, comp.height, area, rulerBand, recenterTick])

  /** Scrolling that follows a resize or a zoom is none of the user's. */
  function onScroll() {
    const container = containerRef.current
    if (!container || container.clientWidth !== area.width || container.clientHeight !== area.height) return
    const isPlaced = placed.current?.x === container.scrollLeft && placed.current.y === container.scrollTop
    if (isPlaced) return
    placed.current = null
    noteCenter(container)
  }

  const cancelWheelZoom = useViewerWheelZoom({
    containerRef,
    zoomAnchorRef: anchorRef,
    panRef,
    compId: comp.id,
    compWidth: comp.width,
    compHeight: comp.height,
    recenterTick,
    onZoom: (zoom) => changeView({ zoom }),
  })

  const { zoomDragging, onPointerDownCapture } = useCtrlMiddleDragZoom(() => {
    const container = containerRef.current
    if (!container || panRef.current) return null
    cancelWheelZoom()
    const { left, top } = container.getBoundingClientRect()
    const anchor = {
      compX: (container.scrollLeft + middle.x - margins.x) / scale,
      compY: (container.scrollTop + middle.y - margins.y) / scale,
      clientX: left + middle.x,
      clientY: top + middle.y,
    }
    return {
      scale,
      update(zoom) {
        anchorRef.current = anchor
        changeView({ zoom })
      },
    }
  })

  /** Shows the composition's middle again. */
  function chooseZoom(zoom: ViewZoom) {
    cancelWheelZoom()
    centers.current.delete(comp.id)
    setRecenterTick((tick) => tick + 1)
    changeView({ zoom, isPanned: false })
  }

  useEffect(() => {
    if (!zoomDragging) return
    document.documentElement.classList.add('is-zoom-dragging')
    return () => document.documentElement.classList.remove('is-zoom-dragging')
  }, [zoomDragging])

  return {
    ...view,
    containerRef,
    panRef,
    fit,
    scale,
    margins,
    chooseZoom,
    cancelWheelZoom,
    onScroll,
    onPointerDownCapture,
  }
}
