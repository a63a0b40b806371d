import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { readRigidBodyWorld } from '../../../rigid-bodies/rigid-body-settings.ts'
import { useSpacePanHeld } from '../../kit/space-pan-state.ts'
import { readPanelColor } from '../../kit/tool-windows/overlay-style.ts'
import { useAreaSize } from '../../kit/use-area-size.ts'
import { useStore } from '../../kit/use-store.ts'
import { useCtrlMiddleDragZoom } from '../../kit/zoom/use-ctrl-middle-drag-zoom.ts'
import { useSmoothWheelZoom, type ZoomTarget } from '../../kit/zoom/use-smooth-wheel-zoom.ts'
import type { ViewZoom } from '../../kit/zoom/zoom-options.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { Marquee } from '../marquee.tsx'
import { drawScene } from './draw-scene.ts'
import styles from './rigid-body-viewport.module.css'
import { pointWithin, useViewportGestures } from './use-viewport-gestures.ts'
import { type ViewportScene, viewTransform, type ViewTransform } from './viewport-scene.ts'

const CENTERED: Vec2 = { x: 0, y: 0 }

interface RigidBodyViewportProps extends ViewportScene {
  comp: Composition
  layers: readonly Layer[]
  time: number
  selectedIds: readonly string[]
  onSelect: (ids: readonly string[], isAdditive: boolean) => void
  onFitScale: (scale: number) => void
  zoom: ViewZoom
  onZoomChange: (scale: number) => void
  /** A change puts the composition back in the middle. */
  recenterTick: number
}

/** Shows colliders, fields and walls at one frame, and lets them be picked. */
export function RigidBodyViewport(props: RigidBodyViewportProps) {
  const { comp, shapes, fields, selectedIds, onSelect, onFitScale, zoom, onZoomChange, recenterTick } = props
  const containerRef = useRef<HTMLDivElement>(null)
  const area = useAreaSize(containerRef)
  const [panned, setPanned] = useState({ pan: CENTERED, recenterTick })
  const pan = panned.recenterTick === recenterTick ? panned.pan : CENTERED
  const onPan = (next: Vec2) => setPanned({ pan: next, recenterTick })
  const fit = Math.min(area.width / comp.width, area.height / comp.height) || 1
  const view = viewTransform(area, comp, zoom === 'fit' ? fit : zoom, pan)
  useEffect(() => onFitScale(fit), [onFitScale, fit])
  const { gesture, handlers } = useViewportGestures({ shapes, fields, view, pan, onPan, selectedIds, onSelect })

  /** What lies at the point, measured from the middle of the viewport, stays there. */
  const zoomAbout = ({ x, y }: Vec2): ZoomTarget => ({
    scale: view.scale,
    update(scale) {
      const factor = scale / view.scale
      onPan({ x: x + (pan.x - x) * factor, y: y + (pan.y - y) * factor })
      onZoomChange(scale)
    },
  })
  const cancelWheelZoom = useSmoothWheelZoom({
    containerRef,
    begin(event) {
      const { x, y } = pointWithin(containerRef.current!, event)
      return zoomAbout({ x: x - area.width / 2, y: y - area.height / 2 })
    },
    isInteracting: () => gesture !== null,
    resetKey: [comp.id, comp.width, comp.height, area.width, area.height, recenterTick].join(':'),
  })
  const { zoomDragging, onPointerDownCapture } = useCtrlMiddleDragZoom(() => {
    cancelWheelZoom()
    return gesture ? null : zoomAbout(CENTERED)
  })
  const isPanKeyHeld = useSpacePanHeld()
  const cursor = zoomDragging || gesture?.kind === 'pan' ? 'grabbing' : isPanKeyHeld ? 'grab' : undefined
  const isEmpty = shapes.length === 0 && fields.every(({ settings }) => settings.type === 'none')

  return (
    <div
      ref={containerRef}
      className={styles.viewport}
      style={{ cursor }}
      onPointerDownCapture={onPointerDownCapture}
      {...handlers}
    >
      <SceneCanvas {...props} view={view} />
      {gesture?.kind === 'marquee' && gesture.to && <Marquee from={gesture.from} to={gesture.to} />}
      {isEmpty && (
        <p className={styles.empty}>
          No bodies yet. Select a layer on the left and turn on its Rigid Body switch. Nulls become force fields, pick a
          field type on the Field tab.
        </p>
      )}
    </div>
  )
}

function SceneCanvas(props: RigidBodyViewportProps & { view: ViewTransform }) {
  const { comp, layers, shapes, fields, time, selectedIds, view } = props
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const [background] = useState(readPanelColor)
  const palette = useStore(LabelColorOverrides, (state) => state.colors)
  useLayoutEffect(() => {
    const colors = new Map(layers.map((layer) => [layer.id, layerLabelColor(layer, palette)]))
    const { walls } = readRigidBodyWorld(comp)
    drawScene(canvasRef.current!, view, { shapes, fields, time, walls, background, colors, selectedIds })
  }, [view, comp, layers, palette, shapes, fields, time, selectedIds, background])
  return <canvas ref={canvasRef} role="img" aria-label="Collision shape viewport" className={styles.canvas} />
}
