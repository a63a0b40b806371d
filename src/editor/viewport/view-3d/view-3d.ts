/*
 * Draws the active composition into a WebGL canvas and redraws it when something it depends on
 * changes. Changes to the document, display options, fonts, label colors or theme mark the scene
 * as stale and ask for a frame, while a new size or a shifted framing only asks for a frame. That
 * frame runs draw, which moves the navigator on, picks a camera, syncs the scene through its
 * getter, renders, and publishes what it used as the HUD. Code that handles input reads the
 * cameras back from there. dispose has to end the view, as it drops the subscriptions and gives up
 * the context.
 */
import { Vector3, WebGLRenderer } from 'three'
import { createStore } from '../../../base/observable-store.ts'
import { isSameValue } from '../../../base/same-value.ts'
import { activeCameraLayer } from '../../../document/layers/camera-settings.ts'
import { compCameraView } from '../../../document/layers/layer-matrices.ts'
import type { CameraView } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { createHistoryGesture } from '../../kit/history-gesture.ts'
import { isInteractionLocked } from '../../services/interaction-lock.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { isPanelActive } from '../../state/dock/viewport-visibility.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LabelColorOverrides } from '../../state/label-colors.ts'
import type { GizmoDragFeedback } from '../gizmo/gizmo-types.ts'
import type { ViewedScene } from './layer-outlines.ts'
import { LayerPainter } from './scene/layer-painter.ts'
import { LayerTextureStore } from './scene/layer-texture-store.ts'
import { PicturePacing } from './scene/picture-pacing.ts'
import { type CameraFraming, cameraViewOf, flatViewOf, framedRect, SceneCameras } from './scene/scene-cameras.ts'
import { SceneRenderer3D } from './scene/scene-renderer-3d.ts'
import { cameraPoseInScene, type Size } from './scene/scene-space.ts'
import { readSceneTheme } from './scene/scene-theme.ts'
import { transformableLayers3D, type View3DDisplay } from './shown-layers.ts'
import { framingOf, VIEW_LABEL_NAMES, ViewNavigator } from './view-navigator.ts'

/** What the last frame was drawn with. */
interface View3DHud {
  label: string
  /**
   * The free view's own setting, also in camera view, where the label goes by the camera's
   * projection instead.
   */
  isOrthographic: boolean
  /** The composition on the canvas, in camera view. */
  frame: Rect | null
  /**
   * Null until the first draw, and viewed is null for as long.
   */
  cam: CameraView | null
  /** For what isn't in space. */
  flatCam: CameraView | null
  size: Size
}

/** A transform that is running. */
interface ActiveGizmoState {
  feedback: GizmoDragFeedback
  /** Null when a handle of the gizmo is dragged, else what the keys have chosen. */
  status: string | null
  /** Stands for the pointer while that is locked. */
  cursor: Vec2 | null
}

export interface View3DState {
  /**
   * Replaced as a whole on a change, since the subscriber compares it by identity.
   */
  display: View3DDisplay
  lockCameraToView: boolean
  /** Null unless the view looks through the composition's camera. */
  framing: CameraFraming | null
  hud: View3DHud
  isWalking: boolean
  isDragging: boolean
  marquee: Rect | null
  transform: ActiveGizmoState | null
}

/**
 * Caps the buffer: at a device ratio of 3, a panel of 400 by 300 gets 800 by 600 pixels, not 1200
 * by 900.
 */
const MAX_PIXEL_RATIO = 2

/** One open 3D view: its canvas, its scene, and where it looks from. It draws when something has changed, and only then. */
export class View3D {
  readonly state = createStore<View3DState>({
    display: { overlays: true, mode: 'textured', showCompAnd2DLayers: true },
    lockCameraToView: false,
    framing: null,
    hud: {
      label: 'User Perspective',
      isOrthographic: false,
      frame: null,
      cam: null,
      flatCam: null,
      size: { width: 1, height: 1 },
    },
    isWalking: false,
    isDragging: false,
    marquee: null,
    transform: null,
  })
  readonly navigator = new ViewNavigator()
  /** Whatever the view changes in the document between opening and closing it is one undo step. */
  readonly gesture = createHistoryGesture({ onBlur: true })
  readonly canvas: HTMLCanvasElement
  /**
   * In CSS pixels. Neither side goes below 1, so the aspect ratio stays finite while the panel is
   * collapsed.
   */
  size: Size = { width: 1, height: 1 }
  /**
   * Read through the scene getter wherever it has to be up to date; the field itself may lag
   * behind the document.
   */
  readonly #scene: SceneRenderer3D
  readonly #renderer: WebGLRenderer
  readonly #cameras = new SceneCameras()
  readonly #pacing = new PicturePacing()
  readonly #stops: (() => void)[]
  #needsSync = true
  /**
   * Set by the first real size, so that later resizes leave the view where the user has moved it.
   */
  #hasStarted = false
  /**
   * Null when no frame is pending; all requests until then share one.
   */
  #frameRequest: number | null = null

