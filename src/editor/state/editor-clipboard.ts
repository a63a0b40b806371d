import { layerEffectBox } from '../../document/layers/content-box.ts'
import type { CenteredRect } from '../../document/layers/layer-planes.ts'
import type { Asset, Composition, LutFile, Project } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer, TextProps } from '../../document/records/layer-types.ts'
import type { Keyframe, Modifier } from '../../document/records/property-types.ts'
import { isColor, isVec2, isVec3 } from '../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { findActiveLayer, getActiveComp } from './document-lookups.ts'
import { layerAssetId } from './layers/source-range.ts'
import type { KeyframeRef } from './editor-store-types.ts'
import { arrangeKeyframes } from './properties/handle-reach.ts'
import { groupByProperty } from './properties/keyframe-refs.ts'
import { copyPinnedGroup, type PinnedGroupSnapshot, pinnedGroupOf } from './properties/pinned-groups.ts'
import { getPropertyAtPath, keyedTextOf } from './properties/property-access.ts'
import { modifierParamPath, parseEffectPath, parseModifierPath } from './properties/property-paths.ts'
import { getState } from './store-state.ts'

// What was copied last, whole, so that it can be pasted after its source changed or went. The records are those of the
// document, which never change: whoever pastes puts copies into the document.

/** Which of the copied layers and effects were open in panels, by the keys of `panelExpansion`. */
type CopiedExpansion = Record<string, boolean>

interface CopiedLayers {
  kind: 'layers'
  /** In stack order. */
  layers: readonly Layer[]
  /** Where they were copied, with all that they may name. */
  comp: Composition
  /** Media that they show. */
  assets: readonly Asset[]
  expansion: CopiedExpansion
}

export type CopiedValueKind = 'number' | 'color' | 'vec3' | 'vec2' | 'other'

export interface CopiedProperty {
  /** Names the property by kinds of effects and modifiers in place of ids, as it may be found on other layers. */
  key: string
  sourceLayerId: string
  sourcePath: string
  sourceModifier?: Modifier
  valueKind: CopiedValueKind
  /** By time, from 0 at the earliest keyframe of all that was copied. */
  keyframes: readonly Keyframe[]
  /** Of a text's content, by the ids of its keyframes. */
  styleStates?: TextProps['styleStates']
}

export interface CopiedKeyframes {
  kind: 'keyframes'
  /** Of the composition that they come from. */
  fps: number
  sourceLayerIds: readonly string[]
  /** The effects that keyframes belong to, with their places among those of their kind. */
  sourceEffects: readonly { sourceLayerId: string; index: number; instance: EffectInstance }[]
  entries: readonly CopiedProperty[]
}

export interface CopiedEffects {
  kind: 'effects'
  effects: readonly EffectInstance[]
  pinned: readonly PinnedGroupSnapshot[]
  sourceLayerId: string
  sourceLayer: Layer
  /** What they worked on there. Its picture may be missing where they are pasted. */
  sourceBox: CenteredRect
  /** All layers that the effects may name. */
  compLayerIds: readonly string[]
  expansion: CopiedExpansion
}

type EditorClipboard = CopiedLayers | CopiedKeyframes | CopiedEffects

let clipboard: EditorClipboard | null = null
/** Of the project that was copied from. */
let lutFiles: readonly LutFile[] = []

export function getEditorClipboard(): EditorClipboard | null {
  return clipboard
}

/** All that was copied, as a text for the next page. */
export const packClipboard = (): string => JSON.stringify({ clipboard, lutFiles })

export function unpackClipboard(text: string): void {
  ;({ clipboard, lutFiles } = JSON.parse(text))
}

function keep(copied: EditorClipboard): true {
  clipboard = copied
  lutFiles = getState().project.lutFiles ?? []
  return true
}

/** Gives the project of a working copy the colour tables that pasted effects name and it lacks. */
export function pasteLutFiles(project: Project, effects: readonly EffectInstance[]): void {
  const named = new Set(effects.map(({ params }) => params['file']?.value))
  const missing = lutFiles.filter(({ id }) => named.has(id) && !project.lutFiles?.some((known) => known.id === id))
  if (missing.length > 0) project.lutFiles = [...(project.lutFiles ?? []), ...missing]
}

function expansionOf(ids: readonly string[]): CopiedExpansion {
  const expansion = getState().project.uiState?.panelExpansion ?? {}
  return Object.fromEntries(Object.entries(expansion).filter(([key]) => ids.some((id) => key.includes(id))))
}

