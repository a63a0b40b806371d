import { changeDocumentWithoutUndo } from '../document-commit.ts'
import { getState } from '../store-state.ts'
import { recordUndoSnapshot, takeHistoryStep, withoutRecording } from '../undo-history.ts'

export interface HistoryActions {
  undo: () => void
  redo: () => void
  /** The analysis that follows writes its samples without undo steps of their own. */
  snapshotBeforeTrackingRun: () => void
}

function jump(direction: 'undo' | 'redo') {
  const step = takeHistoryStep(direction, getState())
  if (!step) return
  withoutRecording(() =>
    changeDocumentWithoutUndo((draft) => {
      draft.project = step.project
      draft.workAreas = step.workAreas
    }),
  )
}

export const historyActions: HistoryActions = {
  undo: () => jump('undo'),
  redo: () => jump('redo'),
  snapshotBeforeTrackingRun: () => recordUndoSnapshot(getState()),
}
