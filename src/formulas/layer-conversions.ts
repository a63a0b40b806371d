import { evaluationHooks } from '../document/evaluation/evaluation-context.ts'
import { projectLayerPoint, projectViewPoint, unprojectToLayerPlane } from '../document/geometry/camera-projection.ts'
import { invertMat4, transformPoint3 } from '../document/geometry/matrix-math.ts'
import type { Mat4 } from '../document/records/geometry-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D } from '../document/records/three-d-switch.ts'
import type { Vec2, Vec3, Vector } from '../document/records/value-types.ts'
import { compOf, type FormulaSite, pieceReadAt } from './formula-site.ts'
import {
  type FormulaFunction,
  type FormulaValue,
  makeHostFunction,
  toFormulaNumber,
  toFormulaNumbers,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'
import { spaceHooks } from './parent-space-3d.ts'

type Conversion = (site: FormulaSite, layer: Layer, point: FormulaValue, t: number) => number[]

function finiteNumbers(point: FormulaValue, allowsDepth: boolean, message: string): number[] {
  const numbers = toFormulaNumbers(point)
  const isPoint = numbers.length === 2 || (allowsDepth && numbers.length === 3)
  if (!isPoint || !numbers.every(Number.isFinite)) throw new FormulaError(message)
  return numbers
}

function spacePoint(point: FormulaValue): Vec3 {
  const [x = 0, y = 0, z = 0] = finiteNumbers(point, true, 'This conversion needs a finite [x, y] or [x, y, z] point')
  return { x, y, z }
}

function flatPoint(point: FormulaValue, message = 'This conversion needs a finite [x, y] comp point'): Vec2 {
  const [x = 0, y = 0] = finiteNumbers(point, false, message)
  return { x, y }
}

function seenPoint(found: Vec2 | null, layer: Layer): number[] {
  if (found) return [found.x, found.y]
  throw new FormulaError(`The point is behind the camera, so it has no position in the comp (layer "${layer.name}")`)
}

function invalidTransform(layer: Layer): FormulaError {
  return new FormulaError(`Cannot convert coordinates for layer "${layer.name}": its transform is collapsed or invalid`)
}

function transformed(matrix: Mat4 | null, point: Vec3, layer: Layer): number[] {
  const found = matrix && transformPoint3(matrix, point)
  if (!found || !Number.isFinite(found.x + found.y + found.z)) throw invalidTransform(layer)
  return [found.x, found.y, found.z]
}

function convert2D(space: 'local' | 'parent', direction: 'toComp' | 'fromComp'): Conversion {
  return ({ context }, layer, point, t) => {
    const comp = compOf(context)
    const { convertLayerPoint } = evaluationHooks
    if (!convertLayerPoint) throw new FormulaError('Coordinate conversion is unavailable here')
    const flat = flatPoint(point, 'Coordinate conversion needs a finite [x, y] point')
    const found = convertLayerPoint({ comp, layer, t, point: flat, space, direction })
    if (!found || !Number.isFinite(found.x + found.y)) throw invalidTransform(layer)
    return [found.x, found.y]
  }
}

function convert3D(space: 'local' | 'parent', direction: 'toComp' | 'fromComp'): Conversion {
  return ({ context }, layer, point, t) => {
    const comp = compOf(context)
    const { worldMatrix, parentWorldMatrix, cameraView } = spaceHooks()
    const matrix = (space === 'parent' ? parentWorldMatrix : worldMatrix)(comp, layer, t)
    const camera = cameraView(comp, null, t)
    if (direction === 'toComp') return seenPoint(projectLayerPoint(matrix, camera, spacePoint(point)), layer)
    const onScreen = flatPoint(point)
    const hit = unprojectToLayerPlane(matrix, camera, onScreen)
    if (hit) return [hit.x, hit.y]
    throw new FormulaError(`The camera ray through [${onScreen.x}, ${onScreen.y}] does not hit layer "${layer.name}"`)
  }
}

function convertBySwitch(space: 'local' | 'parent', direction: 'toComp' | 'fromComp'): Conversion {
  const flat = convert2D(space, direction)
  const deep = convert3D(space, direction)
  return (site, layer, point, t) => (isLayer3D(layer) ? deep : flat)(site, layer, point, t)
}

const fromCompIn3D = convert3D('local', 'fromComp')

const CONVERSIONS: ReadonlyMap<string, Conversion> = new Map<string, Conversion>([
  ['toComp', convertBySwitch('local', 'toComp')],
  ['fromComp', convertBySwitch('local', 'fromComp')],
  ['toCompFromParent', convertBySwitch('parent', 'toComp')],
  ['fromCompToParent', convertBySwitch('parent', 'fromComp')],
  [
    'toWorld',
    ({ context }, layer, point, t) =>
      transformed(spaceHooks().worldMatrix(compOf(context), layer, t), spacePoint(point), layer),
  ],
  [
    'fromWorld',
    ({ context }, layer, point, t) =>
      transformed(invertMat4(spaceHooks().worldMatrix(compOf(context), layer, t)), spacePoint(point), layer),
  ],
  [
    'fromCompToSurface',
    (site, layer, point, t) => {
      if (isLayer3D(layer)) return fromCompIn3D(site, layer, point, t)
      const matrix = spaceHooks().worldMatrix(compOf(site.context), layer, t)
      return transformed(invertMat4(matrix), { ...flatPoint(point), z: 0 }, layer).slice(0, 2)
    },
  ],
])

/** Onto the picture of this very camera, whether or not it is the active one. */
function projectThroughCamera({ context }: FormulaSite, camera: Layer, point: FormulaValue, t: number): number[] {
  const view = spaceHooks().cameraView(compOf(context), camera, t)
  return seenPoint(projectViewPoint(view, transformPoint3(view.view, spacePoint(point))), camera)
}

function conversionFunction(site: FormulaSite, layer: Layer, conversion: Conversion): FormulaFunction {
  return makeHostFunction(([point, time]) => {
    const t = time === undefined ? site.t : toFormulaNumber(time, 'time')
    if (!Number.isFinite(t)) throw new FormulaError('Coordinate conversion needs a finite time')
    return conversion(site, time === undefined ? layer : pieceReadAt(site, layer, t), point, t)
  })
}

/** The member of a layer that converts points; null when the name means something else. */
export function layerConversion(site: FormulaSite, layer: Layer, name: string): FormulaFunction | null {
  const conversion = CONVERSIONS.get(name)
  if (!conversion) return null
  if (isCameraLayer(layer)) {
    if (name === 'toComp') return conversionFunction(site, layer, projectThroughCamera)
    if (name === 'fromComp' || name === 'fromCompToSurface') {
      throw new FormulaError('A camera has no surface to convert comp points onto')
    }
  }
  return conversionFunction(site, layer, conversion)
}

/** Where a formula on a 2D layer sees the position of a 3D layer. */
export function projectPosition({ context }: FormulaSite, layer: Layer, position: Vector, t: number): Vec2 {
  const comp = compOf(context)
  const { parentWorldMatrix, cameraView } = spaceHooks()
  const found = projectLayerPoint(parentWorldMatrix(comp, layer, t), cameraView(comp, null, t), position)
  if (!found) throw new FormulaError(`Layer "${layer.name}" is behind the camera, so it has no position in the comp`)
  return { x: found.x, y: found.y }
}
