import { APP_VERSION } from '../../../bridge/app-config.ts'
import { useStore } from '../../kit/use-store.ts'
import { answerRenderInProgress, answerUnsavedChanges, CloseQuestion } from '../../services/desktop/close-request.ts'
import { ErrorDialogStore } from '../../services/feedback/error-dialog-store.ts'
import { SavedFileStore } from '../../services/feedback/saved-file.ts'
import { answerNewerVersion, NewerVersionStore } from '../../services/project-file/version-gate.ts'
import { AlertCard } from './alert-card.tsx'
import { ConfirmStore } from '../../services/feedback/confirm-store.ts'

/** Questions and messages of the whole application; each shows itself from its store. */
export function ApplicationDialogs() {
  return (
    <>
      <CloseDialogs />
      <NewerVersionDialog />
      <ConfirmDialog />
      <ErrorAlertDialog />
    </>
  )
}

function CloseDialogs() {
  const question = useStore(CloseQuestion, (state) => state.question)
  if (question === 'unsaved-changes') return <UnsavedChangesDialog />
  return question === 'render-in-progress' ? <RenderInProgressDialog /> : null
}

function UnsavedChangesDialog() {
  const fileName = useStore(SavedFileStore, (state) => state.fileName)
  const answer = (choice: Parameters<typeof answerUnsavedChanges>[0]) => () => void answerUnsavedChanges(choice)
  return (
    <AlertCard
      title="Unsaved Changes"
      label="Unsaved changes"
      onCancel={answer('cancel')}
      onEnter={answer('save')}
      buttons={[
        { label: 'Cancel', onChoose: answer('cancel') },
        { label: "Don't Save", look: 'danger', onChoose: answer('discard') },
        { label: 'Save', look: 'primary', hasFocus: true, onChoose: answer('save') },
      ]}
    >
      Do you want to save the changes made to {fileName ?? 'this project'}? Your changes will be lost if you don’t save
      them.
    </AlertCard>
  )
}

function RenderInProgressDialog() {
  const answer = (choice: 'stop' | 'cancel') => () => void answerRenderInProgress(choice)
  return (
    <AlertCard
      title="Render In Progress"
      label="Render in progress"
      onCancel={answer('cancel')}
      buttons={[
        { label: 'Keep Rendering', hasFocus: true, onChoose: answer('cancel') },
        { label: 'Stop and Close', look: 'danger', onChoose: answer('stop') },
      ]}
    >
      A render is still running. Closing now stops it and the partially rendered file will not be saved.
    </AlertCard>
  )
}

const NEWER_FILE_RISKS = {
  import: 'Anything the newer version added may not come across, and some data could be lost.',
  open: 'Anything the newer version added may not load, and saving over the file would discard it permanently.',
}

function NewerVersionDialog() {
  const info = useStore(NewerVersionStore, (state) => state.info)
  if (!info) return null
  const { name, fileVersion, mode } = info
  const cancel = () => answerNewerVersion(false)
  return (
    <AlertCard
      title="Newer Version"
      label="Newer version"
      onCancel={cancel}
      buttons={[
        { label: 'Cancel', hasFocus: true, onChoose: cancel },
        {
          label: mode === 'import' ? 'Import Anyway' : 'Open Anyway',
          look: 'primary',
          onChoose: () => answerNewerVersion(true),
        },
      ]}
    >
      {name} was saved with Quorvel {fileVersion}, which is newer than this version ({APP_VERSION}).{' '}
      {NEWER_FILE_RISKS[mode]}
    </AlertCard>
  )
}

function ConfirmDialog() {
  const confirmation = useStore(ConfirmStore, (state) => state.confirmation)
  if (!confirmation) return null
  const { title, message, confirmLabel = 'Confirm', destructive, answer } = confirmation
  return (
    <AlertCard
      title={title}
      isDanger={destructive}
      onCancel={() => answer(false)}
      onEnter={() => answer(true)}
      buttons={[
        { label: 'Cancel', onChoose: () => answer(false) },
        {
          label: confirmLabel,
          look: destructive ? 'danger' : 'primary',
          hasFocus: true,
          onChoose: () => answer(true),
        },
      ]}
    >
      {message}
    </AlertCard>
  )
}

function ErrorAlertDialog() {
  const error = useStore(ErrorDialogStore, (state) => state.error)
  const count = useStore(ErrorDialogStore, (state) => state.count)
  if (!error) return null
  const { dismiss } = ErrorDialogStore
  // A newer failure comes to the front, where a question may lie over the one before.
  return (
    <AlertCard
      key={count}
      isDanger
      title={error.title}
      onCancel={dismiss}
      onEnter={dismiss}
      buttons={[{ label: 'OK', look: 'primary', hasFocus: true, onChoose: dismiss }]}
    >
      {error.message}
    </AlertCard>
  )
}
