import { type Camera, Matrix4, type Vector2, Vector3, Vector4 } from 'three'
import type { LayerSurface } from './layer-surface.ts'
import { UNITS_PER_PIXEL } from './scene-space.ts'

/** Two steps of the depth buffer. */
const DEPTH_STEP = 2 ** -23

/** The surfaces that lie in one plane: its points p have `normal` · p = `offset`. */
export interface SharedPlane {
  normal: Vector3
  offset: number
  /** Of one of the surfaces. */
  center: Vector3
  /** The lowest of the stack first. */
  surfaces: LayerSurface[]
}

/** Planes within half a pixel of each other count as one. */
export function groupByPlane(surfaces: readonly LayerSurface[]): SharedPlane[] {
  const planes = new Map<string, SharedPlane>()
  for (const surface of surfaces.toSorted((a, b) => b.stackIndex - a.stackIndex)) {
    const center = new Vector3().setFromMatrixPosition(surface.fill.matrixWorld)
    const normal = new Vector3().setFromMatrixColumn(surface.fill.matrixWorld, 2).normalize()
    const rounded = () => [normal.z, normal.y, normal.x].map((part) => Math.round(part * 1000))
    if ((rounded().find((part) => part !== 0) ?? 0) < 0) normal.negate()
    const offset = normal.dot(center)
    // The nudge keeps round distances away from the border between two keys.
    const key = `${rounded().join()}:${Math.round((2 * offset) / UNITS_PER_PIXEL + 0.013)}`
    const plane = planes.get(key)
    if (plane) plane.surfaces.push(surface)
    else planes.set(key, { normal, offset, center, surfaces: [surface] })
  }
  return [...planes.values()]
}

const isBlended = ({ fill }: LayerSurface) => fill.material.transparent

/** Surfaces that shine through are drawn from the farthest plane to the nearest, and within one up the stack. */
export function sortByDepth(planes: readonly SharedPlane[], camera: Camera): void {
  const forward = camera.getWorldDirection(new Vector3())
  const depthOf = ({ normal, offset, center }: SharedPlane) => {
    const slope = normal.dot(forward)
    if (Math.abs(slope) > 1e-6) return (offset - normal.dot(camera.position)) / slope
    return center.dot(forward) - camera.position.dot(forward)
  }
  const ordered = planes
    .filter(({ surfaces }) => surfaces.some(isBlended))
    .map((plane) => ({ plane, depth: depthOf(plane) }))
    .sort((a, b) => b.depth - a.depth)
    .flatMap(({ plane }) => plane.surfaces.filter(isBlended))
  for (const [index, { fill }] of ordered.entries()) fill.renderOrder = index - ordered.length
}

/**
 * Two surfaces of one plane get depths that differ by rounding, and would show through each other in stripes. So all
 * take their depth from the plane's one equation, and the order of drawing decides. `buffer` is in device pixels.
 */
export function shareDepths(planes: readonly SharedPlane[], camera: Camera, buffer: Vector2): void {
  const planeToClip = new Matrix4().multiplyMatrices(camera.matrixWorld, camera.projectionMatrixInverse).transpose()
  for (const { normal, offset, surfaces } of planes) {
    if (surfaces.length < 2) continue
    const { x, y, z, w } = new Vector4(normal.x, normal.y, normal.z, -offset).applyMatrix4(planeToClip)
    const isEdgeOn = Math.abs(z) < 1e-12
    let depth = (x + y - w) / (2 * z) + 0.5
    for (const [index, surface] of surfaces.entries()) {
      // What is blended is drawn last, so only the depth can keep it under an opaque layer above it.
      if (index > 0 && !isBlended(surface) && isBlended(surfaces[index - 1]!)) depth -= DEPTH_STEP
      const equation = surface.fill.material.uniforms.uPlaneDepth.value
      if (isEdgeOn) equation.w = 0
      else equation.set(-x / (z * buffer.x), -y / (z * buffer.y), depth, 1)
    }
  }
}
