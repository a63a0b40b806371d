import { type Camera, Mesh, type Object3D, PerspectiveCamera, Scene, Vector3, type WebGLRenderer } from 'three'
import { type PassUniform, placedByHand, SurfaceMaterial } from './surface-material.ts'

/** Scene units. What lies on the floor counts as wholly on the camera's side. */
const FLOOR_THICKNESS = 0.002

/** What is drawn, in sets that are drawn together, and the order in which they cover each other. */
export class SceneChannels {
  /** The composition and its 2D layers. */
  readonly backdrop = placedByHand(new Scene())
  /** 3D layers that hide what lies behind them. */
  readonly opaque = placedByHand(new Scene())
  /** The other 3D layers, and cameras. */
  readonly blended = placedByHand(new Scene())
  readonly grid = placedByHand(new Scene())
  readonly wires = placedByHand(new Scene())
  readonly pass: PassUniform = { value: new Vector3() }

  /** `floorHeight` is null while there is no grid. The renderer must not clear by itself. */
  render(renderer: WebGLRenderer, camera: Camera, floorHeight: number | null): void {
    const draw = (channel: Scene) => {
      if (hasContent(channel)) renderer.render(channel, camera)
    }
    renderer.state.buffers.color.setMask(true)
    renderer.clear()
    const standsOnFloor = floorHeight !== null && camera instanceof PerspectiveCamera
    if (floorHeight !== null && !standsOnFloor) draw(this.grid)
    draw(this.backdrop)
    draw(this.opaque)
    if (standsOnFloor) this.#drawAroundFloor(renderer, camera, floorHeight, draw)
    else draw(this.blended)
    draw(this.wires)
  }

  /** What shines through is drawn in two halves, under the grid and over it. */
  #drawAroundFloor(renderer: WebGLRenderer, camera: Camera, floorHeight: number, draw: (channel: Scene) => void) {
    const side = camera.position.y >= floorHeight ? 1 : -1
    const drawHalf = (half: number) =>
      this.#inPass(new Vector3(half, floorHeight - side * FLOOR_THICKNESS, 0), () => draw(this.blended))
    drawHalf(-side)
    // The backdrop hides the grid, but never a 3D layer.
    const hasBackdropDepth = this.backdrop.children.some(isCovering)
    if (hasBackdropDepth) this.#drawDepth(this.backdrop, 0.5, draw)
    draw(this.grid)
    if (hasBackdropDepth && hasContent(this.blended)) {
      renderer.clearDepth()
      this.#drawDepth(this.opaque, 0, draw)
    }
    drawHalf(side)
  }

  #drawDepth(channel: Scene, leastAlpha: number, draw: (channel: Scene) => void) {
    const undos = channel.children.map((object) => {
      const { visible } = object
      if (!isCovering(object)) {
        object.visible = false
        return () => (object.visible = visible)
      }
      const { material } = object
      const { depthTest, depthWrite } = material
      material.colorWrite = false
      material.depthTest = material.depthWrite = true
      return () => Object.assign(material, { colorWrite: true, depthTest, depthWrite })
    })
    try {
      this.#inPass(new Vector3(0, 0, leastAlpha), () => draw(channel))
    } finally {
      for (const undo of undos) undo()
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

const hasContent = ({ children }: Scene) => children.some(({ visible }) => visible)

function isCovering(object: Object3D): object is Object3D & { material: SurfaceMaterial } {
  if (!object.visible || !(object instanceof Mesh)) return false
  return object.material instanceof SurfaceMaterial && object.material.opacity === 1
}
