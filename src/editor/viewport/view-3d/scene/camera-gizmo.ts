import { BufferGeometry, LineSegments, type Matrix4, Vector3 } from 'three'
import {
  cameraViewMatrix,
  clipToNearPlane,
  projectViewPointClamped,
} from '../../../../document/geometry/camera-projection.ts'
import { invertMat4, transformPoint3 } from '../../../../document/geometry/matrix-math.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { Color, Vec2 } from '../../../../document/records/value-types.ts'
import { rootMatrix, type Size, toMatrix4 } from './scene-space.ts'
import type { SheetDrawing } from './sheet-drawing.ts'
import { placedByHand, SurfaceMaterial } from './surface-material.ts'

/** How near the pointer has to be to a line, in screen pixels. */
const REACH = 6

type Segment = readonly [Vector3, Vector3]

const ring = (points: readonly Vector3[]): Segment[] =>
  points.map((point, index) => [point, points[(index + 1) % points.length]!])

/** In the camera's own pixels: what it sees as a pyramid or a box, with a triangle that points up. */
function cameraSegments({ orthographic, zoom }: CameraView, { width, height }: Size): Segment[] {
  const x = orthographic ? orthographic.scale / 2 : 0.09 * width
  const y = (x * height) / width
  const z = orthographic ? 0.5 * Math.min(width, orthographic.scale) : (x * zoom) / (width / 2)
  const far = [new Vector3(-x, -y, z), new Vector3(x, -y, z), new Vector3(x, y, z), new Vector3(-x, y, z)]
  const near = far.map((corner) => (orthographic ? corner.clone().setZ(0) : new Vector3()))
  const top = -1.12 * y
  const up = [new Vector3(-0.55 * x, top, z), new Vector3(0.55 * x, top, z), new Vector3(0, top - 0.5 * x, z)]
  const sides = far.map((corner, index): Segment => [near[index]!, corner])
  return [...sides, ...(orthographic ? ring(near) : []), ...ring(far), ...ring(up)]
}

/** A camera layer as lines in the scene. */
export class CameraGizmo {
  readonly #lines: LineSegments<BufferGeometry, SurfaceMaterial>
  /** In the composition. */
  #segments: Segment[] = []

  constructor({ pass, cameras }: SheetDrawing) {
    this.#lines = placedByHand(new LineSegments(new BufferGeometry(), new SurfaceMaterial(pass)))
    cameras.add(this.#lines)
  }

  show(view: CameraView, comp: Size, color: Color): void {
    const inverse = invertMat4(cameraViewMatrix(view))
    if (!inverse) return
    const toComp: Matrix4 = toMatrix4(inverse)
    const placed = (point: Vector3) => point.clone().applyMatrix4(toComp)
    this.#segments = cameraSegments(view, comp).map(([from, to]) => [placed(from), placed(to)])
    const lines = this.#lines
    lines.geometry.dispose()
    lines.geometry = new BufferGeometry().setFromPoints(this.#segments.flat())
    lines.matrixWorld.copy(rootMatrix(comp))
    lines.material.setColor(color)
  }

  /** In the scene. */
  corners(): Vector3[] {
    return this.#segments.flat().map((point) => point.clone().applyMatrix4(this.#lines.matrixWorld))
  }

  /** How deep the nearest line lies that passes a point of the canvas; null when none does. */
  depthAt(cam: CameraView, point: Vec2): number | null {
    const depths = this.#segments.flatMap((segment) => {
      const inView = segment.map((end) => transformPoint3(cam.view, end))
      const [from, to] = clipToNearPlane(inView, cam.near, false)[0] ?? []
      if (!from || !to) return []
      const [a, b] = [projectViewPointClamped(cam, from), projectViewPointClamped(cam, to)]
      const [dx, dy] = [b.x - a.x, b.y - a.y]
      const share = Math.min(1, Math.max(0, ((point.x - a.x) * dx + (point.y - a.y) * dy) / (dx * dx + dy * dy || 1)))
      if (Math.hypot(a.x + share * dx - point.x, a.y + share * dy - point.y) > REACH) return []
      return 1 / ((1 - share) / from.z + share / to.z)
    })
    return depths.length > 0 ? Math.min(...depths) : null
  }

  dispose(): void {
    this.#lines.removeFromParent()
    this.#lines.geometry.dispose()
    this.#lines.material.dispose()
  }
}
