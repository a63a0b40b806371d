/*
 * Turns the ids and property paths a client sent into the records they stand for now, or throws an
 * McpToolError that in most cases names the tool to call next. Lookups start from the current
 * state of editorStore. Layers are found in the active composition alone, and properties and
 * effect locks are then checked on the layer that was found.
 */
import { EffectRegistry } from '../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../document/effects/effect-types.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { AnimatedProperty } from '../document/records/property-types.ts'
import { isLayerLockedInComp } from '../document/records/solo-and-lock.ts'
import { isShapeWithoutLook } from '../document/records/value-predicates.ts'
import { findComp, findLayer, getActiveComp } from '../editor/state/document-lookups.ts'
import { editorStore } from '../editor/state/editor-store.ts'
import { getPropertyAtPath } from '../editor/state/properties/property-access.ts'
import { UNSAFE_OBJECT_KEYS } from './check-tool-arguments.ts'
import { McpToolError } from './mcp-tool.ts'

// What a client names, as it is now. Records never change, so ask again after each action.

/** Without an id, the active one. */
export function requireComp(compId?: string): Composition {
  // A given id that matches nothing is an error and does not fall back to the active composition.
  const { project } = editorStore.getState()
  const comp = compId === undefined ? getActiveComp(project) : findComp(project, compId)
  if (!comp) throw new McpToolError(`No composition with id ${compId ?? project.activeCompId}.`)
  return comp
}

/**
 * Searches all compositions, so that the client learns whether the id is wrong or just belongs to
 * a composition that is not open. It returns the error instead of throwing it, so that the throw
 * at the call site tells the type checker that the layer exists afterwards.
 */
function missingLayer(layerId: string): McpToolError {
  const owner = editorStore.getState().project.compositions.find((comp) => findLayer(comp, layerId))
  return new McpToolError(
    owner
      ? `Layer ${layerId} is in composition "${owner.name}" (${owner.id}), not the active one. Call open_composition first.`
      : `No layer with id ${layerId}. Call get_composition to list layer ids.`,
  )
}

export function requireActiveLayer(layerId: string, { editable = false } = {}): { comp: Composition; layer: Layer } {
  const comp = requireComp()
  const layer = findLayer(comp, layerId)
  if (!layer) throw missingLayer(layerId)
  // Locks matter to callers that pass editable; the others also get locked layers.
  if (editable && isLayerLockedInComp(layer, comp)) {
    throw new McpToolError(
      `Layer "${layer.name}" is locked (or suppressed by another layer's Solo). Unlock it with update_layer first.`,
    )
  }
  return { comp, layer }
}

function isWellFormed(path: string): boolean {
  const segments = path.split('.')
  // The + in the pattern refuses empty segments, as in "a..b", and keys that are unsafe on objects
  // stop here, before getPropertyAtPath sees the path.
  if (path.length > 512 || segments.some((part) => !/^[\w-]+$/.test(part) || UNSAFE_OBJECT_KEYS.has(part))) return false
  const modifier = segments.indexOf('mod')
  // A "mod" segment may occur once and must have exactly two segments after it. In
  // "effects.a.b.mod.m.x" it is at index 3 of 6 segments, and 6 - 3 = 3, so it passes; the part
  // before it then has length 3, as an effect path must.
  if (modifier >= 0 && (modifier !== segments.length - 3 || modifier !== segments.lastIndexOf('mod'))) return false
  const length = modifier < 0 ? segments.length : modifier
  return segments[0] === 'transform' ? length === 2 : segments[0] !== 'effects' || length === 3
}

export function refuseLockedEffect(layer: Layer, instanceId: string | undefined): void {
  // An id that matches no effect passes, so whether the effect exists is for the caller to check.
  if (layer.effects.find(({ id }) => id === instanceId)?.locked) throw new McpToolError('That effect is locked.')
}

export function requirePropertyPath(layer: Layer, path: string): AnimatedProperty {
  if (!isWellFormed(path)) throw new McpToolError('Invalid property path. Call get_layer for supported paths.')
  if (path.startsWith('effects.')) refuseLockedEffect(layer, path.split('.')[1])
  const isHidden = path.startsWith('props.') && isShapeWithoutLook(layer)
  const property = isHidden ? null : getPropertyAtPath(layer, path)
  // A path can also lead to something that is not an animated property, so both an own value and a
  // keyframes array are required.
  if (property && Object.hasOwn(property, 'value') && Array.isArray(property.keyframes)) return property
  throw new McpToolError(`Layer "${layer.name}" has no property "${path}". Call get_layer to list its property paths.`)
}

export function requireToolEffect(effectId: string): EffectDefinition {
  const definition = EffectRegistry.get(effectId)
  // A hidden effect gets the same answer as one that does not exist.
  if (definition && !definition.hidden) return definition
  throw new McpToolError(`Unknown effect "${effectId}". Call list_effects to find effect ids.`)
}
