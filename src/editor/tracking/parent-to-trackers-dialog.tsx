import { useEffect, useRef, useState } from 'react'
import { useFocusReturn } from '../kit/focus-return.ts'
import { useModalWindow } from '../kit/use-modal-window.ts'
import { useStore } from '../kit/use-store.ts'
import { DialogFooter, RadioOptionCard } from '../kit/windows/dialog-pieces.tsx'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { keepFocusWithin } from '../kit/windows/focus-trap.ts'
import { ModalBackdrop } from '../kit/windows/modal-backdrop.tsx'
import { TrackerPickers } from '../properties/tracking/tracker-pickers.tsx'
import styles from './parent-to-trackers-dialog.module.css'
import {
  chosenTrackers,
  initialTrackerChoice,
  TRACKER_FOLLOW_OPTIONS,
  type TrackerChoice,
} from '../properties/tracking/tracker-choice.ts'
import {
  resolveTrackerParentRequest,
  TrackerParentRequestStore,
  type TrackerParentRequest,
} from '../services/tracker-parent-requests.ts'

const WIDTH = 380
const cancel = () => resolveTrackerParentRequest(null)

/** Asks which trackers layers follow, whenever `requestTrackerParenting` is called. */
export function ParentToTrackersDialogHost() {
  const request = useStore(TrackerParentRequestStore, ({ info }) => info)
  useEffect(() => cancel, [])
  if (!request) return null
  const key = [request.parentName, ...request.trackers.map(({ id }) => id)].join('\0')
  return <ParentToTrackersDialog key={key} request={request} />
}

function ParentToTrackersDialog({ request }: { request: TrackerParentRequest }) {
  const { childName, parentName, trackers, initial } = request
  const bodyRef = useRef<HTMLDivElement>(null)
  const [choice, setChoice] = useState(() => initialTrackerChoice(trackers, initial))
  useModalWindow()
  useFocusReturn(bodyRef)
  const chosen = chosenTrackers(choice)
  const confirm = () => chosen && resolveTrackerParentRequest(chosen)
  return (
    <>
      <ModalBackdrop onCancel={cancel} />
      <FloatingWindow
        title="Parent to Motion Trackers"
        onClose={cancel}
        onConfirm={confirm}
        width={WIDTH}
        initialX={(innerWidth - WIDTH) / 2}
        initialY={innerHeight / 5}
      >
        <div
          ref={bodyRef}
          className={styles.body}
          onKeyDown={(event) => event.key === 'Tab' && keepFocusWithin(event.currentTarget, event)}
        >
          <p className={styles.description}>
            “{childName}” will follow the tracked motion on “{parentName}”. Choose what the trackers drive and which
            features to follow.
          </p>
          <FollowOptions choice={choice} onChange={setChoice} hasTwoTrackers={trackers.length > 1} />
          <TrackerPickers trackers={trackers} choice={choice} onChange={setChoice} />
          <DialogFooter onCancel={cancel} onConfirm={confirm} confirmLabel="Parent" confirmDisabled={!chosen} />
        </div>
      </FloatingWindow>
    </>
  )
}

interface ChoiceProps {
  choice: TrackerChoice
  onChange: (choice: TrackerChoice) => void
}

function FollowOptions({ choice, onChange, hasTwoTrackers }: ChoiceProps & { hasTwoTrackers: boolean }) {
  return (
    <div role="radiogroup" aria-label="Follow">
      {TRACKER_FOLLOW_OPTIONS.map(({ value, label, description }, index) => {
        const isMissing = value !== 'position' && !hasTwoTrackers
        return (
          <div key={value} title={isMissing ? 'Needs at least two solved trackers' : undefined}>
            <RadioOptionCard
              selected={choice.mode === value}
              disabled={isMissing}
              onSelect={() => onChange({ ...choice, mode: value })}
              label={label}
              description={description}
              autoFocus={index === 0}
            />
          </div>
        )
      })}
    </div>
  )
}