  /** Fills the element with a new canvas. Null when the machine has no context to give. */
  static open(container: HTMLElement): View3D | null {
    // The context is asked for before anything is attached, so a failure leaves the container as
    // it was.
    const canvas = document.createElement('canvas')
    const context = canvas.getContext('webgl2', { alpha: true, antialias: true, depth: true })
    return context && new View3D(container, canvas, context)
  }

  /**
   * The callbacks handed over here are arrow fields, which are set before this body runs and keep
   * their this.
   */
  private constructor(container: HTMLElement, canvas: HTMLCanvasElement, context: WebGL2RenderingContext) {
    this.canvas = canvas
    canvas.setAttribute('aria-label', '3D view of the composition')
    container.append(canvas)
    this.#renderer = new WebGLRenderer({ canvas, context })
    // Without automatic clearing, one frame can be put together from several render calls, and
    // clearing is left to the code that renders.
    this.#renderer.autoClear = false
    // Black with an alpha of zero, so that the page shows through where nothing is drawn.
    this.#renderer.setClearColor(0, 0)
    const textures = new LayerTextureStore({
      createPainter: (onSourceReady) => new LayerPainter(onSourceReady),
      onUpdate: this.#requestSync,
      nextTurn: this.#pacing.nextTurn,
    })
    this.#scene = new SceneRenderer3D(textures, readSceneTheme(container))
    this.#stops = [...this.#watchDocument(), ...this.#watchPage(container)]
  }

  /** Whether no other tab covers the panel. */
  get isShown(): boolean {
    return isPanelActive(DockStore.get().layout, 'view3d')
  }

  /** As the document is now. */
  get scene(): SceneRenderer3D {
    // Syncs on reading, so twenty changes between two frames cost one sync. The flag is lowered
    // before the sync starts, which keeps a request made while it runs. Without a composition the
    // flag stays up, and the scene stays as it last was.
    const { project, currentTime: time, selectedLayerIds } = editorStore.getState()
    const comp = getActiveComp(project)
    if (this.#needsSync && comp) {
      this.#needsSync = false
      const { display, framing } = this.state.get()
      const viewedCameraId = this.viewedCamera?.id
      const isCameraView = framing !== null
      this.#scene.sync({ project, comp, time, selectedLayerIds, display, isCameraView, viewedCameraId })
    }
    return this.#scene
  }

  /** The camera layer that the view looks through. */
  get viewedCamera(): Layer | null {
    const { project } = editorStore.getState()
    const comp = getActiveComp(project)
    return comp && this.state.get().framing && activeCameraLayer(comp)
  }

  /** The document, seen as in the last frame; null before the first. */
  get viewed(): ViewedScene | null {
    // Project and time are the current ones, but the cameras are those of the last frame, so a
    // point on the canvas is matched with the picture that is on it.
    const { project, currentTime: time } = editorStore.getState()
    const comp = getActiveComp(project)
    const { cam, flatCam } = this.state.get().hud
    return comp && cam && flatCam && { project, comp, time, cam, flatCam }
  }

  /** The selected layers that may be changed from here now. */
  transformable(): Layer[] {
    const { project, selectedLayerIds } = editorStore.getState()
    const comp = getActiveComp(project)
    if (!comp || isInteractionLocked()) return []
    const { viewedCamera } = this
    return transformableLayers3D(comp, selectedLayerIds, this.state.get().display).filter(
      (layer) => layer !== viewedCamera,
    )
  }

