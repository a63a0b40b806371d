import type { Tracker } from '../../../document/records/tracking-types.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { TrackerColorIcon } from './tracker-color-icon.tsx'
import { chooseFirstTracker, type TrackerChoice } from './tracker-choice.ts'
import styles from './tracking-controls.module.css'

interface TrackerPickersProps {
  trackers: readonly Tracker[]
  choice: TrackerChoice
  onChange: (choice: TrackerChoice) => void
}

/** One list for each tracker that the mode needs. */
export function TrackerPickers({ trackers, choice, onChange }: TrackerPickersProps) {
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
    icon: <TrackerColorIcon tracker={tracker} />,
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
