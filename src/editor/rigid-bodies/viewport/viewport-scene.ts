import type { Vec2 } from '../../../document/records/value-types.ts'
import type { ResolvedForceField } from '../../../rigid-bodies/force-fields.ts'
import type { DisplayShape } from '../../../rigid-bodies/rigid-body-simulation.ts'

export interface ViewportScene {
  shapes: readonly DisplayShape[]
  fields: readonly ResolvedForceField[]
}

interface Size {
  width: number
  height: number
}

/** Where the composition lies in the viewport, in screen pixels. */
export interface ViewTransform extends Vec2, Size {
  scale: number
  /** The size of the viewport. */
  area: Size
}

/** Without a pan the composition is in the middle. */
export function viewTransform(area: Size, comp: Size, scale: number, pan: Vec2): ViewTransform {
  const [width, height] = [comp.width * scale, comp.height * scale]
  return { x: (area.width - width) / 2 + pan.x, y: (area.height - height) / 2 + pan.y, width, height, scale, area }
}

export function toScreen(view: ViewTransform, { x, y }: Vec2): Vec2 {
  return { x: view.x + x * view.scale, y: view.y + y * view.scale }
}

export function toComp(view: ViewTransform, { x, y }: Vec2): Vec2 {
  return { x: (x - view.x) / view.scale, y: (y - view.y) / view.scale }
}
