import { useEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import { renameEffectOnSelection } from '../../state/multi-edit/effect-edits.ts'
import { MAX_NAME_LENGTH } from '../../state/names.ts'
import { useSelectedText } from '../../properties/rows/use-selected-text.ts'
import styles from './effect-card.module.css'

interface EffectNameProps {
  layerId: string
  fxId: string
  name: string
  locked: boolean
}

export function startEffectRename(fxId: string, name: string): void {
  editorStore.getState().startRename('effect', fxId, name)
}

/** The name in an effect's header, or the field that renames it alone or all selected effects together. */
export function EffectName({ layerId, fxId, name, locked }: EffectNameProps) {
  const isRequested = useEditor(({ renameRequestEffectId }) => renameRequestEffectId === fxId)
  const batch = useEditor(({ batchRename }) =>
    batchRename?.kind === 'effect' && batchRename.ids.includes(fxId) ? batchRename : null,
  )
  useEffect(() => {
    if (isRequested && locked) editorStore.getState().clearEffectRenameRequest()
  }, [isRequested, locked])

  if (batch) {
    const { setBatchRenameDraft, saveBatchRename, commitBatchRename, cancelBatchRename } = editorStore.getState()
    return (
      <NameField
        name={name}
        draft={batch.draft}
        isBatch
        hasFocusFirst={batch.ids[0] === fxId}
        onChange={setBatchRenameDraft}
        onSave={saveBatchRename}
        onCommit={commitBatchRename}
        onCancel={cancelBatchRename}
      />
    )
  }
  if (isRequested && !locked) return <SingleNameField layerId={layerId} fxId={fxId} name={name} />
  return (
    <span className={styles.name} onDoubleClick={() => startEffectRename(fxId, name)}>
      {name}
    </span>
  )
}

function SingleNameField({ layerId, fxId, name }: Omit<EffectNameProps, 'locked'>) {
  const [draft, setDraft] = useState(name)
  const { clearEffectRenameRequest } = editorStore.getState()
  function save() {
    if (draft.trim()) renameEffectOnSelection(layerId, fxId, draft.trim())
  }
  function commit() {
    clearEffectRenameRequest()
    save()
  }
  return (
    <NameField
      name={name}
      draft={draft}
      hasFocusFirst
      onChange={setDraft}
      onSave={save}
      onCommit={commit}
      onCancel={clearEffectRenameRequest}
    />
  )
}

interface NameFieldProps {
  name: string
  draft: string
  isBatch?: boolean
  hasFocusFirst: boolean
  onChange: (draft: string) => void
  onSave: () => void
  onCommit: () => void
  onCancel: () => void
}

function NameField(props: NameFieldProps) {
  const { name, draft, isBatch, hasFocusFirst, onChange, onSave, onCommit, onCancel } = props
  const inputRef = useRef<HTMLInputElement>(null)
  // Enter and Escape take the field away, which counts as leaving it once more.
  const isDone = useRef(false)
  useSelectedText(inputRef, hasFocusFirst)

  function finish(end: () => void) {
    if (isDone.current) return
    isDone.current = true
    end()
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    finish(event.key === 'Enter' ? onCommit : onCancel)
  }
  function onBlur(event: FocusEvent) {
    if (isOnlyAsked(event)) return onSave()
    const { relatedTarget } = event
    const staysInBatch = isBatch && relatedTarget?.hasAttribute('data-batch-rename')
    if (!staysInBatch) finish(onCommit)
  }
  return (
    <input
      ref={inputRef}
      type="text"
      className={styles.nameField}
      value={draft}
      maxLength={MAX_NAME_LENGTH}
      aria-label={`Rename ${name}`}
      data-batch-rename={isBatch ? '' : undefined}
      spellCheck={false}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={onBlur}
      {...keepPointerEvents}
    />
  )
}
