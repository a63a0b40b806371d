import type { Composition } from '../../document/records/document-types.ts'
import type { Layer, TextProps } from '../../document/records/layer-types.ts'
import { clampTimeToComp } from './comp-times.ts'
import { changeDocumentWithoutUndo, replaceDocument } from './document-commit.ts'
import { findActiveLayer, findComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'
import { changeKeepingParticleLives } from './layers/particle-lives.ts'
import { applyUpdater, getState } from './store-state.ts'
import { type HistoryPlace, markHistory, rewriteHistory, withoutRecording } from './undo-history.ts'

// A choice that is shown before it is made, such as a font under the pointer. The document really holds it meanwhile;
// what stood there before is kept by reference and comes back as the same records.

type LayerStyle = Pick<Layer, 'blendMode' | 'effects'>

type CompChange = (comp: Composition) => void

interface CompAtTime {
  comp: Composition
  currentTime: number
}

/** The composition and the time without the preview. */
interface CompSettingsPreview extends CompAtTime {
  shown?: CompAtTime & { takeBack: CompChange; since: HistoryPlace }
}

let textStyles: Map<string, TextProps> | null = null
let layerStyles: Map<string, LayerStyle> | null = null
let compSettings: CompSettingsPreview | null = null
let isTryingOut = false

export function isPreviewActive(): boolean {
  return textStyles !== null || layerStyles !== null || compSettings !== null
}

/** Whether the change that listeners hear of only shows a choice, or takes one back. */
export function isPreviewChange(): boolean {
  return isTryingOut
}

function tryOut(change: () => void) {
  isTryingOut = true
  try {
    withoutRecording(change)
  } finally {
    isTryingOut = false
  }
}

export function isCompSettingsPreviewActive(): boolean {
  return compSettings !== null
}

function saveLayers<Saved>(
  layerIds: readonly string[],
  save: (layer: Layer) => Saved | null,
): Map<string, Saved> | null {
  const { project } = getState()
  const saved = new Map<string, Saved>()
  for (const layerId of layerIds) {
    const layer = findActiveLayer(project, layerId)
    const record = layer && save(layer)
    if (record) saved.set(layerId, record)
  }
  return saved.size > 0 ? saved : null
}

/** Shows what `change` does to the styles of the text layers among the given ones, in place of an earlier preview. */
export function previewTextStyle(layerIds: readonly string[], change: () => void): void {
  endTextStylePreview()
  textStyles = saveLayers(layerIds, ({ props }) => (props.type === 'text' ? props.text : null))
  if (textStyles) tryOut(change)
}

/** The text of a layer from before the preview that shows; null without one. */
export function textBeforePreview(layerId: string): TextProps | null {
  return textStyles?.get(layerId) ?? null
}

export function endTextStylePreview(): void {
  const saved = textStyles
  if (!saved) return
  textStyles = null
  const restore = ({ project }: EditorStoreState) => {
    for (const [layerId, text] of saved) {
      const props = findActiveLayer(project, layerId)?.props
      if (props?.type === 'text') props.text = text
    }
  }
  tryOut(() => changeDocumentWithoutUndo(restore))
}

/** Shows what `change` does to blend modes and effects, in place of an earlier preview. */
export function previewLayerStyle(layerIds: readonly string[], change: () => void): void {
  endLayerStylePreview()
  layerStyles = saveLayers(layerIds, ({ blendMode, effects }) => ({ blendMode, effects }))
  if (layerStyles) tryOut(change)
}

export function endLayerStylePreview(): void {
  const saved = layerStyles
  if (!saved) return
  layerStyles = null
  const restore = ({ project }: EditorStoreState) => {
    for (const [layerId, { blendMode, effects }] of saved) {
      const layer = findActiveLayer(project, layerId)
      if (!layer) continue
      layer.blendMode = blendMode
      layer.effects = effects
    }
  }
  tryOut(() => changeDocumentWithoutUndo(restore))
}

/** Answers false when there is no such composition. */
export function beginCompSettingsPreview(compId: string): boolean {
  revertCompSettingsPreview()
  const { project, currentTime } = getState()
  const comp = findComp(project, compId)
  if (comp) compSettings = { comp, currentTime }
  return comp !== null
}

function replaceComp(comp: Composition, currentTime: number, change?: (comp: Composition) => void) {
  const { project } = getState()
  const compositions = project.compositions.map((other) => (other.id === comp.id ? comp : other))
  const adjust = (draft: EditorStoreState) => {
    const changed = change && findComp(draft.project, comp.id)
    if (!changed) return
    changeKeepingParticleLives(changed, change)
    clampTimeToComp(draft, comp.id)
  }
  tryOut(() => replaceDocument({ project: { ...project, compositions }, currentTime }, { adjust }))
}

/**
 * The user may go on working while settings are shown. Such edits are kept: the preview is taken out of the composition
 * that has them, and out of their undo steps.
 */
function withEditsMadeMeanwhile({ shown, ...saved }: CompSettingsPreview): CompAtTime {
  const { project, currentTime } = getState()
  const compId = saved.comp.id
  if (!shown) return { comp: findComp(project, compId) ?? saved.comp, currentTime }
  const takeBack = (comp: Composition) => changeKeepingParticleLives(comp, shown.takeBack)
  const without = (comp: Composition) => (comp === shown.comp ? saved.comp : applyUpdater(comp, takeBack))
  rewriteHistory(shown.since, (step) => ({
    ...step,
    compositions: step.compositions.map((comp) => (comp.id === compId ? without(comp) : comp)),
  }))
  return {
    comp: without(findComp(project, compId) ?? shown.comp),
    currentTime: currentTime === shown.currentTime ? saved.currentTime : currentTime,
  }
}

/** Shows the composition with `change` in place of an earlier preview. `takeBack` does the opposite of `change`. */
export function previewCompSettings(change: CompChange, takeBack: CompChange): void {
  if (!compSettings) return
  const saved = withEditsMadeMeanwhile(compSettings)
  replaceComp(saved.comp, saved.currentTime, change)
  const { project, currentTime } = getState()
  const comp = findComp(project, saved.comp.id) ?? saved.comp
  compSettings = { ...saved, shown: { comp, currentTime, takeBack, since: markHistory() } }
}

export function revertCompSettingsPreview(): void {
  if (!compSettings) return
  const saved = withEditsMadeMeanwhile(compSettings)
  compSettings = null
  replaceComp(saved.comp, saved.currentTime)
}

export const previewActions = {
  previewTextStyle,
  endTextStylePreview,
  previewLayerStyle,
  endLayerStylePreview,
  beginCompSettingsPreview,
  previewCompSettings,
  revertCompSettingsPreview,
}
