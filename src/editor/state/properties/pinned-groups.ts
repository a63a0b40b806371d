import { resolvePropertyPath } from '../../../document/evaluation/resolve-property.ts'
import { LAYER_PROPERTIES, layerPropertyAt, type PropertyGroup } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { Paint } from '../../../document/records/value-types.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { matchDimension, matchKeyDimension } from './vector-dimensions.ts'

// Above a layer's effects the inspector shows its own properties in fixed sections. In lists of effect ids such a
// section stands as "pinned:" and its id, so that one copy or reset takes effects and sections together.

export type PinnedGroupName =
  | 'transform'
  | 'shape'
  | 'solid'
  | 'text'
  | 'retime'
  | 'stabilization'
  | 'optical-flow'
  | 'audio'

interface PinnedPropertyGroup {
  id: PinnedGroupName
  keys: readonly string[]
  /** What stands before a key in its path; null on layers without the group. */
  prefix: (layer: Layer) => string | null
  paints?: readonly string[]
  /** False: can't be copied or pasted. */
  isTransferable?: boolean
  /** False: the menu offers no reset. */
  isResettable?: boolean
}

const mediaPrefix = ({ type }: Layer) =>
  type === 'audio' || type === 'video' || type === 'precomp' ? `props.${type}.` : null
const onlyOn =
  (types: readonly Layer['type'][], prefix: string) =>
  ({ type }: Layer) =>
    types.includes(type) ? prefix : null

/** The names of what is copied and reset of these properties, below the group's prefix. */
function keysOf(...groups: readonly PropertyGroup[]): string[] {
  const copied = LAYER_PROPERTIES.filter(({ group, isCopied }) => isCopied !== false && groups.includes(group))
  return copied.map(({ path }) => path.slice(path.lastIndexOf('.') + 1))
}

/** In the order in which the inspector shows them. */
const PINNED_PROPERTY_GROUPS: readonly PinnedPropertyGroup[] = [
  {
    id: 'transform',
    keys: keysOf('transform', 'blending'),
    prefix: ({ type }) => (type === 'audio' ? null : 'transform.'),
  },
  {
    id: 'shape',
    keys: keysOf('size', 'paint', 'gradient', 'outline', 'trim', 'taper'),
    prefix: onlyOn(['shape', 'connector', 'convexHull'], 'props.shape.'),
    paints: ['fillPaint', 'strokePaint'],
  },
  { id: 'solid', keys: keysOf('solid'), prefix: onlyOn(['solid'], 'props.solid.'), paints: ['colorPaint'] },
  {
    id: 'text',
    keys: keysOf('textStyle', 'text'),
    prefix: onlyOn(['text'], 'props.text.'),
    paints: ['fillPaint', 'strokePaint'],
    isTransferable: false,
  },
  { id: 'retime', keys: keysOf('retime'), prefix: mediaPrefix, isResettable: false },
  {
    id: 'stabilization',
    keys: keysOf('stabilization'),
    prefix: onlyOn(['video'], 'props.video.tracking.stabilize.'),
    isResettable: false,
  },
  {
    id: 'optical-flow',
    keys: keysOf('opticalFlow', 'flowSwitches'),
    prefix: onlyOn(['video'], 'props.video.opticalFlow.'),
  },
  { id: 'audio', keys: keysOf('sound'), prefix: mediaPrefix },
]

const PREFIX = 'pinned:'

export function pinnedGroupId(group: PinnedGroupName): string {
  return PREFIX + group
}

export function isPinnedGroupId(id: string): boolean {
  return id.startsWith(PREFIX)
}

function findGroup(name: string): PinnedPropertyGroup | undefined {
  return PINNED_PROPERTY_GROUPS.find(({ id }) => id === name)
}

export function pinnedGroupOf(id: string): PinnedGroupName | null {
  return isPinnedGroupId(id) ? (findGroup(id.slice(PREFIX.length))?.id ?? null) : null
}

function groupProperty(layer: Layer, group: PinnedPropertyGroup, key: string): AnimatedProperty | undefined {
  const prefix = group.prefix(layer)
  return prefix === null ? undefined : resolvePropertyPath(layer, prefix + key)
}

/** What makes up the layer's outline stays with it. */
function travellingProperty(layer: Layer, group: PinnedPropertyGroup, key: string): AnimatedProperty | undefined {
  const isOutline = layerPropertyAt(group.prefix(layer) + key)?.forms === 'outline'
  return isOutline ? undefined : groupProperty(layer, group, key)
}

type PaintOwner = Record<string, Paint | undefined>

/** The record that holds the group's paints. */
function paintOwner(layer: Layer, group: PinnedPropertyGroup): PaintOwner | null {
  const [, member] = group.paints ? (group.prefix(layer)?.split('.') ?? []) : []
  const owner = member && (layer.props as unknown as Record<string, PaintOwner | undefined>)[member]
  return owner || null
}