/** Answers false, and leaves what was copied before, when there is nothing to copy. So do the others. */
export function copyLayers(layerIds: readonly string[]): boolean {
  const { project } = getState()
  const comp = getActiveComp(project)
  const layers = comp?.layers.filter(({ id }) => layerIds.includes(id)) ?? []
  if (!comp || layers.length === 0) return false
  const ids = layers.flatMap(({ id, effects }) => [id, ...effects.map((effect) => effect.id)])
  const assets = project.assets.filter(({ id }) => layers.some((layer) => layerAssetId(layer) === id))
  return keep({ kind: 'layers', layers, comp, assets, expansion: expansionOf(ids) })
}

export function copyEffects(layerId: string, ids: readonly string[]): boolean {
  const { project, currentTime } = getState()
  const comp = getActiveComp(project)
  const sourceLayer = findActiveLayer(project, layerId)
  if (!comp || !sourceLayer) return false
  const effects = sourceLayer.effects.filter(({ id }) => ids.includes(id))
  const pinned = ids.flatMap((id) => {
    const group = pinnedGroupOf(id)
    return (group && copyPinnedGroup(sourceLayer, group)) ?? []
  })
  if (effects.length === 0 && pinned.length === 0) return false
  const expansion = expansionOf(effects.map(({ id }) => id))
  const compLayerIds = comp.layers.map(({ id }) => id)
  const sourceBox = layerEffectBox(sourceLayer, comp, project, currentTime)
  const source = { sourceLayerId: layerId, sourceLayer, sourceBox }
  return keep({ kind: 'effects', effects, pinned, ...source, compLayerIds, expansion })
}

export function valueKindOf(value: PropertyValue): CopiedValueKind {
  if (typeof value === 'number') return 'number'
  if (isColor(value)) return 'color'
  if (isVec3(value)) return 'vec3'
  return isVec2(value) ? 'vec2' : 'other'
}

/** A path with the kinds of its effect and modifier in place of their ids. */
export function clipboardPropertyKey(layer: Layer, path: string): string {
  const modifier = parseModifierPath(path)
  if (modifier) {
    const { basePath, modifierId, param } = modifier
    const record = getPropertyAtPath(layer, basePath)?.modifiers?.find(({ id }) => id === modifierId)
    return modifierParamPath(clipboardPropertyKey(layer, basePath), record?.type ?? modifierId, param)
  }
  const effect = parseEffectPath(path)
  if (!effect) return path
  const kind = layer.effects.find(({ id }) => id === effect.fxId)?.effectId ?? effect.fxId
  return `effects.${kind}.${effect.tail}`
}

function copyProperty(layer: Layer, path: string, ids: ReadonlySet<string>): CopiedProperty | null {
  const present = getPropertyAtPath(layer, path)?.keyframes ?? []
  const keyframes = arrangeKeyframes(
    present,
    present.filter(({ id }) => ids.has(id)),
  )
  const [first] = keyframes
  if (!first) return null
  const modifier = parseModifierPath(path)
  const sourceModifier =
    modifier && getPropertyAtPath(layer, modifier.basePath)?.modifiers?.find(({ id }) => id === modifier.modifierId)
  return {
    key: clipboardPropertyKey(layer, path),
    sourceLayerId: layer.id,
    sourcePath: path,
    ...(sourceModifier && { sourceModifier }),
    valueKind: valueKindOf(first.value),
    keyframes,
    styleStates: keyedTextOf(layer, path)?.styleStates,
  }
}

function sourceEffectOf(layer: Layer, path: string) {
  const fxId = parseEffectPath(path)?.fxId
  const instance = layer.effects.find(({ id }) => id === fxId)
  if (!instance) return null
  const index = layer.effects.filter(({ effectId }) => effectId === instance.effectId).indexOf(instance)
  return { sourceLayerId: layer.id, index, instance }
}

export function copyKeyframes(refs: readonly KeyframeRef[]): boolean {
  const { project } = getState()
  const entries: CopiedProperty[] = []
  const sourceEffects = new Map<EffectInstance, CopiedKeyframes['sourceEffects'][number]>()
  for (const { layerId, path, ids } of groupByProperty(refs)) {
    const layer = findActiveLayer(project, layerId)
    const entry = layer && copyProperty(layer, path, ids)
    if (!entry) continue
    entries.push(entry)
    const source = sourceEffectOf(layer, path)
    if (source) sourceEffects.set(source.instance, source)
  }
  if (entries.length === 0) return false
  const start = Math.min(...entries.map(({ keyframes }) => keyframes[0]!.time))
  return keep({
    kind: 'keyframes',
    fps: getActiveComp(project)!.fps,
    sourceLayerIds: [...new Set(entries.map(({ sourceLayerId }) => sourceLayerId))],
    sourceEffects: [...sourceEffects.values()],
    entries: entries.map((entry) => ({
      ...entry,
      keyframes: entry.keyframes.map((key) => ({ ...key, time: key.time - start })),
    })),
  })
}
