import type { Composition } from '../document/records/document-types.ts'
import type { RigidBodyWorldSettings } from '../document/records/rigid-body-types.ts'
import { makeBody, MAX_SPEED, type PhysicsBody } from './solver/physics-body.ts'
import { substepsAt } from './solver/rigid-body-solver.ts'

function makeWall(edge: string, x: number, y: number, halfWidth: number, halfHeight: number): PhysicsBody {
  const corners = [
    { x: -halfWidth, y: -halfHeight },
    { x: halfWidth, y: -halfHeight },
    { x: halfWidth, y: halfHeight },
    { x: -halfWidth, y: halfHeight },
  ]
  const area = 4 * halfWidth * halfHeight
  const id = `rb-wall-${edge}`
  return makeBody({ id, kind: 'wall', parts: [corners], area, position: { x, y }, angle: 0, friction: 100 })
}

/** Blocks outside the edges of the composition that are switched on. */
export function makeWalls({ width, height, fps }: Composition, world: RigidBodyWorldSettings): PhysicsBody[] {
  // A body that gets past the middle of a wall within one substep would be pushed out on the far side.
  const longestMove = MAX_SPEED / fps / substepsAt(world.accuracy)
  const thickness = Math.max(width, height, 2.25 * longestMove)
  const half = thickness / 2
  const { left, right, top, bottom } = world.walls
  return [
    left && makeWall('left', -half, height / 2, half, height / 2 + thickness),
    right && makeWall('right', width + half, height / 2, half, height / 2 + thickness),
    top && makeWall('top', width / 2, -half, width / 2 + thickness, half),
    bottom && makeWall('bottom', width / 2, height + half, width / 2 + thickness, half),
  ].filter((wall) => wall !== false)
}
