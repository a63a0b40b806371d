import { isSameValue } from '../../../../base/same-value.ts'
import { BufferGeometry, LineLoop, Matrix4, Mesh, type Object3D, PlaneGeometry, Vector3 } from 'three'
import { IDENTITY_AFFINE, invertLayerMatrix, multiplyAffine2D } from '../../../../document/geometry/affine-2d.ts'
import { mapBounds, sizeOfBounds } from '../../../../document/geometry/bounds.ts'
import { layerPlaneUnprojector, projectLayerPoint } from '../../../../document/geometry/camera-projection.ts'
import type { CenteredRect } from '../../../../document/layers/layer-planes.ts'
import type { Affine2D, CameraView, Mat4 } from '../../../../document/records/geometry-types.ts'
import type { Color, Vec2, Vec3 } from '../../../../document/records/value-types.ts'
import { BOX_CORNERS } from '../layer-outlines.ts'
import type { SurfaceFrame, SurfaceMode } from '../shown-layers.ts'
import type { LayerPicture } from './layer-texture-store.ts'
import { toMat4, toMatrix4 } from './scene-space.ts'
import type { SeenLayer } from './seen-layers.ts'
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

interface SurfaceLook {
  /** Null for layers that show nothing themselves. */
  mode: SurfaceMode | null
  color: Color
  opacity: number
  picture: LayerPicture | null
}

const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

const fromSquare = ({ center, size }: CenteredRect): Affine2D => [size.x, 0, 0, size.y, center.x, center.y]

/** From the unit square, laid over a rectangle of the layer, to the composition. Its z axis is the normal. */
function squareToComp(world: Mat4, { center, size }: CenteredRect): Matrix4 {
  const placed = toMatrix4(world).multiply(
    new Matrix4().makeScale(size.x, size.y, 1).setPosition(center.x, center.y, 0),
  )
  const [x, y] = [new Vector3().setFromMatrixColumn(placed, 0), new Vector3().setFromMatrixColumn(placed, 1)]
  // The layer's own z axis may be sheared, or scaled to nothing.
  const normal = new Vector3().crossVectors(x, y).normalize()
  return new Matrix4().makeBasis(x, y, normal).copyPosition(placed)
}

const cornersUnder = (matrix: Matrix4) => BOX_CORNERS.map(({ x, y }) => new Vector3(x, y, 0).applyMatrix4(matrix))

/** Where a picture lies on its layer. An older one is stretched to the layer's present size. */
function placePicture({ toPicture, box }: LayerPicture, frame: CenteredRect) {
  const toOldBox = invertLayerMatrix(fromSquare(frame)) ?? IDENTITY_AFFINE
  const matrix = multiplyAffine2D(toPicture, multiplyAffine2D(fromSquare(box), toOldBox))
  const toLayer = invertLayerMatrix(matrix) ?? IDENTITY_AFFINE
  const bounds = mapBounds(toLayer, { minX: 0, minY: 0, maxX: 1, maxY: 1 })
  const center = { x: (bounds.minX + bounds.maxX) / 2, y: (bounds.minY + bounds.maxY) / 2 }
  return { matrix, area: { center, size: sizeOfBounds(bounds) } }
}

/** One layer as a rectangle in the scene. */
export class LayerSurface {
  seen!: SeenLayer
  frame!: SurfaceFrame
  mode: SurfaceMode | null = null
  /** What is drawn of it, in the composition's pixels. Effects may make it larger than the layer's box. */
  points!: readonly Vec3[]
  readonly #fill: Mesh<BufferGeometry, SurfaceMaterial>
  readonly #box: LineLoop<BufferGeometry, SurfaceMaterial>
  /** In place of the fill, for a layer that others cut through. Kept while the layer stays as it is. */
  #parts: { points: readonly Vec3[]; mesh: Mesh<BufferGeometry, SurfaceMaterial> }[] = []
  #boxToComp = new Matrix4()
  #fillToComp = new Matrix4()

  constructor(square: UnitSquare, pass: PassUniform) {
    this.#fill = placedByHand(new Mesh(square.fill, new SurfaceMaterial(pass)))
    this.#box = placedByHand(new LineLoop(square.outline, new SurfaceMaterial(pass)))
  }

  show(seen: SeenLayer, frame: SurfaceFrame, { mode, color, opacity, picture }: SurfaceLook, root: Matrix4): void {
    const { material } = this.#fill
    const placed = picture && placePicture(picture, frame)
    const area = placed?.area ?? frame
    this.seen = seen
    this.frame = frame
    this.mode = mode
    this.#boxToComp = squareToComp(frame.world, frame)
    this.#fillToComp = squareToComp(frame.world, area)
    this.#box.matrixWorld.multiplyMatrices(root, this.#boxToComp)
    this.#fill.matrixWorld.multiplyMatrices(root, this.#fillToComp)
    this.points = cornersUnder(this.#fillToComp)
    this.#dropParts()
    material.uniforms.uHatchSize.value.set(area.size.x, area.size.y)
    material.setPicture(picture?.texture ?? null, placed && multiplyAffine2D(placed.matrix, fromSquare(area)))
    material.setColor(picture ? WHITE : color, opacity)
    this.#box.material.setColor(color)
  }

  get whole(): Object3D {
    return this.mode === 'wireframe' ? this.#box : this.#fill
  }

  /** Of lines, all are drawn at once. */
  partOf(points: readonly Vec3[]): Object3D {
    if (this.mode === 'wireframe') return this.#box
    const known = this.#parts.find((part) => isSameValue(part.points, points))
    if (known) return known.mesh
    const toSquare = this.#fillToComp.clone().invert()
    const corners = points.map(({ x, y, z }) => new Vector3(x, y, z).applyMatrix4(toSquare))
    const fan = corners.slice(2).flatMap((_, index) => [0, index + 1, index + 2])
    const mesh = placedByHand(new Mesh(new BufferGeometry().setFromPoints(corners).setIndex(fan), this.#fill.material))
    mesh.matrixWorld = this.#fill.matrixWorld
    this.#parts.push({ points, mesh })
    return mesh
  }

  /** In the scene. */
  corners(): Vector3[] {
    return cornersUnder(this.#box.matrixWorld)
  }

  /** How deep the rectangle lies under a point of the canvas, drawn or not; null beside it. */
  depthAt(cam: CameraView, point: Vec2): number | null {
    const world = toMat4(this.#boxToComp)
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

  #dropParts() {
    for (const { mesh } of this.#parts) {
      mesh.removeFromParent()
      mesh.geometry.dispose()
    }
    this.#parts = []
  }
}
