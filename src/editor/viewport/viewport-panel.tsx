import { useCallback, useEffect, useRef, useState, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import type { Color } from '../../document/records/value-types.ts'
import { PreviewRendererStore } from '../../preview/client/preview-renderer-store.ts'
import { isInteractionLocked } from '../services/interaction-lock.ts'
import { classNames } from '../kit/class-names.ts'
import { openContextMenu } from '../kit/context-menu/context-menu-store.ts'
import { useSpacePanHeld } from '../kit/space-pan-state.ts'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'
import { getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import { isPressConsumed } from './overlay-geometry.ts'
import { OverlayStack } from './overlay-stack.tsx'
import { RendererNotice } from './renderer-notice.tsx'
import { useActiveComp } from './use-active-comp.ts'
import { useCompositionView } from './use-composition-view.ts'
import { useRenderEngine } from './use-render-engine.ts'
import { useViewPan } from './use-view-pan.ts'
import { RULER_BAND } from './view-scale.ts'
import { ViewportFooter } from './viewport-footer.tsx'
import { watchViewportKeys } from './viewport-keys.ts'
import { viewportMenu } from './viewport-menu.tsx'
import { VIEW_OVERLAYS } from './viewport-overlays.tsx'
import styles from './viewport-panel.module.css'

/** The open composition at the playhead, with everything that is edited in it by hand. */
export function ViewportPanel() {
  const hasComp = useEditor(({ project }) => getActiveComp(project) !== null)
  useEffect(watchViewportKeys, [])
  return hasComp ? <Viewport /> : null
}

function Viewport() {
  const compId = useActiveComp(({ id }) => id)
  const compWidth = useActiveComp(({ width }) => width)
  const compHeight = useActiveComp(({ height }) => height)
  const rulerBand = useEditor(({ showRulers }) => (showRulers ? RULER_BAND : 0))
  const isHandTool = useEditor(({ activeTool }) => activeTool === 'hand')
  const isPanMode = useSpacePanHeld() || isHandTool
  const view = useCompositionView({ id: compId, width: compWidth, height: compHeight }, rulerBand)
  const { containerRef, panRef, scale, margins, zoom, fit, isPanned, chooseZoom, cancelWheelZoom } = view
  const pan = useViewPan({ containerRef, panRef, isPanMode, onStart: cancelWheelZoom })
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const status = useChosenRenderer(canvasRef)
  const frame = { left: margins.x, top: margins.y, width: compWidth * scale, height: compHeight * scale }
  const overlayProps = { scale, suspended: isPanMode, compId, compWidth, compHeight }

  function press(event: PointerEvent<HTMLElement>) {
    if (!pan.start(event) && isPressOnNothing(event)) editorStore.getState().selectLayers([])
  }

  if (status === 'unsupported' || status === 'error') return <RendererNotice status={status} />
  return (
    <div className={styles.panel} data-select-scope="layers">
      <div className={styles.stage}>
        <div
          ref={containerRef}
          className={classNames(styles.scroll, isPanMode && styles.grab, pan.isPanning && styles.grabbing)}
          data-viewport-scroll
          tabIndex={-1}
          onScroll={view.onScroll}
          onPointerDownCapture={view.onPointerDownCapture}
          onPointerDown={press}
          onMouseDown={keepFocusInText}
          {...pan.handlers}
          onContextMenu={(event: MouseEvent) => openContextMenu(event, viewportMenu(fit, chooseZoom))}
        >
          <div
            className={styles.content}
            data-viewport-content
            style={{ width: frame.width + 2 * margins.x, height: frame.height + 2 * margins.y }}
          >
            <div className={classNames(styles.frame, 'checkerboard')} style={frame}>
              <Picture canvasRef={canvasRef} isStarting={status === 'initializing'} />
              <OverlayStack {...overlayProps} />
            </div>
          </div>
        </div>
        {VIEW_OVERLAYS.map((Overlay, index) => (
          <Overlay key={index} {...overlayProps} containerRef={containerRef} />
        ))}
      </div>
      <ViewportFooter {...{ zoom, fit, isPanned, chooseZoom }} isStarting={status === 'initializing'} />
    </div>
  )
}

/** After a press that opened a text, the browser would take the focus from the field that the text is typed in. */
function keepFocusInText(event: MouseEvent) {
  if (editorStore.getState().textEditLayerId !== null) event.preventDefault()
}

/** A click beside the composition that no overlay has taken. */
function isPressOnNothing({
  button,
  shiftKey,
  clientX,
  clientY,
  currentTarget,
  nativeEvent,
}: PointerEvent<HTMLElement>) {
  if (button !== 0 || shiftKey || isPressConsumed(nativeEvent) || isInteractionLocked()) return false
  const frame = currentTarget.querySelector('.checkerboard')?.getBoundingClientRect()
  if (!frame) return false
  return clientX < frame.left || clientX > frame.right || clientY < frame.top || clientY > frame.bottom
}

interface PictureProps {
  canvasRef: RefObject<HTMLCanvasElement | null>
  isStarting: boolean
}

/** What the renderer draws on. Until its first picture, the composition's background stands in. */
function Picture({ canvasRef, isStarting }: PictureProps) {
  const bgColor = useActiveComp((comp) => comp.bgColor)
  const background = isStarting && bgColor.a === 1 ? cssColorOf(bgColor) : undefined
  return (
    <div className={styles.picture} style={{ background }}>
      <canvas ref={canvasRef} className={styles.canvas} aria-label="Composition preview" />
    </div>
  )
}

function cssColorOf({ r, g, b }: Color): string {
  return `rgb(${[r, g, b].map((channel) => Math.round(channel * 255)).join(' ')})`
}

/** The worker, unless the user chose this thread or it failed since that choice. */
function useChosenRenderer(canvasRef: RefObject<HTMLCanvasElement | null>) {
  const thread = useStore(PreviewRendererStore, (state) => state.thread)
  const revision = useStore(PreviewRendererStore, (state) => state.revision)
  const [failedRevision, setFailedRevision] = useState<number | null>(null)
  const hasFailed = failedRevision === revision
  const onFallback = useCallback(() => setFailedRevision(PreviewRendererStore.get().revision), [])
  const reason = hasFailed ? 'Worker failed to start or stopped responding' : null
  return useRenderEngine(canvasRef, thread === 'worker' && !hasFailed, onFallback, reason).status
}
