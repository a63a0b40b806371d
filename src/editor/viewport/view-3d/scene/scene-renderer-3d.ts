import { Box3, type Camera, LineLoop, Matrix4, Mesh, Sphere, Vector2, Vector3, type WebGLRenderer } from 'three'
import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import type { CameraView } from '../../../../document/geometry/geometry-types.ts'
import { cameraLayerView } from '../../../../document/geometry/layer-matrices.ts'
import { withMatrixMemory } from '../../../../document/geometry/matrix-memory.ts'
import { isCameraLayer, isLayer3D } from '../../../../document/geometry/three-d-switch.ts'
import type { Composition, Project } from '../../../../document/records/document-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../../document/records/solo-and-lock.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { layerLabelColor } from '../../../state/label-colors.ts'
import { BOX_CORNERS } from '../layer-outlines.ts'
import { isShownIn3DView, layerSurfaceFrame, type View3DDisplay } from '../shown-layers.ts'
import { CameraGizmo } from './camera-gizmo.ts'
import { groupByPlane, shareDepths, type SharedPlane, sortByDepth } from './depth-order.ts'
import { LayerSurface, UnitSquare } from './layer-surface.ts'
import type { LayerTextureStore } from './layer-texture-store.ts'
import { SceneChannels } from './scene-channels.ts'
import { SceneGrid } from './scene-grid.ts'
import { rootMatrix, type Size, UNITS_PER_PIXEL } from './scene-space.ts'
import { type SceneTheme, themeColor } from './scene-theme.ts'
import { placedByHand, SurfaceMaterial } from './surface-material.ts'

/** Under all layers, however many there are. */
const COMP_ORDER = -1_000_000
/** Pixels. Hits nearer to each other than this are told apart by the stack. */
const SAME_DEPTH = 0.01

export interface SceneContent {
  project: Project
  comp: Composition
  time: number
  selectedLayerIds: readonly string[]
  display: View3DDisplay
  /** The camera that the view looks through, which isn't drawn. */
  viewedCameraId: string | undefined
}

/** One composition as things in space: its layers, its camera, its own rectangle and the grid. */
export class SceneRenderer3D {
  theme: SceneTheme
  readonly #textures: LayerTextureStore
  readonly #channels = new SceneChannels()
  readonly #square = new UnitSquare()
  readonly #grid = new SceneGrid()
  readonly #compFill = placedByHand(new Mesh(this.#square.fill, this.#backdropMaterial()), COMP_ORDER)
  readonly #compFrame = placedByHand(new LineLoop(this.#square.outline, this.#backdropMaterial()), COMP_ORDER + 0.5)
  readonly #surfaces = new Map<string, LayerSurface>()
  readonly #cameras = new Map<string, CameraGizmo>()
  #planes: SharedPlane[] = []
  #size: Size = { width: 1920, height: 1080 }
  #hasGrid = false

  /** Takes over the texture store, and closes it with itself. */
  constructor(textures: LayerTextureStore, theme: SceneTheme) {
    this.#textures = textures
    this.theme = theme
    this.#compFrame.matrixWorld = this.#compFill.matrixWorld
    this.#channels.backdrop.add(this.#compFill, this.#compFrame)
    this.#channels.grid.add(this.#grid.mesh)
  }

  /** After every change of what is shown, the theme included. */
  sync(content: SceneContent): void {
    const { comp, time, display } = content
    const { width, height, bgColor } = comp
    const root = rootMatrix(comp)
    this.#size = { width, height }
    this.#hasGrid = display.overlays
    const placed = new Matrix4().makeScale(width, height, 1).setPosition(width / 2, height / 2, 0)
    this.#compFill.matrixWorld.multiplyMatrices(root, placed)
    this.#compFill.material.setColor(bgColor, bgColor.a)
    this.#compFrame.material.setColor(this.theme.frame)
    this.#compFill.visible = this.#compFrame.visible = display.showCompAnd2DLayers

    const kept = new Set<string>()
    withMatrixMemory(() => {
      for (const [index, layer] of comp.layers.entries()) {
        if (!isShownIn3DView(comp, layer, time, display)) continue
        const isKept = isCameraLayer(layer)
          ? this.#syncCamera(content, layer)
          : this.#syncLayer(content, layer, index, root)
        if (isKept) kept.add(layer.id)
      }
    })
    this.#retain(kept)
    this.#planes = groupByPlane([...this.#surfaces.values()].filter(({ isFlat, fill }) => !isFlat && fill.parent))
  }

