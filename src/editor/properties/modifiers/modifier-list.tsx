import { isSameValue } from '../../../base/same-value.ts'
import { isVec2, isVec3 } from '../../../document/records/value-predicates.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { ModifierCard } from './modifier-card.tsx'
import styles from './modifier-card.module.css'

interface ModifierListProps {
  layerId: string
  /** Of the modified property. */
  path: string
}

function readModifiers({ project }: EditorState, { layerId, path }: ModifierListProps) {
  const layer = findActiveLayer(project, layerId)
  const property = layer && getPropertyAtPath(layer, path)
  const value = property?.value
  const components: 1 | 2 | 3 = isVec3(value) ? 3 : isVec2(value) ? 2 : 1
  return { ids: (property?.modifiers ?? []).map(({ id }) => id), components }
}

/** The modifiers of a property, in the order in which they are applied. */
export function ModifierList(props: ModifierListProps) {
  const { ids, components } = useStoreWhenOnScreen((state) => readModifiers(state, props), false, isSameValue)
  if (ids.length === 0) return null
  return (
    <div className={styles.list}>
      {ids.map((id) => (
        <ModifierCard key={id} {...props} modifierId={id} components={components} />
      ))}
    </div>
  )
}
