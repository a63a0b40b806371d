import { layerContentBox } from '../../document/layers/content-box.ts'
import { isAnimatedProperty } from '../../document/records/discrete-properties.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import { formingMembers } from '../../document/records/layer-properties.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import { colliderKindOf } from '../rigid-body-settings.ts'
import { buildColliderShape, type ColliderShape, collisionFrame } from './collider-shape.ts'

const FORMING_MEMBERS = formingMembers('outline', 'stroke')

/** All that may change the outline in the layer's own pixels. */
function outlineProperties({ props, effects }: Layer): AnimatedProperty[] {
  const members: unknown[] = props.type === 'shape' ? FORMING_MEMBERS.map((name) => props.shape[name]) : []
  const params = effects.flatMap((effect) => (effect.enabled ? Object.values(effect.params) : []))
  return [...members.filter(isAnimatedProperty), ...params]
}

const hasModifiers = ({ modifiers }: AnimatedProperty) => Boolean(modifiers?.length)
const changesOverTime = (property: AnimatedProperty) => property.keyframes.length > 0 || hasModifiers(property)

/** Whether one collider serves at all times. */
export function hasStaticCollider(layer: Layer): boolean {
  const { scale, anchor } = layer.transform
  return !layer.parentId && ![scale, anchor, ...outlineProperties(layer)].some(changesOverTime)
}

function colliderInputs(comp: Composition, project: Project, layer: Layer, time: number): unknown[] {
  const outline = outlineProperties(layer)
  const mediaSize = layer.props.type === 'shape' ? null : layerContentBox(layer, comp, project, time).size
  return [
    layer.effects,
    colliderKindOf(layer),
    mediaSize?.x,
    mediaSize?.y,
    ...collisionFrame(comp, layer, time),
    outline.some(changesOverTime) && time,
    // A formula may read anything.
    outline.some(hasModifiers) && project,
  ]
}

/** By a layer's `props`, which stay the same object while it is moved or its body settings change. */
const lastBuilt = new WeakMap<object, { inputs: unknown[]; shape: ColliderShape | null }>()

/** As `buildColliderShape`, but only built again when something that shapes it has changed. */
export function colliderShapeAt(comp: Composition, project: Project, layer: Layer, time: number): ColliderShape | null {
  const inputs = colliderInputs(comp, project, layer, time)
  const known = lastBuilt.get(layer.props)
  if (known?.inputs.every((input, i) => input === inputs[i])) return known.shape
  const shape = buildColliderShape(comp, project, layer, time)
  lastBuilt.set(layer.props, { inputs, shape })
  return shape
}