  /** In pixels of the canvas. */
  pointOf({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): Vec2 {
    // CSS pixels, the same unit as size; the drawing buffer can have twice as many each way.
    const { left, top } = this.canvas.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  setDisplay(change: Partial<View3DDisplay>): void {
    this.state.set(({ display }) => ({ display: { ...display, ...change } }))
  }

  readonly requestDraw = (): void => {
    // A covered panel asks for nothing. The dock subscription makes up for it once the panel is
    // shown again.
    if (this.isShown) this.#frameRequest ??= requestAnimationFrame((now) => this.draw(now))
  }

  /** At once, in place of the frame that was asked for. */
  draw(nowMs: number): void {
    // Matters in the frame's own callback too: were the old handle kept, requestDraw would take
    // the frame as still pending, and an animation would stop after one step.
    this.#cancelFrame()
    const { project, currentTime } = editorStore.getState()
    const comp = getActiveComp(project)
    if (!comp || !this.isShown) return
    const { navigator, size } = this
    // Comes before the camera is made, because tick sets the shown pose that the free camera uses.
    if (navigator.tick(nowMs)) this.requestDraw()
    const { framing, hud: before } = this.state.get()
    // Without a pose, even when a framing is set, everything below falls back to the free view.
    const pose = framing && cameraPoseInScene(comp, compCameraView(comp, currentTime))
    const camera = pose ? this.#cameras.through(pose, size, comp, framing) : this.#cameras.free(navigator, size)
    const flatCamera = pose ? this.#cameras.onto(size, comp, framing) : camera
    const cam = cameraViewOf(camera, size, comp)
    // A canvas is emptied when its size changes, so the render has to follow at once.
    this.#fitBuffer()
    this.scene.render(this.#renderer, { camera, cam, flatCamera }, pose ? new Vector3() : navigator.shown.target)

    const isOrthographic = pose ? pose.orthoScale !== undefined : navigator.isOrthographic
    const hud: View3DHud = {
      label: `${pose ? 'Camera' : VIEW_LABEL_NAMES[navigator.label]} ${isOrthographic ? 'Orthographic' : 'Perspective'}`,
      isOrthographic: navigator.isOrthographic,
      frame: pose && framedRect(size, comp, framing),
      cam,
      flatCam: pose ? flatViewOf(cam, size, comp, framing) : cam,
      size,
    }
    // The object is new in each frame, so without comparing values an orbit's every redraw would
    // notify the subscribers, even with nothing changed. Setting the HUD asks for no further
    // frame, as #watchDocument looks only at display and framing.
    if (!isSameValue(hud, before)) this.state.set({ hud })
  }

  /**
   * The subscriptions go first, so that what closing the gesture does to the document can't ask
   * for a frame through them.
   */
  dispose(): void {
    for (const stop of this.#stops) stop()
    this.#cancelFrame()
    this.gesture.close()
    this.#pacing.dispose()
    this.#scene.dispose()
    this.#renderer.dispose()
    // A page has few contexts, and loses its oldest when it asks for more.
    this.#renderer.forceContextLoss()
    this.canvas.remove()
  }

  /** The first view, at once. In an upright panel the picture would be cut off so near. */
  #showAll() {
    // A radius of 10 in a wide panel gives a distance of 26. At an aspect of 0.5, framingOf gives
    // about 61, as the sphere has to fit the narrow side. An empty scene leaves the navigator's
    // initial pose.
    this.#hasStarted = true
    const bounds = this.scene.bounds()
    if (!bounds) return
    const { center, radius } = bounds
    const aspect = this.size.width / this.size.height
    const framing = aspect < 1 ? framingOf(center, radius, aspect) : { distance: Math.max(2.6 * radius, 1) }
    this.navigator.restore({ ...this.navigator.pose, target: center, ...framing })
  }

  /**
   * The flag goes up even while the panel is covered, so the next reading of the scene catches up.
   */
  readonly #requestSync = () => {
    this.#needsSync = true
    this.requestDraw()
  }

  #cancelFrame() {
    if (this.#frameRequest !== null) cancelAnimationFrame(this.#frameRequest)
    this.#frameRequest = null
  }

  #fitBuffer() {
    // The ratio is already in these sizes, so the renderer's own stays at 1. Passing false leaves
    // the canvas's CSS size to the page, and comparing first avoids emptying the buffer for
    // nothing.
    const ratio = Math.min(devicePixelRatio || 1, MAX_PIXEL_RATIO)
    const [width, height] = [Math.ceil(this.size.width * ratio), Math.ceil(this.size.height * ratio)]
    if (this.canvas.width !== width || this.canvas.height !== height) this.#renderer.setSize(width, height, false)
  }

  #watchDocument() {
    return [
      editorStore.subscribe((state, previous) => {
        const members = ['project', 'currentTime', 'selectedLayerIds'] as const
        if (members.some((member) => state[member] !== previous[member])) this.#requestSync()
      }),
      this.state.subscribe(({ display, framing }, previous) => {
        // Entering or leaving the camera view changes what the scene is synced with. Panning or
        // zooming its picture moves only the cameras, so a redraw is enough.
        if (display !== previous.display || !framing !== !previous.framing) this.#requestSync()
        else if (framing !== previous.framing) this.requestDraw()
      }),
      LabelColorOverrides.subscribe(this.#requestSync),
      subscribeFontRegistry(this.#requestSync),
    ]
  }

  #watchPage(container: HTMLElement) {
    // An observer also reports once after it starts, which brings the first size and the first
    // frame.
    const sizes = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      this.size = { width: Math.max(1, width), height: Math.max(1, height) }
      // A hidden container reports zero, and the first view needs the true aspect ratio, so it
      // waits.
      if (!this.#hasStarted && width > 0 && height > 0) this.#showAll()
      this.requestDraw()
    })
    sizes.observe(container)
    const themes = new MutationObserver(() => {
      const theme = readSceneTheme(container)
      // Style and class of the root element also change for other reasons, which shouldn't cost a
      // sync.
      if (isSameValue(theme, this.#scene.theme)) return
      this.#scene.theme = theme
      this.#requestSync()
    })
    themes.observe(document.documentElement, { attributeFilter: ['style', 'class'] })
    // Needs no entry among the stops, as the listener sits on the canvas that dispose removes.
    this.canvas.addEventListener('webglcontextrestored', this.requestDraw)
    const stopDock = DockStore.subscribe((_, { layout }) => {
      // Looks at the layout before the change, while requestDraw checks the one after it; together
      // they draw when the panel comes into sight.
      if (!isPanelActive(layout, 'view3d')) this.requestDraw()
    })
    return [() => sizes.disconnect(), () => themes.disconnect(), stopDock]
  }
}
