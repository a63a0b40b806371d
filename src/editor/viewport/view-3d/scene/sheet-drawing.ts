import { type Camera, type Object3D, Scene, Vector3, type WebGLRenderer } from 'three'
import { paintingOrder } from '../../../../document/layers/painting-order.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { LayerSurface } from './layer-surface.ts'
import type { Sheet } from './sheets.ts'
import { type PassUniform, placedByHand } from './surface-material.ts'

/** Scene units. What lies on the floor counts as wholly on the camera's side. */
const FLOOR_THICKNESS = 0.002
/** What is less opaque doesn't hide what lies behind it. */
const OPAQUE = 0.99

/** What one frame is seen through. */
export interface SceneViews {
  camera: Camera
  /** The same, from the composition's pixels to those of the canvas. */
  cam: CameraView
  /** For what isn't in space. */
  flatCamera: Camera
}

/** The grid lies under everything, or is a floor at this height. */
export type GridPlace = 'under' | { height: number }

/** Draws sheets on each other, and the grid between what lies before and behind it. */
export class SheetDrawing {
  /** The composition itself. */
  readonly backdrop = placedByHand(new Scene())
  readonly grid = placedByHand(new Scene())
  readonly cameras = placedByHand(new Scene())
  readonly pass: PassUniform = { value: new Vector3() }
  /** For one sheet each. */
  readonly #scenes: Scene[] = []
  #sheets: { sheet: Sheet; scene: Scene }[] = []

  show(sheets: readonly Sheet[]): void {
    for (const scene of this.#scenes) scene.clear()
    const drawn = sheets.filter(({ surfaces }) => surfaces.some(isDrawn))
    this.#sheets = drawn.map((sheet, index) => {
      const scene = (this.#scenes[index] ??= placedByHand(new Scene()))
      if (!sheet.isByDepth) {
        setDrawings(
          scene,
          sheet.surfaces.filter(isDrawn).map((surface) => surface.whole),
        )
      }
      return { sheet, scene }
    })
  }

  /** The renderer must not clear by itself. */
  render(renderer: WebGLRenderer, views: SceneViews, gridPlace: GridPlace | null): void {
    const { camera, cam, flatCamera } = views
    for (const { sheet, scene } of this.#sheets) if (sheet.isByDepth) setDrawings(scene, drawingsByDepth(sheet, cam))
    const flat = this.#sheets.filter(({ sheet }) => sheet.isFlat)
    const inSpace = this.#sheets.filter(({ sheet }) => !sheet.isFlat)
    const draw = (sheets = this.#sheets) => {
      for (const { sheet, scene } of sheets) renderer.render(scene, sheet.isFlat ? flatCamera : camera)
    }
    renderer.state.buffers.color.setMask(true)
    renderer.clear()
    if (gridPlace === 'under') renderer.render(this.grid, camera)
    renderer.render(this.backdrop, flatCamera)
    if (gridPlace === null || gridPlace === 'under') draw()
    else {
      const side = camera.position.y >= gridPlace.height ? 1 : -1
      const drawHalf = (half: number) =>
        this.#inPass(new Vector3(half, gridPlace.height - side * FLOOR_THICKNESS, 0), () => draw(inSpace))
      draw(flat)
      drawHalf(-side)
      this.#drawDepth(renderer, flatCamera, [this.backdrop, ...flat.map(({ scene }) => scene)])
      renderer.render(this.grid, camera)
      clearDepth(renderer)
      drawHalf(side)
    }
    if (this.cameras.children.length === 0) return
    this.#drawDepth(
      renderer,
      camera,
      inSpace.map(({ scene }) => scene),
    )
    renderer.render(this.cameras, camera)
  }

  #drawDepth(renderer: WebGLRenderer, camera: Camera, scenes: readonly Scene[]) {
    const { color, depth } = renderer.state.buffers
    clearDepth(renderer)
    color.setMask(false)
    color.setLocked(true)
    depth.setLocked(true)
    try {
      this.#inPass(new Vector3(0, 0, OPAQUE), () => {
        for (const scene of scenes) renderer.render(scene, camera)
      })
    } finally {
      color.setLocked(false)
      depth.setLocked(false)
    }
  }

  #inPass(settings: Vector3, draw: () => void) {
    this.pass.value = settings
    try {
      draw()
    } finally {
      this.pass.value = new Vector3()
    }
  }
}

const isDrawn = ({ mode }: LayerSurface) => mode !== null

/** From the farthest to the nearest, in pieces where layers cut through each other. */
function drawingsByDepth({ surfaces }: Sheet, cam: CameraView): Object3D[] {
  return paintingOrder(surfaces.filter(isDrawn), cam).map(({ source, points, cuts }) =>
    cuts.length > 0 ? source.partOf(points) : source.whole,
  )
}

/** The first is drawn first. */
function setDrawings(scene: Scene, drawings: readonly Object3D[]) {
  for (const [index, drawing] of drawings.entries()) drawing.renderOrder = index
  const wanted = new Set(drawings)
  if (wanted.size === scene.children.length && scene.children.every((child) => wanted.has(child))) return
  scene.clear()
  scene.add(...wanted)
}

function clearDepth(renderer: WebGLRenderer) {
  renderer.state.buffers.depth.setMask(true)
  renderer.clearDepth()
}
