import { Crosshair } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { Tracker } from '../../document/records/tracking-types.ts'
import { useFocusReturn } from '../kit/focus-return.ts'
import { SelectMenu } from '../kit/select-menu/select-menu.tsx'
import { useModalWindow } from '../kit/use-modal-window.ts'
import { useStore } from '../kit/use-store.ts'
import { DialogFooter, RadioOptionCard } from '../kit/windows/dialog-pieces.tsx'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { ModalBackdrop } from '../kit/windows/modal-backdrop.tsx'
import { trackerLabelColor } from '../state/label-colors.ts'
import styles from './parent-to-trackers-dialog.module.css'
import {
  chooseFirstTracker,
  chosenTrackers,
  initialTrackerChoice,
  TRACKER_FOLLOW_OPTIONS,
  type TrackerChoice,
} from './tracker-choice.ts'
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
        <div ref={bodyRef} className={styles.body} onKeyDown={keepFocusInside}>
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

/** Tab goes round within the dialog. */
function keepFocusInside(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Tab') return
  const controls = [...event.currentTarget.querySelectorAll<HTMLElement>('button:enabled')]
  const [first, last] = [controls[0], controls.at(-1)]
  const [edge, other] = event.shiftKey ? [first, last] : [last, first]
  if (document.activeElement !== edge) return
  event.preventDefault()
  other?.focus()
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

function TrackerPickers({ trackers, choice, onChange }: ChoiceProps & { trackers: readonly Tracker[] }) {
  const isSingle = choice.mode === 'position'
  return (
    <div className={styles.pickers}>
      <TrackerPicker
        label={isSingle ? 'Tracker' : 'Tracker 1'}
        value={choice.first}
        trackers={trackers}
        onChange={(first) => onChange(chooseFirstTracker(trackers, choice, first))}
      />
      {!isSingle && (
        <TrackerPicker
          label="Tracker 2"
          value={choice.second}
          trackers={trackers.filter(({ id }) => id !== choice.first)}
          onChange={(second) => onChange({ ...choice, second })}
        />
      )}
    </div>
  )
}

interface TrackerPickerProps {
  label: string
  /** Empty for none. */
  value: string
  trackers: readonly Tracker[]
  onChange: (trackerId: string) => void
}

function TrackerPicker({ label, value, trackers, onChange }: TrackerPickerProps) {
  const options = trackers.map((tracker) => ({
    value: tracker.id,
    label: tracker.name,
    icon: <Crosshair color={trackerLabelColor(tracker)} aria-hidden />,
  }))
  const none = { value: '', label: trackers.length === 0 ? 'No other tracker' : 'None' }
  const isKnown = trackers.some(({ id }) => id === value)
  return (
    <label className={styles.picker}>
      {label}
      <SelectMenu
        value={isKnown ? value : ''}
        options={isKnown ? options : [none, ...options]}
        onChange={onChange}
        ariaLabel={label}
        disabled={trackers.length === 0}
      />
    </label>
  )
}
