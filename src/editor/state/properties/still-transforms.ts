import type { Transform } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { enabledModifiers } from '../../../document/records/value-predicates.ts'

export const isStill = ({ keyframes, modifiers }: AnimatedProperty) => keyframes.length === 0 && !modifiers?.length

/** Links and formulas put their own value in place of the one that is stored. */
export const isReplaced = (property: AnimatedProperty) =>
  enabledModifiers(property).some(({ type }) => type === 'parent' || type === 'formula')

/** Whether a layer in space never turns out of its parent's plane, or within it by anything but its rotation. */
export function isLevel({ orientation, xRotation, yRotation }: Transform): boolean {
  const { x, y, z } = orientation?.value ?? { x: 0, y: 0, z: 0 }
  const isPlain = [x, y, z, xRotation?.value ?? 0, yRotation?.value ?? 0].every((angle) => angle === 0)
  return isPlain && [orientation, xRotation, yRotation].every((turn) => !turn || isStill(turn))
}
