import type { Vec2 } from '../../../document/records/value-types.ts'
import type { TrackingState } from '../session/tracking-state.ts'

/** A pixel of the source lies at (ox, oy) + scale times its place, in the layout pixels of the viewer. */
export interface ViewerTransform {
  scale: number
  ox: number
  oy: number
}

interface Size {
  width: number
  height: number
}

export const fitScaleOf = (view: Size, source: Size): number =>
  Math.min(view.width / source.width, view.height / source.height)

export function viewerTransformOf({ zoom, viewCenter }: TrackingState, view: Size, source: Size): ViewerTransform {
  const fit = fitScaleOf(view, source)
  const scale = zoom === 'fit' ? fit : zoom === 'fit100' ? Math.min(fit, 1) : zoom
  const { x, y } = viewCenter ?? { x: source.width / 2, y: source.height / 2 }
  return { scale, ox: view.width / 2 - x * scale, oy: view.height / 2 - y * scale }
}

export function toView({ scale, ox, oy }: ViewerTransform, { x, y }: Vec2): Vec2 {
  return { x: ox + x * scale, y: oy + y * scale }
}

export function toSource({ scale, ox, oy }: ViewerTransform, { x, y }: Vec2): Vec2 {
  return { x: (x - ox) / scale, y: (y - oy) / scale }
}
