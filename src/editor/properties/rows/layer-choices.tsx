/*
 * Turns layers chosen by the caller from the active composition into menu options, with "None"
 * first. Its store subscription compares layers by what the menu shows, so other edits don't
 * rebuild the options.
 */
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { layerKind, LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { layerLabelColor } from '../../state/label-colors.ts'

/**
 * Covers what an option displays: name, kind and label colour, besides the id it stores. Anything
 * added to the options must be compared here too, or the menu would go stale.
 */
function looksSame(a: Layer, b: Layer): boolean {
  if (a === b) return true
  const isSameKind = layerKind(a)[0] === layerKind(b)[0] && layerLabelColor(a) === layerLabelColor(b)
  return a.id === b.id && a.name === b.name && isSameKind
}

/**
 * Order counts, and the length test comes first so that `b[index]` exists.
 */
const areSameChoices = (a: readonly Layer[], b: readonly Layer[]) =>
  a.length === b.length && a.every((layer, index) => looksSame(layer, b[index]!))

const NONE: readonly SelectOption[] = [{ value: '', label: 'None' }]

/** "None" and layers of the active composition, for a menu that stays as it is while the layers themselves change. */
export function useLayerChoices(
  select: (comp: Composition, project: Project) => readonly Layer[],
): readonly SelectOption[] {
  const layers = useStoreWhenOnScreen(
    ({ project }) => {
      const comp = getActiveComp(project)
      return comp ? select(comp, project) : []
    },
    false,
    areSameChoices,
  )
  const choices = layers.map((layer) => ({
    value: layer.id,
    label: layer.name,
    icon: <LayerTypeIcon layer={layer} />,
  }))
  return [...NONE, ...choices]
}
