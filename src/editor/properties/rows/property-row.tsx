import { ModifierList } from '../modifiers/modifier-list.tsx'
import { useSearchMatch } from './property-search.ts'
import { PropertyLine } from './property-line.tsx'
import type { PropertyRowProps } from './row-types.ts'

/** The line that edits one property of a layer, with its modifiers below. The panel's search hides it. */
export function PropertyRow(props: PropertyRowProps) {
  if (!useSearchMatch(props.label)) return null
  const { layerId, path, allowModifiers = true } = props
  return <PropertyLine {...props} modifierList={allowModifiers && <ModifierList layerId={layerId} path={path} />} />
}
