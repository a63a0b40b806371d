import { staticProperty } from '../../../../document/layers/layer-factory.ts'
import { setLayer3D } from '../../../../document/layers/three-d-values.ts'
import type { Composition } from '../../../../document/records/document-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Color, Vec2, Vec3 } from '../../../../document/records/value-types.ts'
import { mount, redrawn } from '../../../kit/testing/browser-input.ts'
import { openPanelInLayout } from '../../../state/dock/dock-moves.ts'
import { DockStore } from '../../../state/dock/dock-store.ts'
import { openTestComp, testLayer } from '../../../state/testing/test-store.ts'
import { Viewport3D } from '../view-3d-panel.tsx'

// For browser tests and benchmarks of the 3D view, with a composition of 1000 × 1000 pixels.

export const RED: Color = { r: 1, g: 0, b: 0, a: 1 }
export const GREEN: Color = { r: 0, g: 1, b: 0, a: 1 }
export const BLUE: Color = { r: 0, g: 0, b: 1, a: 1 }

/** The canvas is a square of this side, in the page's upper left corner. */
export const CANVAS_SIDE = 400
const FOOTER_HEIGHT = 36

interface CardOptions {
  size?: Vec2
  color?: Color
  opacity?: number
  orientation?: Vec3
}

/** A coloured rectangle; in space when its place has a z. */
export function card(id: string, place: Vec2 | Vec3, options: CardOptions = {}): Layer {
  const { size = { x: 200, y: 200 }, color = RED, opacity = 100, orientation } = options
  const layer = testLayer('shape', id, {}, { shapeSize: size, defaultFill: color, defaultStrokeWidth: 0 })
  if ('z' in place) setLayer3D(layer, true)
  Object.assign(layer.transform, { position: staticProperty(place), opacity: staticProperty(opacity) })
  if (orientation) layer.transform.orientation = staticProperty(orientation)
  return layer
}

/** The view only draws while the dock shows it; here also in a window that has no room for it. */
export function dockView(): void {
  DockStore.replaceLayout(openPanelInLayout(DockStore.get().layout, 'view3d'))
}

export async function showView(
  layers: readonly Layer[],
  members: Partial<Composition> = {},
  width = CANVAS_SIDE,
): Promise<void> {
  openTestComp(layers, members)
  dockView()
  mount(
    <div style={{ position: 'absolute', left: 0, top: 0, width, height: CANVAS_SIDE + FOOTER_HEIGHT }}>
      <Viewport3D />
    </div>,
  )
  while (document.querySelector('canvas')?.height !== CANVAS_SIDE) await redrawn()
  await redrawn()
}

/** Where the camera view shows a point of the composition's frame. */
export function framed(x: number, y: number): Vec2 {
  const scale = (0.86 * CANVAS_SIDE) / 1000
  return { x: CANVAS_SIDE / 2 + (x - 500) * scale, y: CANVAS_SIDE / 2 + (y - 500) * scale }
}
