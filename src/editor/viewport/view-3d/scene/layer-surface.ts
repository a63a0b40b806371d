import { BufferGeometry, LineLoop, Matrix4, Mesh, PlaneGeometry, Vector3 } from 'three'
import { layerPlaneUnprojector, projectLayerPoint } from '../../../../document/geometry/camera-projection.ts'
import type { CameraView } from '../../../../document/geometry/geometry-types.ts'
import type { Color, Vec2 } from '../../../../document/records/value-types.ts'
import { BOX_CORNERS } from '../layer-outlines.ts'
import type { SurfaceFrame, SurfaceMode } from '../shown-layers.ts'
import type { LayerPicture } from './layer-texture-store.ts'
import type { SceneChannels } from './scene-channels.ts'
import { toMat4, toMatrix4 } from './scene-space.ts'
import { placedByHand, SurfaceMaterial } from './surface-material.ts'

/** The square of side 1 that every surface is made of. */
export class UnitSquare {
  readonly fill = new PlaneGeometry(1, 1).deleteAttribute('normal').deleteAttribute('uv')
  readonly outline = new BufferGeometry().setFromPoints(BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0)))

  dispose(): void {
    this.fill.dispose()
    this.outline.dispose()
  }
}

export interface SurfaceLook {
  /** Null for layers that show nothing themselves. */
  mode: SurfaceMode | null
  color: Color
  opacity: number
  isFlat: boolean
  picture: LayerPicture | null
  /** 0 is on top. */
  stackIndex: number
}

const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

/** One layer as a rectangle in the scene. */
export class LayerSurface {
  readonly fill: Mesh<BufferGeometry, SurfaceMaterial>
  readonly #box: LineLoop<BufferGeometry, SurfaceMaterial>
  readonly #channels: SceneChannels
  /** From the unit square to the composition; its z axis is the normal. */
  #toComp = new Matrix4()
  isFlat = false
  stackIndex = 0

  constructor(square: UnitSquare, channels: SceneChannels) {
    this.#channels = channels
    this.fill = placedByHand(new Mesh(square.fill, new SurfaceMaterial(channels.pass, { isDepthTested: true })))
    this.#box = placedByHand(new LineLoop(square.outline, new SurfaceMaterial(channels.pass, { isDepthTested: false })))
    this.#box.matrixWorld = this.fill.matrixWorld
  }

  place({ world, center, size }: SurfaceFrame, root: Matrix4): void {
    const placed = toMatrix4(world).multiply(
      new Matrix4().makeScale(size.x, size.y, 1).setPosition(center.x, center.y, 0),
    )
    const [x, y] = [new Vector3().setFromMatrixColumn(placed, 0), new Vector3().setFromMatrixColumn(placed, 1)]
    // The layer's own z axis may be sheared, or scaled to nothing.
    const normal = new Vector3().crossVectors(x, y).normalize()
    this.#toComp = new Matrix4().makeBasis(x, y, normal).copyPosition(placed)
    this.fill.matrixWorld.multiplyMatrices(root, this.#toComp)
    this.fill.material.uniforms.uHatchSize.value.set(size.x, size.y)
  }

  show({ mode, color, opacity, isFlat, picture, stackIndex }: SurfaceLook): void {
    const { fill } = this
    const { material } = fill
    const { backdrop, blended, opaque, wires } = this.#channels
    this.isFlat = isFlat
    this.stackIndex = stackIndex
    material.uniforms.uPicture.value = picture?.texture ?? null
    material.uniforms.uWindow.value.fromArray(picture?.window ?? [0, 0, 0, 0])
    material.uniforms.uPlaneDepth.value.w = 0
    material.setColor(picture ? WHITE : color, opacity)
    material.setBlended(isFlat || opacity < 1)
    material.depthTest = !isFlat
    fill.renderOrder = -stackIndex
    this.#box.material.setColor(color)

    const channel = isFlat ? backdrop : material.transparent ? blended : opaque
    if (mode === null || mode === 'wireframe') fill.removeFromParent()
    else if (fill.parent !== channel) channel.add(fill)
    if (mode !== 'wireframe') this.#box.removeFromParent()
    else if (!this.#box.parent) wires.add(this.#box)
  }

  /** In the scene. */
  corners(): Vector3[] {
    return BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0).applyMatrix4(this.fill.matrixWorld))
  }

  /** How deep the rectangle lies under a point of the canvas, drawn or not; null beside it. */
  depthAt(cam: CameraView, point: Vec2): number | null {
    const world = toMat4(this.#toComp)
    const hit = layerPlaneUnprojector(world, cam)(point)
    if (!hit || Math.abs(hit.x) > 0.5 || Math.abs(hit.y) > 0.5) return null
    return projectLayerPoint(world, cam, hit)?.depth ?? null
  }

  dispose(): void {
    for (const part of [this.fill, this.#box]) {
      part.removeFromParent()
      part.material.dispose()
    }
  }
}
