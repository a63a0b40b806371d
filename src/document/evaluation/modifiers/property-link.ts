import { isVector } from '../../geometry/vectors.ts'
import type { AxisName, ModifierAxis, ParentModifier } from '../../records/property-types.ts'
import { valueTypeOf } from '../../records/value-kinds.ts'
import { isVec3 } from '../../records/value-predicates.ts'
import type { PropertyValue, Vector } from '../../records/value-types.ts'
import { type EvaluationContext, evaluationHooks } from '../evaluation-context.ts'
import { axisAffected } from './axes.ts'
import { settingAt } from './drift.ts'

/** Which components of the target a link drives, and whether each has a multiplier of its own. */
export function linkAxisMode(
  axis: ModifierAxis | undefined,
  sourceIsVector: boolean,
  targetIsVector: boolean,
): ModifierAxis {
  if (!targetIsVector) return 'linked'
  if (axis === 'x' || axis === 'y' || axis === 'z') return axis
  return sourceIsVector ? 'unlinked' : (axis ?? 'linked')
}

function componentOf(source: PropertyValue, component: AxisName): number | null {
  if (typeof source === 'number') return source
  if (!isVector(source)) return null
  if (component === 'z') return isVec3(source) ? source.z : null
  return source[component]
}

/** Brings a point of the source's layer to where the target's layer sees it, when both are points. */
function convertPoint(
  source: PropertyValue,
  target: Vector,
  t: number,
  modifier: ParentModifier,
  context: EvaluationContext,
): Vector | null {
  const { comp, compositions, assets, targetLayer, targetPath } = context
  const convert = evaluationHooks.convertPointLink
  if (!convert || !modifier.source || !comp || !targetLayer || targetPath === undefined || !isVector(source))
    return null
  return convert({
    comp,
    compositions,
    assets,
    t,
    sourceLayerId: modifier.source.layerId,
    sourcePath: modifier.source.path,
    targetLayer,
    targetPath,
    raw: source,
    targetZ: isVec3(target) ? target.z : undefined,
  })
}

/** A flat source has no z to give, wherever it is seen from. */
function linkedZ(source: PropertyValue, converted: Vector | null): number | null {
  const z = componentOf(source, 'z')
  return z !== null && converted && isVec3(converted) ? converted.z : z
}

function linkVector(
  target: Vector,
  source: PropertyValue,
  t: number,
  modifier: ParentModifier,
  context: EvaluationContext,
): Vector {
  const mode = linkAxisMode(modifier.axis, isVector(source), true)
  const converted = convertPoint(source, target, t, modifier, context)
  const sourceX = converted ? converted.x : componentOf(source, 'x')
  const sourceY = converted ? converted.y : componentOf(source, 'y')
  if (sourceX === null || sourceY === null) return target
  const isUnlinked = mode === 'unlinked'
  const factor = settingAt(modifier.multiplier, t)
  const shift = settingAt(modifier.shift, t)
  const factorY = isUnlinked ? settingAt(modifier.multiplierY, t, factor) : factor
  const shiftY = isUnlinked ? settingAt(modifier.shiftY, t) : shift
  const x = axisAffected(mode, 'x') ? sourceX * factor + shift : target.x
  const linkedY = mode === 'linked' ? sourceX * factor + shift : sourceY * factorY + shiftY
  const y = axisAffected(mode, 'y') ? linkedY : target.y
  if (!isVec3(target)) return mode === 'z' ? target : { x, y }
  const sourceZ = mode === 'linked' ? sourceX : linkedZ(source, converted)
  if (!axisAffected(mode, 'z') || sourceZ === null) return { x, y, z: target.z }
  const factorZ = isUnlinked ? settingAt(modifier.multiplierZ, t, factor) : factor
  const shiftZ = isUnlinked ? settingAt(modifier.shiftZ, t) : shift
  return { x, y, z: sourceZ * factorZ + shiftZ }
}

/** The target's new value, given the source's. What can't follow the source stays. */
export function linkValue(
  target: PropertyValue,
  source: PropertyValue,
  t: number,
  modifier: ParentModifier,
  context: EvaluationContext,
): PropertyValue {
  if (typeof target === 'number') {
    const component = componentOf(source, modifier.sourceAxis ?? 'x')
    if (component === null) return target
    return component * settingAt(modifier.multiplier, t) + settingAt(modifier.shift, t)
  }
  if (isVector(target)) return linkVector(target, source, t, modifier, context)
  const kind = valueTypeOf(target)
  return (kind === 'color' || kind === 'boolean' || kind === 'path') && valueTypeOf(source) === kind ? source : target
}
