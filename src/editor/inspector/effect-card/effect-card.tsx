import { ChevronDown, ChevronRight, Eye, Lock } from 'lucide-react'
import { useContext, useState, type PointerEvent } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { PSEUDO_EFFECT_ID } from '../../../document/effects/pseudo-effects.ts'
import { OCIO_EFFECT_IDS } from '../../../render/effects/catalogue/lut-and-ocio.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../../render/effects/catalogue/particle-emitter.ts'
import { LabelColorPopup } from '../../kit/label-color/label-color-popup.tsx'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { firePageEvent } from '../../kit/page-events.ts'
import { ToggleIconButton } from '../../kit/panel/toggle-icon-button.tsx'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { effectLabelColor } from '../../state/label-colors.ts'
import { setEffectLabelColorOnSelection } from '../../state/multi-edit/effect-edits.ts'
import { WhenFirstSeen } from '../../properties/rows/on-screen-area.tsx'
import { PropertySearchContext } from '../../properties/rows/property-search.ts'
import { ColorEffectFailure } from './color-effect-failure.tsx'
import { LutHint } from './lut-hint.tsx'
import {
  effectSubject,
  openEffectMenu,
  selectEffectByClick,
  toggleEffectLocks,
  toggleEffects,
} from './effect-actions.ts'
import styles from './effect-card.module.css'
import { EffectName, startEffectRename } from './effect-name.tsx'
import { EmitterStatus } from './emitter-status.tsx'
import { LutFileBrowse } from './lut-file.tsx'
import { ParameterArea } from './parameter-area.tsx'
import { cardSearchLabels, hasParameters } from './parameter-plan.ts'

interface CardFacts {
  effectId: string
  name: string
  enabled: boolean
  locked: boolean
  color: string
  selected: boolean
  hasBody: boolean
  /** About as many as an open card shows. */
  rowCount: number
  /** Null without a search; else whether a parameter fits it. */
  isFound: boolean | null
}

function readCard(state: EditorState, layerId: string, fxId: string, query: string): CardFacts | null {
  const effect = findActiveLayer(state.project, layerId)?.effects.find(({ id }) => id === fxId)
  const definition = effect && getEffectDefinition(effect)
  if (!effect || !definition) return null
  return {
    effectId: effect.effectId,
    name: effectDisplayName(effect),
    enabled: effect.enabled,
    locked: effect.locked === true,
    color: effectLabelColor(fxId, effect),
    selected: state.selectedEffectIds.includes(fxId),
    hasBody: hasParameters(effect, definition),
    rowCount: Math.min(definition.params.length, 12),
    isFound: query ? cardSearchLabels(effect, definition).some((label) => label.toLowerCase().includes(query)) : null,
  }
}

interface EffectCardProps {
  layerId: string
  /** The id of the effect's instance. */
  fxId: string
  open: boolean
  onToggleOpen: () => void
  /** A press on the header, which may become a drag. */
  onPress: (event: PointerEvent<HTMLElement>, fxId: string) => void
  dragging?: boolean
  /** Where a dragged effect would drop beside this one. */
  drop?: 'before' | 'after'
}

const ROW_HEIGHT = 24
const CONTROLS = 'button, input, [role="combobox"]'

