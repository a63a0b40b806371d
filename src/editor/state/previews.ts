import type { Composition } from '../../document/records/document-types.ts'
import type { Layer, TextProps } from '../../document/records/layer-types.ts'
import { clampTimeToComp } from './comp-times.ts'
import { changeDocumentWithoutUndo, replaceDocument } from './document-commit.ts'
import { findActiveLayer, findComp } from './document-lookups.ts'
import { getState } from './store-state.ts'
import { withoutRecording } from './undo-history.ts'

// A choice that is shown before it is made, such as a font under the pointer. The document really holds it meanwhile;
// what stood there before is kept by reference and comes back as the same records.

type LayerStyle = Pick<Layer, 'blendMode' | 'effects'>

let textStyles: Map<string, TextProps> | null = null
let layerStyles: Map<string, LayerStyle> | null = null
let compSettings: { comp: Composition; currentTime: number } | null = null

export function isPreviewActive(): boolean {
  return textStyles !== null || layerStyles !== null || compSettings !== null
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
  if (textStyles) withoutRecording(change)
}

/** The text of a layer from before the preview that shows; null without one. */
export function textBeforePreview(layerId: string): TextProps | null {
  return textStyles?.get(layerId) ?? null
}

export function endTextStylePreview(): void {
  const saved = textStyles
  if (!saved) return
  textStyles = null
  changeDocumentWithoutUndo(({ project }) => {
    for (const [layerId, text] of saved) {
      const props = findActiveLayer(project, layerId)?.props
      if (props?.type === 'text') props.text = text
    }
  })
}

/** Shows what `change` does to blend modes and effects, in place of an earlier preview. */
export function previewLayerStyle(layerIds: readonly string[], change: () => void): void {
  endLayerStylePreview()
  layerStyles = saveLayers(layerIds, ({ blendMode, effects }) => ({ blendMode, effects }))
  if (layerStyles) withoutRecording(change)
}

export function endLayerStylePreview(): void {
  const saved = layerStyles
  if (!saved) return
  layerStyles = null
  changeDocumentWithoutUndo(({ project }) => {
    for (const [layerId, { blendMode, effects }] of saved) {
      const layer = findActiveLayer(project, layerId)
      if (!layer) continue
      layer.blendMode = blendMode
      layer.effects = effects
    }
  })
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
  replaceDocument(
    { project: { ...project, compositions }, currentTime },
    {
      adjust(draft) {
        const changed = change && findComp(draft.project, comp.id)
        if (!changed) return
        change(changed)
        clampTimeToComp(draft, comp.id)
      },
    },
  )
}

/** Shows the composition as it was when the preview began, with `change` applied to it. */
export function previewCompSettings(change: (comp: Composition) => void): void {
  if (compSettings) replaceComp(compSettings.comp, compSettings.currentTime, change)
}

export function revertCompSettingsPreview(): void {
  const saved = compSettings
  if (!saved) return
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
