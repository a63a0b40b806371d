import { isVector } from '../../../document/geometry/vectors.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../../../document/records/property-types.ts'
import { isModifierEnabled } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec3, Vector } from '../../../document/records/value-types.ts'
import { multiplyFormula } from '../../../formulas/multiply-formula.ts'
import { SCALE_PATH } from '../scale-links.ts'
import { plainRecord } from '../working-copy.ts'
import { animatedPropertiesOf } from './animated-properties.ts'
import { getPropertyAtPath } from './property-access.ts'
import { changePositions, changeValues } from './transform-rebasing.ts'

const FACTORS = ['multiplier', 'multiplierY', 'multiplierZ'] as const
const SHIFTS = ['shift', 'shiftY', 'shiftZ'] as const

function scaleSettings<Name extends string>(
  settings: { [Key in Name]?: AnimatedProperty<number> },
  names: readonly Name[],
  factor: number,
) {
  for (const name of names) {
    const setting = settings[name]
    if (setting) changeValues(setting, (value) => value * factor)
  }
}

/** What a modifier makes of a value or adds to it. Others go by the value itself. */
function scaleAmounts(modifier: Modifier, factor: number, isPoint: boolean) {
  if (modifier.type === 'wiggle') scaleSettings(modifier, ['amplitude'], factor)
  else if (modifier.type === 'audio' || modifier.type === 'time') scaleSettings(modifier, FACTORS, factor)
  else if (modifier.type === 'parent') {
    // A point that follows another one is where that is seen, whatever lies between.
    scaleSettings(modifier, isPoint ? SHIFTS : [...FACTORS, ...SHIFTS], factor)
  }
}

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
