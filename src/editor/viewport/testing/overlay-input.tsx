import type { ComponentType } from 'react'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { mount, mouse } from '../../kit/testing/browser-input.ts'
import type { OverlayProps } from '../overlay-types.ts'

// For browser tests of one overlay, over a composition of 1000 × 1000 pixels at half its size.

const SCALE = 0.5
const ORIGIN: Readonly<Vec2> = { x: 40, y: 30 }
type Keys = Parameters<typeof mouse.moveTo>[1][]

export function showOverlay(Overlay: ComponentType<OverlayProps>, { suspended = false } = {}) {
  mount(
    <div style={{ position: 'absolute', left: ORIGIN.x, top: ORIGIN.y, width: 500, height: 500 }}>
      <Overlay scale={SCALE} suspended={suspended} compId="comp" compWidth={1000} compHeight={1000} />
    </div>,
  )
}

/** The mouse, by places in the composition. */
export const compMouse = {
  moveTo: ({ x, y }: Vec2, ...keys: Keys) =>
    mouse.moveTo({ x: ORIGIN.x + x * SCALE, y: ORIGIN.y + y * SCALE }, ...keys),
  drag: async (from: Vec2, to: Vec2, ...keys: Keys) => {
    await compMouse.moveTo(from, ...keys)
    await mouse.press('left', 1, ...keys)
    await compMouse.moveTo(to, ...keys)
    await mouse.release(1, ...keys)
  },
  click: (at: Vec2, ...keys: Keys) => compMouse.drag(at, at, ...keys),
}
