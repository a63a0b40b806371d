import type { Vec2 } from '../../document/records/value-types.ts'
import { MARQUEE_CLASS } from '../kit/tool-windows/overlay-style.ts'

/** The rectangle between two corners, in the pixels of its parent or, when fixed, of the page. */
export function Marquee({ from, to, position }: { from: Vec2; to: Vec2; position?: 'fixed' }) {
  const corner = { left: Math.min(from.x, to.x), top: Math.min(from.y, to.y) }
  const size = { width: Math.abs(to.x - from.x), height: Math.abs(to.y - from.y) }
  return <div className={MARQUEE_CLASS} style={{ position, ...corner, ...size }} />
}
