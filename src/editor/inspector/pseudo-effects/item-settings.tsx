import { Folder } from 'lucide-react'
import { useEffect, useRef, type ChangeEvent } from 'react'
import { PSEUDO_CONTROL_LABELS, PSEUDO_CONTROL_TYPES } from '../../../document/effects/pseudo-effects.ts'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { ControlTypeIcon } from './control-type-icon.tsx'
import {
  assignToSubpanel,
  changeControlType,
  selectedControl,
  type EditDraft,
  type PseudoDraft,
} from './editor-draft.ts'
import {
  controlRef,
  locatePseudoItem,
  patchedControl,
  pseudoSubpanels,
  updatePseudoControl,
  updateSubpanel,
  type ControlPatch,
  type PseudoSubpanel,
} from './editor-items.ts'
import type { PseudoIssues } from './editor-validation.ts'
import {
  PseudoCheckRow,
  PseudoFieldRow,
  PseudoInspectorHeader,
  PseudoSettingsSection,
  PseudoTextField,
} from './settings-pieces.tsx'
import styles from './settings.module.css'
import { TYPE_SETTINGS } from './type-settings.tsx'

interface SettingsProps {
  draft: PseudoDraft
  edit: EditDraft
  issues: PseudoIssues
}

/** The settings of what is selected in the list. */
export function ItemSettings({ locked, ...props }: SettingsProps & { locked: boolean }) {
  const { draft } = props
  const control = selectedControl(draft)
  const subpanel = pseudoSubpanels(draft.items).find(({ id }) => id === draft.selection?.id)
  return (
    <section role="group" aria-label="Inspector" className={styles.pane}>
      <div key={draft.selection?.id} inert={locked} className={styles.settings}>
        {control && <PseudoParamInspector {...props} control={control} />}
        {subpanel && <PseudoSubpanelInspector {...props} subpanel={subpanel} />}
      </div>
    </section>
  )
}

const TYPE_OPTIONS = PSEUDO_CONTROL_TYPES.map(({ type, label }) => ({
  value: type,
  label,
  icon: <ControlTypeIcon type={type} />,
}))

function PseudoParamInspector(props: SettingsProps & { control: PseudoControl }) {
  const { draft, edit, control } = props
  const TypeSettings = TYPE_SETTINGS[control.type]
  const change = (patch: ControlPatch) =>
    edit((present) => ({
      ...present,
      items: updatePseudoControl(present.items, control.id, (old) => patchedControl(old, patch)),
    }))
  return (
    <>
      <PseudoInspectorHeader
        icon={<ControlTypeIcon type={control.type} />}
        title={PSEUDO_CONTROL_LABELS.get(control.type)!}
      />
      <PseudoSettingsSection title="Property">
        <CommonRows {...props} change={change} />
      </PseudoSettingsSection>
      <TypeSettings
        control={control}
        change={change}
        isPickingColor={draft.isPickingColor}
        togglePicker={() => edit((present) => ({ ...present, isPickingColor: !present.isPickingColor }))}
      />
    </>
  )
}

function CommonRows(props: SettingsProps & { control: PseudoControl; change: (patch: ControlPatch) => void }) {
  const { draft, edit, issues, control, change } = props
  const issue = issues.get(control.id)
  const subpanels = pseudoSubpanels(draft.items).map(({ id, name }) => ({
    value: id,
    label: name.trim() || 'UNTITLED',
  }))
  return (
    <>
      <PseudoFieldRow label="Name" issue={issue}>
        <PseudoTextField
          label="Name"
          aria-invalid={issue !== undefined}
          value={control.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </PseudoFieldRow>
      <PseudoFieldRow label="Type">
        <SelectMenu
          ariaLabel="Property type"
          className={styles.select}
          value={control.type}
          options={TYPE_OPTIONS}
          onChange={(type) => edit((present) => changeControlType(present, control.id, type))}
        />
      </PseudoFieldRow>
      <PseudoFieldRow label="Subpanel">
        <SelectMenu
          ariaLabel="Subpanel"
          className={styles.select}
          value={locatePseudoItem(draft.items, controlRef(control))?.container ?? ''}
          options={[{ value: '', label: 'None' }, ...subpanels]}
          onChange={(id) => edit((present) => assignToSubpanel(present, control.id, id || null))}
        />
      </PseudoFieldRow>
      <PseudoFieldRow label="Tooltip">
        <PseudoTextField
          label="Tooltip"
          maxLength={160}
          placeholder="Shown when hovering the property"
          value={control.tooltip ?? ''}
          onChange={({ target }) => change({ tooltip: target.value || undefined })}
        />
      </PseudoFieldRow>
      <PseudoCheckRow
        label="Animatable"
        text="Allow keyframes, expressions and modifiers"
        checked={!control.static}
        onChange={(isOn) => change({ static: !isOn || undefined })}
      />
    </>
  )
}

function PseudoSubpanelInspector({ draft, edit, issues, subpanel }: SettingsProps & { subpanel: PseudoSubpanel }) {
  const nameRef = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (!draft.isNaming) return
    nameRef.current!.focus()
    nameRef.current!.select()
  }, [draft.isNaming])

  function rename({ target }: ChangeEvent<HTMLInputElement>) {
    const name = target.value.toUpperCase()
    // Set here, as the caret jumps to the end when React has to replace the text.
    if (name !== target.value) {
      const caret = target.value.slice(0, target.selectionStart ?? undefined).toUpperCase().length
      target.value = name
      target.setSelectionRange(caret, caret)
    }
    edit((present) => ({ ...present, items: updateSubpanel(present.items, subpanel.id, () => ({ name })) }))
  }

  const issue = issues.get(subpanel.id)
  const count = subpanel.params.length
  return (
    <>
      <PseudoInspectorHeader icon={<Folder aria-hidden size={14} />} title="Subpanel" />
      <PseudoSettingsSection title="Subpanel">
        <PseudoFieldRow label="Name" issue={issue}>
          <PseudoTextField ref={nameRef} label="Name" aria-invalid={!!issue} value={subpanel.name} onChange={rename} />
        </PseudoFieldRow>
        <PseudoFieldRow label="Contains">
          {count} {count === 1 ? 'property' : 'properties'}
        </PseudoFieldRow>
      </PseudoSettingsSection>
    </>
  )
}
