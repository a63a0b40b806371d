import { isRecord } from '../../../base/is-record.ts'
import { PRESET_EXTENSION } from '../../../bridge/app-config.ts'
import type { PresetFileEntry } from '../../../bridge/desktop-bridge.ts'
import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import {
  COLLISION_LAYER_PARAM,
  INSTANCE_LAYER_PARAM,
  isLayerSlotKey,
  usesInstanceLayers,
} from '../../../document/effects/layer-slots.ts'
import { migratePseudoControls } from '../../../document/effects/pseudo-effects.ts'
import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Modifier } from '../../../document/records/property-types.ts'
import { completePresetEffect } from './preset-checks.ts'

const FORMAT = 'quorvel-preset'
const UNNAMED = 'Preset'

type PresetEffect = Pick<EffectInstance, 'id' | 'effectId' | 'enabled' | 'name' | 'pseudoParams' | 'params'>

export interface PresetContents {
  includeKeyframes: boolean
  includeModifiers: boolean
}

/** One preset of the library. */
export interface EffectPresetEntry {
  /** Below the presets folder, with "/" and the extension. */
  relPath: string
  name: string
  /** The names of the folders that lead to it. */
  folder: readonly string[]
  effects: readonly PresetEffect[]
  includesKeyframes: boolean
  includesModifiers: boolean
  /** When the layer began that they were saved from. Presets of earlier versions don't say it. */
  layerStart?: number
}

function savedAnimation({ value, keyframes }: AnimatedProperty, { includeKeyframes }: PresetContents) {
  return { value, keyframes: includeKeyframes ? keyframes : [] }
}

function savedModifier(modifier: Modifier, contents: PresetContents): Modifier {
  const fields = Object.entries(modifier).map(([name, field]: [string, unknown]) => [
    name,
    isAnimatedProperty(field) ? savedAnimation(field, contents) : field,
  ])
  return Object.fromEntries(fields) as Modifier
}

function savedParam(property: AnimatedProperty, contents: PresetContents): AnimatedProperty {
  // Sounds and links name other layers.
  const modifiers = (contents.includeModifiers ? (property.modifiers ?? []) : [])
    .filter(({ type }) => type !== 'audio' && type !== 'parent')
    .map((modifier) => savedModifier(modifier, contents))
  return { ...savedAnimation(property, contents), ...(modifiers.length > 0 && { modifiers }) }
}

/** What stands in a preset for a parameter that names a layer or a mask; null for all others. */
function unsetReference(definition: EffectDefinition, paramId: string): AnimatedProperty | null {
  const param = definition.params.find(({ id }) => id === paramId)
  const isSlot = [INSTANCE_LAYER_PARAM, COLLISION_LAYER_PARAM].some(
    (base) => usesInstanceLayers(definition.id, base) && isLayerSlotKey(paramId, base),
  )
  const isReference = isSlot || param?.type === 'layer' || param?.type === 'mask'
  return isReference ? { value: param?.default ?? '', keyframes: [] } : null
}

/** Copies of the effects without all that ties them to their layer. Masks and puppet pins stay behind. */
export function snapshotEffectsForPreset(effects: readonly EffectInstance[], contents: PresetContents): PresetEffect[] {
  return effects.flatMap((effect) => {
    const definition = getEffectDefinition(effect)
    if (!definition || definition.hidden || definition.category === 'Mask') return []
    const { id, effectId, enabled, name, pseudoParams } = effect
    const params = Object.fromEntries(
      Object.entries(effect.params).map(([paramId, property]) => [
        paramId,
        unsetReference(definition, paramId) ?? savedParam(property, contents),
      ]),
    )
    return structuredClone({
      id,
      effectId,
      enabled,
      ...(name && { name }),
      ...(pseudoParams && { pseudoParams }),
      params,
    })
  })
}

// oxlint-disable-next-line no-control-regex
const UNFIT_FOR_FILE_NAMES = /[<>:"|?*\u0000-\u001f]/g

/** What a typed name such as "Glows / Neon" stands for: the name shown, and the path without its extension. */
export function presetPlace(typed: string): { name: string; stem: string } {
  const pieces = typed.split(/[/\\]+/)
  // Names that begin with a dot are hidden, and would never be listed.
  const cleaned = pieces.map((piece) =>
    piece
      .replace(UNFIT_FOR_FILE_NAMES, '')
      .replace(/^[.\s]+/, '')
      .trim(),
  )
  return { name: pieces.at(-1)!.trim() || UNNAMED, stem: cleaned.filter(Boolean).join('/') || UNNAMED }
}

export function presetFileText(
  name: string,
  effects: readonly PresetEffect[],
  contents: PresetContents & { layerStart?: number },
): string {
  const file = {
    format: FORMAT,
    name,
    created: new Date().toISOString(),
    includesKeyframes: contents.includeKeyframes,
    includesModifiers: contents.includeModifiers,
    layerStart: contents.layerStart,
    effects,
  }
  return JSON.stringify(file, null, 2)
}

function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch {
    return null
  }
}

function readEffect({ id, effectId, enabled, name, pseudoParams, params }: EffectInstance): PresetEffect {
  return {
    id,
    effectId,
    enabled: (enabled as unknown) !== false,
    ...(name && { name }),
    ...(pseudoParams && { pseudoParams: migratePseudoControls(pseudoParams) }),
    params,
  }
}

/** Null for what is no preset or is damaged. */
export function parsePresetEntry({ relPath, contents }: PresetFileEntry): EffectPresetEntry | null {
  const file = parsedJson(contents)
  if (!isRecord(file) || file['format'] !== FORMAT) return null
  const { effects, name, layerStart } = file
  if (!Array.isArray(effects) || !effects.every(completePresetEffect)) return null
  const folder = relPath.split('/')
  const fileName = folder.pop()!.replace(new RegExp(`\\.${PRESET_EXTENSION}$`, 'i'), '')
  return {
    relPath,
    name: typeof name === 'string' ? name || fileName : UNNAMED,
    folder,
    effects: effects.map(readEffect),
    includesKeyframes: file['includesKeyframes'] !== false,
    includesModifiers: file['includesModifiers'] !== false,
    ...(Number.isFinite(layerStart) && { layerStart: layerStart as number }),
  }
}