function hasPinnedGroup(layer: Layer, name: PinnedGroupName): boolean {
  const group = findGroup(name)
  return group?.keys.some((key) => groupProperty(layer, group, key)) ?? false
}

export function listPinnedGroupIds(layer: Layer): string[] {
  return PINNED_PROPERTY_GROUPS.filter(({ id }) => hasPinnedGroup(layer, id)).map(({ id }) => pinnedGroupId(id))
}

export type EffectMenuOperation = 'rename' | 'cut' | 'copy' | 'paste' | 'duplicate' | 'reset' | 'delete'

const EFFECT_OPERATIONS: readonly EffectMenuOperation[] = [
  'rename',
  'cut',
  'copy',
  'paste',
  'duplicate',
  'reset',
  'delete',
]

function operationsOf(id: string): EffectMenuOperation[] {
  const group = findGroup(pinnedGroupOf(id) ?? '')
  if (!group) return isPinnedGroupId(id) ? [] : [...EFFECT_OPERATIONS]
  return [
    ...(group.isTransferable === false ? [] : (['copy', 'paste'] as const)),
    ...(group.isResettable === false ? [] : (['reset'] as const)),
  ]
}

/** What the menu offers for all of the given effects and groups. */
export function pinnedMenuOps(ids: readonly string[]): Set<EffectMenuOperation> {
  const [first = [], ...others] = ids.map(operationsOf)
  return new Set(first.filter((operation) => others.every((list) => list.includes(operation))))
}

export interface PinnedGroupSnapshot {
  id: PinnedGroupName
  props: Record<string, AnimatedProperty>
  /** Null where the layer has none. */
  paints?: Record<string, Paint | null>
}

export function copyPinnedGroup(layer: Layer, name: PinnedGroupName): PinnedGroupSnapshot | null {
  const group = findGroup(name)
  if (!group || group.isTransferable === false) return null
  const props = group.keys.flatMap((key) => {
    const property = travellingProperty(layer, group, key)
    return property ? [[key, copyRecord(property)] as const] : []
  })
  if (props.length === 0) return null
  const owner = paintOwner(layer, group)
  const paints = owner && group.paints?.map((key) => [key, copyRecord(owner[key]) ?? null] as const)
  return { id: name, props: Object.fromEntries(props), ...(paints && { paints: Object.fromEntries(paints) }) }
}

function isGroupLocked({ locked, props }: Layer, name: PinnedGroupName): boolean {
  return locked || (name === 'optical-flow' && props.type === 'video' && props.video.opticalFlow?.locked === true)
}

function writeProperty(property: AnimatedProperty, source: AnimatedProperty) {
  const present = plainRecord(property.value)
  const { value, keyframes, modifiers } = copyRecord(source)
  property.value = matchDimension(value, present)
  property.keyframes = keyframes.map((key) => matchKeyDimension(key, present))
  if (modifiers?.length) property.modifiers = modifiers
  else delete property.modifiers
}

/** Writes onto a working copy what the layer has of the copied values. Answers how many were written. */
export function pastePinnedGroup(layer: Layer, snapshot: PinnedGroupSnapshot): number {
  const group = findGroup(snapshot.id)
  if (!group || group.isTransferable === false || isGroupLocked(layer, group.id)) return 0
  let written = 0
  for (const [key, source] of Object.entries(snapshot.props)) {
    const property = travellingProperty(layer, group, key)
    if (!property) continue
    writeProperty(property, source)
    written++
  }
  const owner = paintOwner(layer, group)
  for (const [key, paint] of Object.entries((owner && snapshot.paints) ?? {})) {
    if (paint) owner![key] = copyRecord(paint)
    else delete owner![key]
    written++
  }
  return written
}

/** Gives a working copy the values of a new layer of its type. Answers how many were written. */
export function resetPinnedGroup(layer: Layer, defaultLayer: Layer, name: PinnedGroupName): number {
  const group = findGroup(name)
  if (!group || isGroupLocked(layer, name)) return 0
  let written = 0
  for (const key of group.keys) {
    const property = travellingProperty(layer, group, key)
    const fresh = property && groupProperty(defaultLayer, group, key)
    if (!fresh) continue
    writeProperty(property, { value: fresh.value, keyframes: [] })
    written++
  }
  const owner = paintOwner(layer, group)
  const defaults = paintOwner(defaultLayer, group)
  for (const key of (owner && group.paints) ?? []) {
    const paint = defaults?.[key]
    if (!paint && !owner![key]) continue
    if (paint) owner![key] = copyRecord(paint)
    else delete owner![key]
    written++
  }
  return written
}
