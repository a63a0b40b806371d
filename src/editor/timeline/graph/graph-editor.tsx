/*
 * Puts the graph editor together: a region over the timeline rows with the plot, the value ruler
 * and the bottom bar. A GraphSession is created once and given the current props and editor state
 * after every render; its view keeps the state that the canvas and overlays draw from. Pointer
 * events meet navigation first, in the capture phase, and what it doesn't take goes on to the
 * session for work on keyframes. The canvas is painted outside React's rendering, on changes of
 * the view's store.
 */
import { ChartSpline } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type PointerEvent } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { useSpacePanHeld } from '../../kit/space-pan-state.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { propertyRowKey } from '../../state/selection-records.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { GRAPH_EDITOR } from '../element-markers.ts'
import { GlyphLookStore } from '../keyframes/glyph-look.ts'
import { GraphSession } from './editing/graph-session.ts'
import { FocusedPoint } from './focused-point.tsx'
import { GraphBottomBar } from './graph-bottom-bar.tsx'
import type { GraphEditorProps } from './graph-editor-props.ts'
import styles from './graph-editor.module.css'
import { GraphOverlay, GraphSelectionBox } from './graph-overlay.tsx'
import type { GraphTarget } from '../../state/graph/graph-types.ts'
import { ValueRuler } from './value-ruler.tsx'
import { paintGraph } from './view/graph-painter.ts'
import type { GraphView } from './view/graph-view.ts'

/**
 * One property is called by its own label, several by their number, as in 'Graph editor: 3
 * properties'.
 */
function labelOf(graphs: readonly GraphTarget[]): string {
  if (graphs.length === 0) return 'Graph editor'
  return `Graph editor: ${graphs.length === 1 ? graphs[0]!.label : `${graphs.length} properties`}`
}

/** The session of this editor, which hears of everything that it shows before the browser paints. */
function useSession(props: GraphEditorProps): GraphSession {
  const project = useEditor((state) => state.project)
  const scaleUnlinkedIds = useEditor((state) => state.scaleUnlinkedIds)
  const selection = useEditor((state) => state.selectedKeyframes)
  const look = useStore(GlyphLookStore)
  const inputs = { ...props, project, scaleUnlinkedIds, selection, look }
  // The initializer runs for the first render only. Later inputs reach the session through
  // `setInputs`, so a drag survives a new render.
  const [session] = useState(() => new GraphSession(inputs))
  // Has no dependency list on purpose: `inputs` is a new object on each render and has to be
  // handed on each time.
  useLayoutEffect(() => session.view.setInputs(inputs))
  // A string compares by content, so a new array with the same properties in the same order
  // doesn't run the effect below again and break off a drag.
  const plotted = props.graphs.map(({ target }) => propertyRowKey(target.layerId, target.path)).join('\n')
  // Returns `cancel` as the cleanup and does nothing on mount. What is in progress ends when other
  // properties are plotted, when the lock changes, and on unmount.
  useEffect(() => session.cancel, [session, plotted, props.locked])
  return session
}

/** The values of the plotted properties as curves over time. */
export function GraphEditor(props: GraphEditorProps) {
  const session = useSession(props)
  const { view, navigation } = session
  const rootRef = useRef<HTMLDivElement>(null)
  const isPanning = useStore(session.panning, (state) => state.isPanning)
  const isHandTool = useEditor((state) => state.activeTool === 'hand')
  // The hook stands first, since behind the `||` it would be skipped with the hand tool active,
  // and React needs the same hooks on every render.
  const isPannable = useSpacePanHeld() || isHandTool
  useEffect(() => {
    const root = rootRef.current!
    // React's own wheel events can't keep the browser from zooming the page.
    root.addEventListener('wheel', navigation.wheel, { passive: false })
    // A window that loses the focus may never get the pointer's release, which would leave a pan
    // hanging.
    window.addEventListener('blur', navigation.cancel)
    return () => {
      root.removeEventListener('wheel', navigation.wheel)
      window.removeEventListener('blur', navigation.cancel)
      navigation.dispose()
    }
  }, [navigation])

  // Runs in the capture phase, before the handlers of the plot. If navigation takes the press,
  // stopping it here keeps the surface below from also starting a drag or a selection.
  function routePress(event: PointerEvent<HTMLDivElement>) {
    if ((event.target as Element).closest('[data-graph-bottom-bar]')) return
    if (!navigation.press(event.nativeEvent, event.currentTarget)) return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      {...GRAPH_EDITOR}
      ref={rootRef}
      role="region"
      aria-label={labelOf(props.graphs)}
      aria-disabled={props.locked}
      className={classNames(styles.editor, isPannable && styles.pannable, isPanning && styles.panning)}
      style={{ left: props.labelWidth, top: props.top }}
      data-select-scope="keyframes"
      onFocus={() => setSelectionScope('keyframes', 'graph')}
      onPointerDownCapture={routePress}
      onPointerMove={(event) => navigation.move(event.nativeEvent)}
      onPointerUp={(event) => navigation.release(event.nativeEvent)}
      onPointerCancel={navigation.cancel}
    >
      <GraphPlot session={session} isEmpty={props.graphs.length === 0} />
      <GraphBottomBar view={view} />
    </div>
  )
}

function GraphPlot({ session, isEmpty }: { session: GraphSession; isEmpty: boolean }) {
  const { view, drags, hover } = session
  const surfaceRef = useRef<HTMLDivElement>(null)
  // What `attach` returns serves as the cleanup, and so does the result of `watch` below, so both
  // follow the life of the surface.
  useLayoutEffect(() => view.attach(surfaceRef.current!), [view])
  useEffect(() => hover.watch(), [hover])
  return (
    <div className={styles.plot}>
      <div
        ref={surfaceRef}
        className={styles.surface}
        role="group"
        aria-label="Graph Editor curves, Ctrl-click to insert a keyframe"
        {...drags.handlers}
        onPointerDown={(event) => session.press(event.nativeEvent, event.currentTarget)}
        onPointerMove={(event) => session.move(event.nativeEvent, event.currentTarget)}
        onPointerLeave={hover.leave}
        onContextMenu={(event) => session.openMenu(event, event.currentTarget)}
      >
        <GraphCanvas view={view} />
        <GraphSelectionBox view={view} />
        <FocusedPoint view={view} />
        <GraphOverlay view={view} />
      </div>
      <ValueRuler view={view} />
      {isEmpty && (
        <p className={styles.hint}>
          <span>
            Select a property, or switch on <ChartSpline aria-label="the graph toggle" /> in its row, to see its curve
          </span>
        </p>
      )}
    </div>
  )
}

function GraphCanvas({ view }: { view: GraphView }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => {
    const canvas = canvasRef.current!
    let isWaiting = false
    // The flag is lowered before painting, so a change made meanwhile gets a paint of its own. The
    // state is read here and not when the paint was requested, so several changes end in one
    // drawing of the latest.
    const paint = () => {
      isWaiting = false
      paintGraph(canvas, view.store.get())
    }
    // Several changes of one moment are drawn together, before the browser paints.
    const request = () => {
      if (!isWaiting) queueMicrotask(paint)
      isWaiting = true
    }
    // The first drawing. Layout effects of children run before those of their parents, so at this
    // point the surface isn't attached yet; the microtask puts the painting after that.
    request()
    return view.store.subscribe(request)
  }, [view])
  return <canvas ref={canvasRef} className={styles.canvas} aria-hidden />
}