  /** The grid is brightest round `focus`. */
  render(renderer: WebGLRenderer, camera: Camera, focus: Vector3): void {
    this.#grid.update(camera, focus, this.#size, this.theme)
    sortByDepth(this.#planes, camera)
    shareDepths(this.#planes, camera, renderer.getDrawingBufferSize(new Vector2()))
    this.#channels.render(renderer, camera, this.#hasGrid ? (-UNITS_PER_PIXEL * this.#size.height) / 2 : null)
  }

  /** The layer that a click at a point of the canvas means. A layer's whole rectangle counts, drawn or not. */
  pick(comp: Composition, cam: CameraView, point: Vec2): string | null {
    let nearest: { id: string; depth: number } | null = null
    for (const layer of comp.layers) {
      const depthThere = (this.#surfaces.get(layer.id) ?? this.#cameras.get(layer.id))?.depthAt(cam, point) ?? null
      if (depthThere === null || isLayerLockedInComp(layer, comp)) continue
      // 2D layers are drawn behind all others.
      const depth = isLayer3D(layer) ? depthThere : Infinity
      if (!nearest || depth < nearest.depth - SAME_DEPTH) nearest = { id: layer.id, depth }
    }
    return nearest?.id ?? null
  }

  /** Of some layers, or of all that is shown. Null when that is nothing. */
  bounds(layerIds?: readonly string[]): Sphere | null {
    const ids = layerIds ?? [...this.#surfaces.keys(), ...this.#cameras.keys()]
    const points = ids.flatMap((id) => (this.#surfaces.get(id) ?? this.#cameras.get(id))?.corners() ?? [])
    if (!layerIds && this.#compFill.visible) {
      points.push(...BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0).applyMatrix4(this.#compFill.matrixWorld)))
    }
    return points.length > 0 ? new Box3().setFromPoints(points).getBoundingSphere(new Sphere()) : null
  }

  dispose(): void {
    this.#retain(new Set())
    for (const part of [this.#textures, this.#square, this.#grid, this.#compFill.material, this.#compFrame.material]) {
      part.dispose()
    }
  }

  #backdropMaterial() {
    return new SurfaceMaterial(this.#channels.pass, { isDepthTested: false })
  }

  #syncLayer({ project, comp, time, display }: SceneContent, layer: Layer, stackIndex: number, root: Matrix4): boolean {
    const frame = layerSurfaceFrame(project, comp, layer, time)
    if (!frame) return false
    let surface = this.#surfaces.get(layer.id)
    if (!surface) this.#surfaces.set(layer.id, (surface = new LayerSurface(this.#square, this.#channels)))
    const mode = layer.isNull || layer.adjustment ? null : display.mode
    surface.place(frame, root)
    surface.show({
      mode,
      color: themeColor(layerLabelColor(layer)),
      opacity: interpolateKeyframes(layer.transform.opacity, time) / 100,
      isFlat: !isLayer3D(layer),
      picture: mode === 'textured' ? this.#textures.request({ project, comp, layer, time, box: frame }) : null,
      stackIndex,
    })
    return true
  }

  #syncCamera({ comp, time, selectedLayerIds, display, viewedCameraId }: SceneContent, layer: Layer): boolean {
    const isSelected = selectedLayerIds.includes(layer.id)
    if (layer.id === viewedCameraId || (!display.overlays && !isSelected)) return false
    let gizmo = this.#cameras.get(layer.id)
    if (!gizmo) this.#cameras.set(layer.id, (gizmo = new CameraGizmo(this.#channels)))
    gizmo.show(
      cameraLayerView(comp, layer, time),
      comp,
      isSelected ? themeColor(layerLabelColor(layer)) : this.theme.camera,
    )
    return true
  }

  #retain(layerIds: ReadonlySet<string>) {
    for (const shown of [this.#surfaces, this.#cameras]) {
      for (const [id, thing] of shown) {
        if (layerIds.has(id)) continue
        thing.dispose()
        shown.delete(id)
      }
    }
    this.#textures.retain(layerIds)
  }
}
