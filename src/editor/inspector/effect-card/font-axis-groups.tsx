import { useEffect, useSyncExternalStore } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import {
  TEXT_ANIMATOR_EFFECT_IDS,
  variableAxisParamId,
  variableAxisSlug,
  variableAxisTags,
} from '../../../document/records/font-axis-params.ts'
import { heldValueAt } from '../../../document/records/discrete-properties.ts'
import { fontFamiliesAtBoundaries } from '../../../document/text/style-runs.ts'
import { familyAxes, fontRegistryVersion, subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { useStore } from '../../kit/use-store.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import { watchFontAxes } from '../text/font-axes.ts'
import { fontCatalogs } from '../text/font-catalog.ts'
import { EffectGroup } from './effect-group.tsx'

interface AxisGroup {
  family: string
  axes: { id: string; name: string; spread: number; isCreated: boolean }[]
}

/** The variable axes of the fonts that a text uses, for effects that animate its letters. */
function axisGroupsOf(state: EditorState, layerId: string, fxId: string): AxisGroup[] {
  const layer = findActiveLayer(state.project, layerId)
  const effect = layer?.effects.find(({ id }) => id === fxId)
  if (!effect || !TEXT_ANIMATOR_EFFECT_IDS.has(effect.effectId) || layer?.props.type !== 'text') return []
  const { fontFamily, styleRuns, content } = layer.props.text
  const length = heldValueAt(content, panelTime(state)).length
  return fontFamiliesAtBoundaries(fontFamily, styleRuns, length).map((family) => {
    const known = familyAxes(family) ?? []
    const tags = new Set([...known.map(({ tag }) => tag), ...variableAxisTags(effect.params, family)])
    const axes = [...tags].map((tag) => {
      const axis = known.find((other) => other.tag === tag)
      const id = variableAxisParamId(family, tag)
      const spread = axis ? axis.max - axis.min : 100
      return { id, name: axis?.name ?? tag, spread, isCreated: Object.hasOwn(effect.params, id) }
    })
    return { family, axes }
  })
}

/** Reads the fonts of which nobody has asked for the axes yet; one family a line. */
function useAxisSearch(families: string) {
  const { catalog } = useStore(fontCatalogs)
  useEffect(() => {
    if (!families) return
    const stops = families.split('\n').map((family) => watchFontAxes(catalog, family))
    return () => stops.forEach((stop) => stop())
  }, [catalog, families])
}

interface FontAxisGroupsProps {
  layerId: string
  fxId: string
  locked: boolean
}

export function FontAxisGroups({ layerId, fxId, locked }: FontAxisGroupsProps) {
  // Axes become known when their fonts have been read.
  useSyncExternalStore(subscribeFontRegistry, fontRegistryVersion)
  const groups = useStoreWhenOnScreen((state) => axisGroupsOf(state, layerId, fxId), false, isSameValue)
  const missing = groups.flatMap(({ axes }) => axes.flatMap(({ id, isCreated }) => (isCreated ? [] : id))).join('\n')
  useEffect(() => {
    if (missing) editorStore.getState().ensureAxisParams(layerId, fxId, missing.split('\n'))
  }, [layerId, fxId, missing])
  useAxisSearch(groups.map(({ family }) => family).join('\n'))
  return groups
    .filter(({ axes }) => axes.length > 0)
    .map(({ family, axes }) => (
      <EffectGroup
        key={family}
        {...{ layerId, fxId }}
        part={`axes:${variableAxisSlug(family)}`}
        title={family}
        labels={axes.map(({ name }) => name)}
        isOpenAtFirst={false}
      >
        {axes.map(({ id, name, spread }) => (
          <PropertyRow
            key={id}
            layerId={layerId}
            path={`effects.${fxId}.${id}`}
            label={name}
            min={-spread}
            max={spread}
            perPixel={spread / 200}
            disabled={locked}
            title={`Sets the variation applied to the ${name} axis of ${family}. Positive values increase the axis value; negative values decrease it.`}
          />
        ))}
      </EffectGroup>
    ))
}
