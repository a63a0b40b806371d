import { isVector } from '../../../document/geometry/vectors.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isModifierEnabled } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec3, Vector } from '../../../document/records/value-types.ts'
import { multiplyFormula } from '../../../formulas/multiply-formula.ts'
import { SCALE_PATH } from '../scale-links.ts'
import { plainRecord } from '../working-copy.ts'
import { animatedPropertiesOf } from './animated-properties.ts'
import { getPropertyAtPath } from './property-access.ts'
import { changePositions, changeValues, FACTORS, scaleAmounts, scaleSettings } from './transform-rebasing.ts'

function scaleValues(property: AnimatedProperty, by: Vec3, isPoint: boolean) {
  const scaleVector = (vector: Vector) => ({
    ...vector,
    x: vector.x * by.x,
    y: vector.y * by.y,
    ...('z' in vector && { z: vector.z * by.z }),
  })
  if (isPoint) return changePositions(property as AnimatedProperty<Vector>, scaleVector, scaleVector)
  changeValues(property, (value: PropertyValue) => {
    if (typeof value === 'number') return value * by.x
    return isVector(value) ? scaleVector(value) : value
  })
}

/** Multiplies what a property gives, with the result of its formula, which may leave the value aside. */
export function scaleProperty(property: AnimatedProperty, by: Vec3, isPoint = false): void {
  const modifiers = property.modifiers ?? []
  const results = modifiers.map((modifier) =>
    modifier.type === 'formula' && isModifierEnabled(modifier) ? multiplyFormula(modifier.expression, by.x) : null,
  )
  const formula = results.findLastIndex((result) => result !== null)
  if (formula < 0) return scaleInParent(property, by, isPoint)
  Object.assign(modifiers[formula]!, { expression: results[formula] })
  for (const modifier of modifiers.slice(formula + 1)) scaleAmounts(modifier, by.x, isPoint)
}

/** The same for places and sizes in a parent that makes up for it: formulas give those of the composition, and stay. */
export function scaleInParent(property: AnimatedProperty, by: Vec3, isPoint = false): void {
  scaleValues(property, by, isPoint)
  for (const modifier of property.modifiers ?? []) scaleAmounts(modifier, by.x, isPoint)
}

/** What follows the scale of a layer stays as it is when that only makes up for another size of the picture. */
export function scaleLinksTo(layerId: string, follower: Layer, factor: number): void {
  for (const { path, property } of [...animatedPropertiesOf(plainRecord(follower))]) {
    for (const [index, modifier] of (property.modifiers ?? []).entries()) {
      const source = modifier.type === 'parent' ? modifier.source : null
      if (source?.layerId !== layerId || source.path !== SCALE_PATH) continue
      const link = getPropertyAtPath(follower, path)!.modifiers![index]!
      if (link.type === 'parent') scaleSettings(link, FACTORS, factor)
    }
  }
}
