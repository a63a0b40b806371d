import { ChevronDown, ChevronRight, Eye, EyeOff } from 'lucide-react'
import { useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { isModifierEnabled } from '../../../document/records/value-predicates.ts'
import { MODIFIER_LABELS } from '../../kit/modifier-labels.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { removeModifierOnSelection } from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { useSelectedText } from '../rows/use-selected-text.ts'
import { MODIFIER_DESCRIPTIONS } from './modifier-descriptions.ts'
import { MODIFIER_ICONS, modifierName } from './modifier-kinds.tsx'
import styles from './modifier-card.module.css'
import { updateAll, type ModifierProps } from './modifier-rows.tsx'
import { ModifierSettings } from './modifier-settings.tsx'

interface ModifierCardProps extends Omit<ModifierProps, 'modifier'> {
  modifierId: string
}

/** One modifier of a property, with its settings. */
export function ModifierCard({ layerId, path, modifierId, components }: ModifierCardProps) {
  const modifier = useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    return layer && getPropertyAtPath(layer, path)?.modifiers?.find(({ id }) => id === modifierId)
  })
  const [isOpen, setOpen] = useState(true)
  const [isRenaming, setRenaming] = useState(false)
  if (!modifier) return null
  const props: ModifierProps = { layerId, path, modifier, components }
  const isOn = isModifierEnabled(modifier)
  const toggle = () => updateAll(props, { enabled: isOn ? false : undefined })

  function openMenu(event: MouseEvent) {
    openContextMenu(event, [
      { label: 'Rename', onSelect: () => setRenaming(true) },
      { label: isOn ? 'Disable' : 'Enable', onSelect: toggle },
      { label: 'Copy', onSelect: () => editorStore.getState().copyModifier(layerId, path, modifierId) },
      { type: 'separator' },
      { label: 'Delete', danger: true, onSelect: () => removeModifierOnSelection(layerId, path, modifierId) },
    ])
  }

  return (
    <div className={styles.card} data-modifier-type={modifier.type} onContextMenu={openMenu}>
      <div className={styles.header} data-off={!isOn || undefined} onDoubleClick={() => setRenaming(true)}>
        {isRenaming ? (
          <NameField {...props} onEnd={() => setRenaming(false)} />
        ) : (
          <CardTitle {...props} isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
        )}
        <EnableButton name={modifierName(modifier)} isOn={isOn} onToggle={toggle} />
      </div>
      {isOpen && (
        <div className={styles.body}>
          <ModifierSettings {...props} />
        </div>
      )}
    </div>
  )
}

function CardTitle({ modifier, isOpen, onToggle }: ModifierProps & { isOpen: boolean; onToggle: () => void }) {
  const name = modifierName(modifier)
  const Icon = MODIFIER_ICONS[modifier.type]
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <button
      type="button"
      className={styles.title}
      aria-expanded={isOpen}
      aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${name} modifier`}
      title={MODIFIER_DESCRIPTIONS[modifier.type]}
      onClick={onToggle}
    >
      <Chevron aria-hidden />
      <Icon />
      <span className={styles.name}>{name}</span>
    </button>
  )
}

function EnableButton({ name, isOn, onToggle }: { name: string; isOn: boolean; onToggle: () => void }) {
  const Icon = isOn ? Eye : EyeOff
  return (
    <button
      type="button"
      className={styles.eye}
      aria-pressed={isOn}
      aria-label={`${isOn ? 'Disable' : 'Enable'} ${name} modifier`}
      title={isOn ? 'Disable modifier (keeps its settings)' : 'Enable modifier'}
      onClick={onToggle}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <Icon aria-hidden />
    </button>
  )
}

function NameField({ layerId, path, modifier, onEnd }: ModifierProps & { onEnd: () => void }) {
  const inputRef = useRef<HTMLInputElement>(null)
  const isDone = useRef(false)
  const Icon = MODIFIER_ICONS[modifier.type]
  useSelectedText(inputRef)

  /** Without a name of its own, the modifier is called by its kind. */
  function save(text: string) {
    const typed = text.trim()
    const name = typed === '' || typed === MODIFIER_LABELS[modifier.type] ? undefined : typed
    if (name !== modifier.name) editorStore.getState().updateModifier(layerId, path, modifier.id, { name })
  }
  function commit(text: string) {
    if (isDone.current) return
    isDone.current = true
    save(text)
    onEnd()
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Enter') return commit(event.currentTarget.value)
    isDone.current = true
    onEnd()
  }
  return (
    <>
      <span className={styles.icon}>
        <Icon />
      </span>
      <input
        ref={inputRef}
        type="text"
        className={styles.nameField}
        defaultValue={modifierName(modifier)}
        aria-label={`Rename ${modifierName(modifier)} modifier`}
        spellCheck={false}
        onKeyDown={onKeyDown}
        onBlur={(event) => (isOnlyAsked(event) ? save : commit)(event.target.value)}
        onDoubleClick={(event) => event.stopPropagation()}
      />
    </>
  )
}
