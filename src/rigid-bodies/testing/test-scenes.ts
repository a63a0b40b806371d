import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Layer, ShapeProps } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import type { RigidBodySettings } from '../../document/records/rigid-body-types.ts'
import type { PathValue, PropertyValue } from '../../document/records/value-types.ts'
import { DEFAULT_RIGID_BODY_WORLD } from '../rigid-body-settings.ts'
import { RigidBodySimulation } from '../rigid-body-simulation.ts'

// Small scenes for tests and benchmarks.

const STAGE = createComposition({ width: 1920, height: 1080, fps: 30, duration: 10 })

/** An active square of 100 pixels without a stroke, unless said otherwise. */
export function body(
  id: string,
  [x, y]: readonly [number, number],
  settings: Partial<RigidBodySettings> = {},
  shape: Partial<ShapeProps> = {},
): Layer {
  const layer = createLayer('shape', STAGE, { shapeSize: { x: 100, y: 100 } })
  if (layer.props.type === 'shape') Object.assign(layer.props.shape, { strokePaint: { type: 'none' }, ...shape })
  layer.transform.position = staticProperty({ x, y })
  return { ...layer, id, name: id, rigidBody: { type: 'active', ...settings } }
}

/** `field` is as much of a field's settings as differs from the defaults. */
export function fieldNull(id: string, [x, y]: readonly [number, number], field: object = {}): Layer {
  const layer = createLayer('shape', STAGE, { nullLayer: true })
  layer.transform.position = staticProperty({ x, y })
  layer.transform.opacity = staticProperty(100)
  return { ...layer, id, name: id, rigidBodyField: field }
}

export const sized = (x: number, y = x): Partial<ShapeProps> => ({ size: staticProperty({ x, y }) })

/** Each contour is x, y, x, y and so on; those within another are holes. */
export function outline(...contours: readonly (readonly number[])[]): Partial<ShapeProps> {
  const [first, ...subpaths] = contours.map((numbers) => ({
    closed: true,
    vertices: Array.from({ length: numbers.length / 2 }, (_, i) => ({
      p: { x: numbers[2 * i]!, y: numbers[2 * i + 1]! },
      in: { x: 0, y: 0 },
      out: { x: 0, y: 0 },
    })),
  }))
  return { kind: 'path', path: staticProperty<PathValue>({ ...first!, subpaths, fillRule: 'evenodd' }) }
}

/** Goes evenly from one value to the other within that many seconds. */
export function ramp<T extends PropertyValue>(from: T, to: T, seconds: number): AnimatedProperty<T> {
  const key = (time: number, value: T) => ({ id: `key ${time}`, time, value, easing: 'linear' as const })
  return { value: from, keyframes: [key(0, from), key(seconds, to)] }
}

export function withTransform(layer: Layer, transform: Partial<Layer['transform']>): Layer {
  return { ...layer, transform: { ...layer.transform, ...transform } }
}

/** Full HD at 30 frames a second with a floor, unless said otherwise. */
export function scene(layers: Layer[], world: Composition['rigidBodyWorld'] = {}, members: Partial<Composition> = {}) {
  const comp: Composition = { ...STAGE, layers, rigidBodyWorld: { ...DEFAULT_RIGID_BODY_WORLD, ...world }, ...members }
  const project = { id: 'project', name: '', compositions: [comp], assets: [], activeCompId: comp.id }
  return { comp, project, workArea: { start: 0, end: comp.duration } }
}

export function solved(setting: ReturnType<typeof scene>, frame: number): RigidBodySimulation {
  const simulation = new RigidBodySimulation(setting)
  simulation.simulateTo(frame, Infinity)
  return simulation
}
