/*
 * Adds, pastes and edits the modifiers that a property of a layer carries. Adding and pasting both
 * go through changeModifiers, which first asks whether the path offers the kind and whether the
 * list can take it; appendModifier then names text variables and sets the order. Editing skips
 * those checks, as the modifier is already in the list, and merges a patch into the record found
 * by its id. The changes run inside changeLayer, and records that come from the caller or the
 * clipboard are copied before they go in. A request that can't be met changes nothing and reports
 * nothing.
 */
import { generateId } from '../../../base/ids.ts'
import { offeredModifierKinds } from '../../../document/evaluation/modifier-offers.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { addZMultipliers } from '../../../document/layers/pseudo-points-3d.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { AnimatedProperty, Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { isExclusiveModifierKind, isVec3, moveFramedropLast } from '../../../document/records/value-predicates.ts'
import { findLayer } from '../document-lookups.ts'
import { changeLayer } from '../layer-change.ts'
import { formulaForLayer } from '../layers/formula-names.ts'
import { mapModifierReferences } from '../layers/layer-references.ts'
import { editablePropertyAtPath, getPropertyAtPath } from '../properties/property-access.ts'
import { getState } from '../store-state.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'

interface ModifierActions {
  addModifier: (layerId: string, path: string, kind: ModifierKind) => void
  updateModifier: (layerId: string, path: string, modifierId: string, patch: ModifierPatch) => void
  /** Adds the modifier that was copied last. */
  pasteModifier: (layerId: string, path: string) => void
}

/**
 * Leaves out id and type, so a typed patch can neither turn a modifier into another kind nor break
 * the lookup by id.
 */
type SettingsOf<Kind extends ModifierKind> = Omit<Extract<Modifier, { type: Kind }>, 'id' | 'type'>
/** Settings are replaced as whole records. */
export type ModifierPatch = { [Kind in ModifierKind]: Partial<SettingsOf<Kind>> }[ModifierKind]

/**
 * Functions rather than plain records, since properties are edited in place: two modifiers made
 * from one shared record would change together. The mapped type makes a kind without defaults a
 * type error.
 */
export const NEW_MODIFIER_SETTINGS: { readonly [Kind in ModifierKind]: () => SettingsOf<Kind> } = {
  wiggle: () => ({
    axis: 'unlinked',
    frequency: staticProperty(2),
    amplitude: staticProperty(20),
    phase: staticProperty(0),
  }),
  bounce: () => ({ amplitude: staticProperty(10), decay: staticProperty(4), maxBounces: staticProperty(5) }),
  overshoot: () => ({ amplitude: staticProperty(5), frequency: staticProperty(2), decay: staticProperty(4) }),
  audio: () => ({
    additive: false,
    layerId: null,
    freqLow: 20,
    freqHigh: 400,
    axis: 'linked',
    multiplier: staticProperty(100),
    multiplierY: staticProperty(100),
    averageTime: staticProperty(0),
  }),
  time: () => ({ axis: 'linked', multiplier: staticProperty(0), multiplierY: staticProperty(0) }),
  parent: () => ({
    source: null,
    axis: 'linked',
    multiplier: staticProperty(1),
    multiplierY: staticProperty(1),
    shift: staticProperty(0),
    shiftY: staticProperty(0),
  }),
  formula: () => ({ expression: 'value' }),
  loop: () => ({ loopType: 'cycle', direction: 'out' }),
  framedrop: () => ({ frameRate: staticProperty(12) }),
  textvar: () => ({
    varName: '',
    mode: 'time',
    timeFormat: 'mm:ss',
    decimals: 0,
    separator: false,
    padding: 0,
    timeOffset: staticProperty(0),
    counterValue: staticProperty(0),
    frameOffset: staticProperty(0),
  }),
}

/** What one property may carry together. */
export function canTakeModifier(modifiers: readonly Modifier[], kind: ModifierKind): boolean {
  const has = (other: ModifierKind) => modifiers.some(({ type }) => type === other)
  // Text variables may repeat, as a text can show several of them; a loop is what keeps them out,
  // and the next line holds the same rule the other way round.
  if (kind === 'textvar') return !has('loop')
  if (kind === 'loop' && has('textvar')) return false
  // Exclusive kinds shut each other out as a group, while the others are limited to one of their
  // own kind.
  return isExclusiveModifierKind(kind) ? !modifiers.some(({ type }) => isExclusiveModifierKind(type)) : !has(kind)
}

const VARIABLE_NAMES = ['time', 'counter', 'frame']

function variableNames(modifiers: readonly Modifier[], exceptId?: string): string[] {
  return modifiers.flatMap((modifier) =>
    modifier.type === 'textvar' && modifier.id !== exceptId ? modifier.varName : [],
  )
}

/** "a" to "z", then "aa" and so on, as texts know variables by letters alone. */
function lettersOf(index: number): string {
  // There is no letter for zero, hence the "rest - 1": index 25 gives "z", and 26 has a rest of 1,
  // which gives lettersOf(0) + "a" = "aa".
  const rest = Math.floor(index / 26)
  return (rest > 0 ? lettersOf(rest - 1) : '') + String.fromCodePoint(97 + (index % 26))
}

function freeVariableName(modifiers: readonly Modifier[], preferred: readonly string[]): string {
  const taken = variableNames(modifiers)
  // With n names taken, the n fallbacks and the one after them are n + 1 different names, so at
  // least one is free and the find can't come back empty. With time, counter and frame taken, the
  // first free one is "vara".
  const others = taken.map((_, index) => `var${lettersOf(index)}`)
  return [...preferred, ...others, `var${lettersOf(taken.length)}`].find((name) => !taken.includes(name))!
}

/** Puts a new modifier into the list of a property; a frame drop stays behind it. */
function appendModifier(property: AnimatedProperty, modifier: Modifier, preferredNames: readonly string[]) {
  const modifiers = (property.modifiers ??= [])
  // The name is chosen before the push; afterwards the modifier's own name would be in the list of
  // taken ones.
  if (modifier.type === 'textvar') modifier.varName = freeVariableName(modifiers, preferredNames)
  modifiers.push(modifier)
  if (modifier.type !== 'textvar') moveFramedropLast(modifiers)
}

function changeModifiers(
  layerId: string,
  path: string,
  kind: ModifierKind,
  change: (property: AnimatedProperty, comp: Composition) => void,
) {
  changeLayer(layerId, (layer, comp) => {
    // Checked here and not just in the menus, because a paste can aim at a property that doesn't
    // offer the copied kind.
    if (!offeredModifierKinds(plainRecord(layer), path).includes(kind)) return
    const property = editablePropertyAtPath(layer, path)
    if (property && canTakeModifier(property.modifiers ?? [], kind)) change(property, plainRecord(comp))
  })
}

function addModifier(layerId: string, path: string, kind: ModifierKind) {
  changeModifiers(layerId, path, kind, (property) => {
    // The cast is needed because TypeScript can't tell that the settings looked up by kind belong
    // to that same kind.
    const modifier = { id: generateId('amod'), type: kind, ...NEW_MODIFIER_SETTINGS[kind]() } as Modifier
    if (isVec3(property.value)) addZMultipliers(modifier)
    appendModifier(property, modifier, VARIABLE_NAMES)
  })
}

function pasteModifier(layerId: string, path: string) {
  const { modifierClipboard: copied, project } = getState()
  if (!copied) return
  changeModifiers(layerId, path, copied.type, (property, comp) => {
    const names = copied.type === 'textvar' ? [copied.varName] : []
    // The clipboard keeps its own record, so it can be pasted again after this copy is edited. The
    // new id keeps updateModifier from finding the original in place of the copy.
    const copy = { ...copyRecord(copied), id: generateId('amod') }
    // It may come from another composition.
    mapModifierReferences(copy, (id, target) => (target === 'layer' && !findLayer(comp, id) ? null : id))
    // Runs after the id and references are settled. The layer is surely found, as changeLayer has
    // just handed over the composition that holds it.
    if (copy.type === 'formula') copy.expression = formulaForLayer(copy.expression, project, findLayer(comp, layerId)!)
    appendModifier(property, copy, names)
  })
}

/** Text refers to variables by names of lower-case letters. A name that isn't free is left out. */
function withFreeVariableName(patch: ModifierPatch, modifiers: readonly Modifier[], modifierId: string): ModifierPatch {
  if (!('varName' in patch) || typeof patch.varName !== 'string') return patch
  // "Speed 2" becomes "speed". If nothing is left, or another variable has the name, just the name
  // is dropped and the rest of the patch still counts.
  const varName = patch.varName.toLowerCase().replaceAll(/[^a-z]/g, '')
  const { varName: _, ...others } = patch
  // The modifier being edited is left out of the comparison, so sending its present name again
  // isn't taken for a clash.
  return varName === '' || variableNames(modifiers, modifierId).includes(varName) ? others : { ...others, varName }
}

function updateModifier(layerId: string, path: string, modifierId: string, patch: ModifierPatch) {
  changeLayer(layerId, (layer) => {
    const property = getPropertyAtPath(layer, path)
    const modifier = property?.modifiers?.find(({ id }) => id === modifierId)
    if (!property?.modifiers || !modifier) return
    const isVariable = modifier.type === 'textvar'
    // The merge is one level deep: a patch with a multiplier replaces that whole property, its
    // keyframes included.
    Object.assign(
      modifier,
      copyRecord(isVariable ? withFreeVariableName(patch, property.modifiers, modifierId) : patch),
    )
    // Looked at after the merge, so a patch that switches the axis to unlinked gets the missing
    // multipliers at once.
    if (modifier.axis !== 'unlinked') return
    // Starts from the plain value of the first multiplier and leaves one that exists alone;
    // keyframes aren't carried over.
    if (modifier.type === 'audio') modifier.multiplierY ??= staticProperty(modifier.multiplier.value)
    if (isVec3(property.value)) addZMultipliers(modifier)
  })
}

export const modifierActions: ModifierActions = { addModifier, updateModifier, pasteModifier }