/** One effect of a layer: its header, and while it is open its parameters. */
export function EffectCard(props: EffectCardProps) {
  const { layerId, fxId } = props
  const query = useContext(PropertySearchContext)
  const facts = useStoreWhenOnScreen((state) => readCard(state, layerId, fxId, query), false, isSameValue)
  if (!facts) return null
  const isOpen = facts.hasBody && (facts.isFound ?? props.open)
  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0 || facts!.locked || (event.target as Element).closest(CONTROLS)) return
    props.onPress(event, fxId)
  }
  return (
    <div className={styles.card} data-dragging={props.dragging || undefined} data-drop={props.drop}>
      <header
        className={styles.header}
        data-fx-header={fxId}
        data-selected={facts.selected || undefined}
        data-off={!facts.enabled || undefined}
        onPointerDown={press}
        onClick={(event) => selectEffectByClick(event, layerId, fxId)}
        onContextMenu={(event) => openEffectMenu(event, layerId, fxId, () => startEffectRename(fxId, facts.name))}
      >
        <ExpandButton name={facts.name} isOpen={isOpen} hasBody={facts.hasBody} onToggle={props.onToggleOpen} />
        <LabelColorButton layerId={layerId} fxId={fxId} facts={facts} />
        <EffectName layerId={layerId} fxId={fxId} name={facts.name} locked={facts.locked} />
        <HeaderControls layerId={layerId} fxId={fxId} facts={facts} />
      </header>
      {OCIO_EFFECT_IDS.has(facts.effectId) && <ColorEffectFailure layerId={layerId} fxId={fxId} />}
      {isOpen && facts.effectId === 'lut' && <LutHint />}
      {isOpen && (
        <div className={styles.body}>
          <WhenFirstSeen height={facts.rowCount * ROW_HEIGHT}>
            <ParameterArea layerId={layerId} fxId={fxId} locked={facts.locked} />
          </WhenFirstSeen>
        </div>
      )}
    </div>
  )
}

interface ExpandButtonProps {
  name: string
  isOpen: boolean
  hasBody: boolean
  onToggle: () => void
}

function ExpandButton({ name, isOpen, hasBody, onToggle }: ExpandButtonProps) {
  if (!hasBody) return <span className={styles.toggle} aria-hidden />
  const Icon = isOpen ? ChevronDown : ChevronRight
  return (
    <button
      type="button"
      {...keepPointerEvents}
      className={styles.toggle}
      aria-expanded={isOpen}
      aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${name}`}
      onClick={(event) => {
        event.stopPropagation()
        onToggle()
      }}
    >
      <Icon aria-hidden />
    </button>
  )
}

interface HeaderPartProps {
  layerId: string
  fxId: string
  facts: CardFacts
}

function LabelColorButton({ layerId, fxId, facts }: HeaderPartProps) {
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  return (
    <>
      <button
        type="button"
        {...keepPointerEvents}
        className={styles.tag}
        style={{ background: facts.color }}
        aria-label={`Change label color for ${facts.name}`}
        title={facts.locked ? 'Locked effect' : 'Label color'}
        disabled={facts.locked}
        onClick={(event) => {
          event.stopPropagation()
          setAnchor(event.currentTarget.getBoundingClientRect())
        }}
      />
      {anchor && (
        <LabelColorPopup
          layerId={layerId}
          current={facts.color}
          anchor={anchor}
          ariaLabel="Effect label color"
          onClose={() => setAnchor(null)}
          onPick={(color) => setEffectLabelColorOnSelection(layerId, effectSubject(fxId), color)}
        />
      )}
    </>
  )
}

function HeaderControls({ layerId, fxId, facts }: HeaderPartProps) {
  const { name, effectId, enabled, locked } = facts
  const lutParam = EffectRegistry.get(effectId)?.params.find(({ ocio }) => ocio === 'lutFile')
  return (
    <>
      {effectId === PSEUDO_EFFECT_ID && (
        <button
          type="button"
          {...keepPointerEvents}
          className={styles.edit}
          aria-label={`Edit ${name}`}
          title={`Edit ${name}`}
          disabled={locked}
          onClick={(event) => {
            event.stopPropagation()
            firePageEvent('quorvel:open-pseudo-effect', { layerId, fxId })
          }}
        >
          Edit
        </button>
      )}
      {effectId === PARTICLE_EMITTER_EFFECT_ID && enabled && <EmitterStatus layerId={layerId} fxId={fxId} />}
      {lutParam && <LutFileBrowse layerId={layerId} fxId={fxId} param={lutParam} disabled={locked} />}
      <ToggleIconButton
        on={enabled}
        label={`${enabled ? 'Disable' : 'Enable'} ${name}`}
        onClick={() => toggleEffects(layerId, fxId)}
      >
        <Eye aria-hidden />
      </ToggleIconButton>
      <ToggleIconButton
        on={locked}
        label={`${locked ? 'Unlock' : 'Lock'} ${name}`}
        onClick={() => toggleEffectLocks(layerId, fxId)}
      >
        <Lock aria-hidden />
      </ToggleIconButton>
    </>
  )
}
