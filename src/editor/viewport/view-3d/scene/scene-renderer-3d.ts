/*
 * Keeps the things drawn for one composition in step with its records, and draws, picks and
 * measures them. After a change, sync creates or updates a surface per seen layer and a gizmo per
 * shown camera, drops the rest and orders the surfaces into sheets. Render and pick then work from
 * those sheets, so both follow the same stacking and both show the state of the last sync.
 */
import { Box3, LineLoop, Matrix4, Mesh, OrthographicCamera, Sphere, Vector3, type WebGLRenderer } from 'three'
import { withFrameMemory } from '../../../../document/evaluation/frame-memory.ts'
import { multiplyMat4 } from '../../../../document/geometry/matrix-math.ts'
import { evaluatedLayer } from '../../../../document/layers/evaluated-layer.ts'
import { cameraLayerView } from '../../../../document/layers/layer-matrices.ts'
import type { Composition, Project } from '../../../../document/records/document-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../../document/records/solo-and-lock.ts'
import { isCameraLayer } from '../../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { layerLabelColor } from '../../../state/label-colors.ts'
import { BOX_CORNERS, type ViewedScene } from '../layer-outlines.ts'
import { isShownIn3DView, layerSurfaceFrame, type View3DDisplay } from '../shown-layers.ts'
import { CameraGizmo } from './camera-gizmo.ts'
import { LayerSurface, UnitSquare } from './layer-surface.ts'
import type { LayerTextureStore } from './layer-texture-store.ts'
import { SceneGrid } from './scene-grid.ts'
import { rootMatrix, type Size, UNITS_PER_PIXEL } from './scene-space.ts'
import { type SceneTheme, themeColor } from './scene-theme.ts'
import { type SeenLayer, seenLayers } from './seen-layers.ts'
import { type GridPlace, type SceneViews, SheetDrawing } from './sheet-drawing.ts'
import { type Sheet, sheetsInSpace, sheetsOfStack } from './sheets.ts'
import { placedByHand, SurfaceMaterial } from './surface-material.ts'

/** Pixels. Hits nearer to each other than this are told apart by the stack. */
const SAME_DEPTH = 0.01

/**
 * What one sync needs to know. Nothing of it is kept as a whole, only the size and two flags.
 */
interface SceneContent {
  project: Project
  comp: Composition
  time: number
  selectedLayerIds: readonly string[]
  display: View3DDisplay
  /** Whether the view looks through the composition's camera. */
  isCameraView: boolean
  /** The camera that the view looks through, which isn't drawn. */
  viewedCameraId: string | undefined
}

/** One composition as things in space: its layers, its camera, its own rectangle and the grid. */
export class SceneRenderer3D {
  /**
   * A new theme reaches the grid at the next render, but the frame and the cameras only through
   * sync.
   */
  theme: SceneTheme
  readonly #textures: LayerTextureStore
  readonly #drawing = new SheetDrawing()
  readonly #square = new UnitSquare()
  readonly #grid = new SceneGrid()
  readonly #compFill = placedByHand(new Mesh(this.#square.fill, new SurfaceMaterial(this.#drawing.pass)))
  readonly #compFrame = placedByHand(new LineLoop(this.#square.outline, new SurfaceMaterial(this.#drawing.pass)), 1)
  /**
   * By the key of the seen layer, which a layer inside a nested composition has too. Its owner is
   * the layer that a click selects.
   */
  readonly #surfaces = new Map<string, LayerSurface>()
  readonly #cameras = new Map<string, CameraGizmo>()
  /** The lowest first. */
  #sheets: Sheet[] = []
  /**
   * Stands in until the first sync brings the real size.
   */
  #size: Size = { width: 1920, height: 1080 }
  #hasGrid = false
  #isCameraView = false

  /** Takes over the texture store, and closes it with itself. */
  constructor(textures: LayerTextureStore, theme: SceneTheme) {
    this.#textures = textures
    this.theme = theme
    // Both hold one matrix object, so sync moves the frame by writing the fill's matrix in place.
    // Assigning a new matrix to either would part them.
    this.#compFrame.matrixWorld = this.#compFill.matrixWorld
    this.#drawing.backdrop.add(this.#compFill, this.#compFrame)
    this.#drawing.grid.add(this.#grid.mesh)
  }

