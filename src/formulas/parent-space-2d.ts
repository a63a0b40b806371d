import { type EvaluationContext, evaluationHooks } from '../document/evaluation/evaluation-context.ts'
import { isVector } from '../document/geometry/vectors.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { isVec3 } from '../document/records/value-predicates.ts'
import type { PropertyValue, Vec2, Vector } from '../document/records/value-types.ts'
import {
  bakeError,
  type BakeDirection,
  type BakedKey,
  COLLAPSED_PARENT,
  PARENT_WITHOUT_SCALE,
  turnsOfParents,
  wrapDegrees180,
} from './baked-properties.ts'
import { compOf } from './formula-site.ts'
import { FormulaError } from './formula-vocabulary.ts'

const RADIANS = Math.PI / 180
const ORIGIN: Vec2 = { x: 0, y: 0 }

/** The parent's 2D space of a layer at one time. */
class ParentSpace2D {
  readonly #context: EvaluationContext
  readonly #layer: Layer
  readonly #t: number

  constructor(context: EvaluationContext, layer: Layer, t: number) {
    this.#context = context
    this.#layer = layer
    this.#t = t
  }

  convert(point: Vec2, direction: BakeDirection): Vec2 {
    const { convertLayerPoint } = evaluationHooks
    if (!convertLayerPoint) throw new FormulaError('Coordinate conversion is unavailable here')
    const comp = compOf(this.#context)
    const found = convertLayerPoint({ comp, layer: this.#layer, t: this.#t, point, space: 'parent', direction })
    if (!found || !Number.isFinite(found.x) || !Number.isFinite(found.y)) throw bakeError(this.#layer, COLLAPSED_PARENT)
    return found
  }

  #convertWay(way: Vec2, direction: BakeDirection): Vec2 {
    const end = this.convert(way, direction)
    const start = this.convert(ORIGIN, direction)
    return { x: end.x - start.x, y: end.y - start.y }
  }

  convertAngle(angle: number, direction: BakeDirection): number {
    const way = this.#convertWay({ x: Math.cos(angle * RADIANS), y: Math.sin(angle * RADIANS) }, direction)
    const { turn, isMirrored } = turnsOfParents(compOf(this.#context), this.#layer, this.#t)
    const sign = isMirrored ? -1 : 1
    const near = direction === 'toComp' ? sign * angle + turn : sign * (angle - turn)
    return near + wrapDegrees180(Math.atan2(way.y, way.x) / RADIANS - near)
  }

  convertScale(scale: Vector, direction: BakeDirection): Vector {
    const alongX = this.#convertWay({ x: 1, y: 0 }, 'toComp')
    const alongY = this.#convertWay({ x: 0, y: 1 }, 'toComp')
    const factorX = Math.hypot(alongX.x, alongX.y)
    const factorY = Math.hypot(alongY.x, alongY.y)
    if (direction === 'toComp') return { ...scale, x: scale.x * factorX, y: scale.y * factorY }
    if (factorX < 1e-9 || factorY < 1e-9) throw bakeError(this.#layer, PARENT_WITHOUT_SCALE)
    return { ...scale, x: scale.x / factorX, y: scale.y / factorY }
  }
}

export function bake2D(
  context: EvaluationContext,
  layer: Layer,
  key: BakedKey,
  value: PropertyValue,
  t: number,
  direction: BakeDirection,
): PropertyValue {
  const space = new ParentSpace2D(context, layer, t)
  if (key === 'position' && isVector(value)) {
    const { x, y } = space.convert({ x: value.x, y: value.y }, direction)
    return isVec3(value) ? { x, y, z: value.z } : { x, y }
  }
  if (key === 'rotation' && typeof value === 'number') return space.convertAngle(value, direction)
  return key === 'scale' && isVector(value) ? space.convertScale(value, direction) : value
}
