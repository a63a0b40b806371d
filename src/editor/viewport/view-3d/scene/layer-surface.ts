import { BufferGeometry, LineLoop, Matrix4, Mesh, type Object3D, PlaneGeometry, Vector3 } from 'three'
import { layerPlaneUnprojector, projectLayerPoint } from '../../../../document/geometry/camera-projection.ts'
import { layerPlaneDepth } from '../../../../document/geometry/draw-order-3d.ts'
import type { CameraView } from '../../../../document/geometry/geometry-types.ts'
import { IDENTITY_MAT4 } from '../../../../document/geometry/matrix-math.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Color, Vec2 } from '../../../../document/records/value-types.ts'
import type { PlacedPolygon, Polygon } from '../../../../render/compositor/space-3d/space-partition.ts'
import { BOX_CORNERS } from '../layer-outlines.ts'
import type { SurfaceFrame, SurfaceMode } from '../shown-layers.ts'
import type { LayerPicture } from './layer-texture-store.ts'
import { toMat4, toMatrix4 } from './scene-space.ts'
import { type PassUniform, placedByHand, SurfaceMaterial } from './surface-material.ts'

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
  picture: LayerPicture | null
}

const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

/** One layer as a rectangle in the scene. */
export class LayerSurface {
  /** In the composition's pixels. */
  polygon!: PlacedPolygon
  layer!: Layer
  frame!: SurfaceFrame
  mode: SurfaceMode | null = null
  readonly #fill: Mesh<BufferGeometry, SurfaceMaterial>
  readonly #box: LineLoop<BufferGeometry, SurfaceMaterial>
  /** Besides the fill, for a layer that others cut through. */
  #parts: Mesh<BufferGeometry, SurfaceMaterial>[] = []
  /** From the unit square to the composition; its z axis is the normal. */
  #toComp = new Matrix4()

  constructor(square: UnitSquare, pass: PassUniform) {
    this.#fill = placedByHand(new Mesh(square.fill, new SurfaceMaterial(pass)))
    this.#box = placedByHand(new LineLoop(square.outline, new SurfaceMaterial(pass)))
    this.#box.matrixWorld = this.#fill.matrixWorld
  }

  place(layer: Layer, frame: SurfaceFrame, root: Matrix4): void {
    const { world, center, size } = frame
    this.layer = layer
    this.frame = frame
    const placed = toMatrix4(world).multiply(
      new Matrix4().makeScale(size.x, size.y, 1).setPosition(center.x, center.y, 0),
    )
    const [x, y] = [new Vector3().setFromMatrixColumn(placed, 0), new Vector3().setFromMatrixColumn(placed, 1)]
    // The layer's own z axis may be sheared, or scaled to nothing.
    const normal = new Vector3().crossVectors(x, y).normalize()
    this.#toComp = new Matrix4().makeBasis(x, y, normal).copyPosition(placed)
    this.#fill.matrixWorld.multiplyMatrices(root, this.#toComp)
    this.#fill.material.uniforms.uHatchSize.value.set(size.x, size.y)
    this.polygon = {
      points: this.#cornersUnder(this.#toComp),
      plane: layerPlaneDepth(world, { view: IDENTITY_MAT4 }, center),
    }
  }

  show({ mode, color, opacity, picture }: SurfaceLook): void {
    const { material } = this.#fill
    this.mode = mode
    material.uniforms.uPicture.value = picture?.texture ?? null
    material.uniforms.uWindow.value.fromArray(picture?.window ?? [0, 0, 0, 0])
    material.setColor(picture ? WHITE : color, opacity)
    this.#box.material.setColor(color)
  }

  /** What to draw for each part of the polygon. */
  drawingsOf(parts: readonly Polygon[]): Object3D[] {
    this.#dropParts()
    if (this.mode === null) return []
    if (this.mode === 'wireframe') return [this.#box]
    if (parts.length < 2) return [this.#fill]
    const toSquare = this.#toComp.clone().invert()
    this.#parts = parts.map((points) => {
      const corners = points.map(({ x, y, z }) => new Vector3(x, y, z).applyMatrix4(toSquare))
      const fan = corners.slice(2).flatMap((_, index) => [0, index + 1, index + 2])
      const geometry = new BufferGeometry().setFromPoints(corners).setIndex(fan)
      return Object.assign(placedByHand(new Mesh(geometry, this.#fill.material)), {
        matrixWorld: this.#fill.matrixWorld,
      })
    })
    return this.#parts
  }

  /** In the scene. */
  corners(): Vector3[] {
    return this.#cornersUnder(this.#fill.matrixWorld)
  }

  /** How deep the rectangle lies under a point of the canvas, drawn or not; null beside it. */
  depthAt(cam: CameraView, point: Vec2): number | null {
    const world = toMat4(this.#toComp)
    const hit = layerPlaneUnprojector(world, cam)(point)
    if (!hit || Math.abs(hit.x) > 0.5 || Math.abs(hit.y) > 0.5) return null
    return projectLayerPoint(world, cam, hit)?.depth ?? null
  }

  dispose(): void {
    this.#dropParts()
    for (const part of [this.#fill, this.#box]) {
      part.removeFromParent()
      part.material.dispose()
    }
  }

  #cornersUnder(matrix: Matrix4): Vector3[] {
    return BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0).applyMatrix4(matrix))
  }

  #dropParts() {
    for (const part of this.#parts) {
      part.removeFromParent()
      part.geometry.dispose()
    }
    this.#parts = []
  }
}