  /** After every change of what is shown, the theme included. */
  sync(content: SceneContent): void {
    const { project, comp, time, display } = content
    const { width, height, bgColor } = comp
    const root = rootMatrix(comp)
    this.#size = { width, height }
    this.#hasGrid = display.overlays
    this.#isCameraView = content.isCameraView
    // Stretches a unit square centred on zero over the composition: -0.5 lands on 0 and 0.5 on the
    // full width.
    const placed = new Matrix4().makeScale(width, height, 1).setPosition(width / 2, height / 2, 0)
    this.#compFill.matrixWorld.multiplyMatrices(root, placed)
    this.#compFill.material.setColor(bgColor, bgColor.a)
    this.#compFrame.material.setColor(this.theme.frame)
    this.#compFill.visible = this.#compFrame.visible = display.showCompAnd2DLayers

    // Collects what is still shown. Anything missing from it is disposed below, so a sync method
    // that declines a layer thereby removes it.
    const kept = new Set<string>()
    const fromTop: LayerSurface[] = []
    withFrameMemory(() => {
      for (const layer of comp.layers) {
        if (!isCameraLayer(layer) || !isShownIn3DView(comp, layer, time, display)) continue
        if (this.#syncCamera(content, layer)) kept.add(layer.id)
      }
      for (const seen of seenLayers(project, comp, time, display)) {
        const surface = this.#syncLayer(content, seen, root)
        if (!surface) continue
        kept.add(seen.key)
        fromTop.push(surface)
      }
    })
    // Comes after both loops, as surfaces, gizmos and textures are checked against the same set.
    this.#retain(kept)
    // Layers are listed from the top, while sheets are built from the lowest up.
    const fromBottom = fromTop.toReversed()
    // The camera view has to match the composition's stacking, and a free view groups by place in
    // space instead.
    this.#sheets = content.isCameraView ? sheetsOfStack(fromBottom) : sheetsInSpace(fromBottom)
    this.#drawing.show(this.#sheets)
  }

  /** The grid is brightest round `focus`. */
  render(renderer: WebGLRenderer, views: SceneViews, focus: Vector3): void {
    this.#grid.update(views.camera, focus, this.#size, this.theme)
    // Null leaves the grid out, although its uniforms have been updated.
    this.#drawing.render(renderer, views, this.#hasGrid ? this.#gridPlace(views) : null)
  }

  /** The layer that a click at a point of the canvas means. A layer's whole rectangle counts, drawn or not. */
  pick({ comp, cam, flatCam }: ViewedScene, point: Vec2): string | null {
    // Camera gizmos belong to no sheet. They are tried along with each sheet that goes by depth.
    const cameras = comp.layers.flatMap((owner) => {
      const thing = this.#cameras.get(owner.id)
      return thing ? [{ owner, thing, through: cam }] : []
    })
    // The topmost sheet comes first, and a hit in it ends the search before lower sheets are
    // asked.
    for (const { surfaces, isByDepth } of this.#sheets.toReversed()) {
      let nearest: { id: string; depth: number } | null = null
      const layers = surfaces.toReversed().map((thing) => {
        const { owner, isFlat } = thing.seen
        // Flat layers are drawn facing the frame, so the pointer must go through the flat view to
        // meet them where they appear.
        return { owner, thing, through: isFlat ? flatCam : cam }
      })
      for (const { owner, thing, through } of isByDepth ? [...cameras, ...layers] : layers) {
        // A locked layer counts as missed, and the click goes on to what lies behind it.
        const depth = isLayerLockedInComp(owner, comp) ? null : thing.depthAt(through, point)
        if (depth === null) continue
        // In a sheet without depth the surfaces come from the top, so the first hit is the one
        // seen.
        if (!isByDepth) return owner.id
        // Candidates come topmost first, and a later one must be clearly nearer to win. After a
        // hit at depth 100, one at 99.995 loses and one at 99.98 takes over.
        if (!nearest || depth < nearest.depth - SAME_DEPTH) nearest = { id: owner.id, depth }
      }
      if (nearest) return nearest.id
    }
    return null
  }

  /** Of some layers, or of all that is shown. Null when that is nothing. */
  bounds(layerIds?: readonly string[]): Sphere | null {
    const isMeant = (id: string) => !layerIds || layerIds.includes(id)
    // Goes by the owner, so the id of a nested composition's layer brings in all the surfaces
    // within it.
    const surfaces = [...this.#surfaces.values()].filter(({ seen }) => isMeant(seen.owner.id))
    const cameras = [...this.#cameras].flatMap(([id, gizmo]) => (isMeant(id) ? [gizmo] : []))
    const points = [...surfaces, ...cameras].flatMap((thing) => thing.corners())
    // The composition's rectangle counts only when everything is asked for, not for a selection.
    if (!layerIds && this.#compFill.visible) {
      points.push(...BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0).applyMatrix4(this.#compFill.matrixWorld)))
    }
    // The sphere round the points' bounding box. Without points that box would be empty, hence the
    // null.
    return points.length > 0 ? new Box3().setFromPoints(points).getBoundingSphere(new Sphere()) : null
  }

  dispose(): void {
    // Surfaces and gizmos go first, while the square and textures they draw with still exist.
    this.#retain(new Set())
    for (const part of [this.#textures, this.#square, this.#grid, this.#compFill.material, this.#compFrame.material]) {
      part.dispose()
    }
  }

  /** Through the composition's camera, its own picture has no place in space: nothing is seen before or behind it. */
  #gridPlace({ camera }: SceneViews): GridPlace {
    if (camera instanceof OrthographicCamera || (this.#isCameraView && this.#compFill.visible)) return 'under'
    // The height of the composition's lower edge in scene units, where the floor lies. A height of
    // 1080 gives -540 times the units per pixel.
    return { height: (-UNITS_PER_PIXEL * this.#size.height) / 2 }
  }

  #syncLayer({ project, display }: SceneContent, seen: SeenLayer, root: Matrix4): LayerSurface | null {
    const { key, layer, comp, time, toOpenComp, owner, opacity } = seen
    const frame = layerSurfaceFrame(project, comp, layer, time)
    // A layer without a frame yields no surface, and one left from before is dropped by the
    // caller.
    if (!frame) return null
    let surface = this.#surfaces.get(key)
    if (!surface) this.#surfaces.set(key, (surface = new LayerSurface(this.#square, this.#drawing.pass)))
    // Null objects and adjustment layers have no picture of their own, but they keep a surface and
    // can be picked.
    const mode = layer.isNull || layer.adjustment ? null : display.mode
    // Wrapped in a function so that the layer is evaluated and a texture requested only in
    // textured mode.
    const picture = () =>
      this.#textures.request(key, { project, comp, layer: evaluatedLayer(layer, comp, time), time, box: frame })
    const look = {
      mode,
      color: themeColor(layerLabelColor(owner)),
      opacity,
      picture: mode === 'textured' ? picture() : null,
    }
    // The frame places the layer in its own composition. The matrix in front carries that on into
    // the open one.
    surface.show(seen, { ...frame, world: multiplyMat4(toOpenComp, frame.world) }, look, root)
    return surface
  }

  #syncCamera({ comp, time, selectedLayerIds, display, viewedCameraId }: SceneContent, layer: Layer): boolean {
    const isSelected = selectedLayerIds.includes(layer.id)
    // A selected camera is drawn even with overlays off, but the one being looked through never
    // is.
    if (layer.id === viewedCameraId || (!display.overlays && !isSelected)) return false
    let gizmo = this.#cameras.get(layer.id)
    if (!gizmo) this.#cameras.set(layer.id, (gizmo = new CameraGizmo(this.#drawing)))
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
        // Holds surface keys as well as camera ids, despite the parameter's name.
        if (layerIds.has(id)) continue
        thing.dispose()
        // A Map may lose entries while it is being iterated, so no copy is needed.
        shown.delete(id)
      }
    }
    this.#textures.retain(layerIds)
  }
}
