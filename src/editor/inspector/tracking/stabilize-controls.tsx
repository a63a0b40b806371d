import { frameCountOf } from '../../../document/evaluation/frame-index.ts'
import { okTrackedFrames } from '../../../document/evaluation/tracker-samples.ts'
import type { StabilizeSettings, Tracker, VideoTracking } from '../../../document/records/tracking-types.ts'
import { useChoiceKeys } from '../../kit/choice-keys.ts'
import { CheckMark, RadioDot } from '../../kit/panel/check-marks.tsx'
import { SectionRow } from '../../kit/panel/sections.tsx'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import {
  chooseFollowMode,
  TRACKER_FOLLOW_OPTIONS,
  type TrackerChoice,
} from '../../properties/tracking/tracker-choice.ts'
import { TrackerPickers } from '../../properties/tracking/tracker-pickers.tsx'
import { editorStore } from '../../state/editor-store.ts'
import styles from './tracking-section.module.css'

const STABILIZE_AXIS_OPTIONS = [
  { value: 'both', label: 'Both' },
  { value: 'horizontal', label: 'Horizontal' },
  { value: 'vertical', label: 'Vertical' },
] as const

interface StabilizeControlsProps {
  layerId: string
  assetId: string | null
  tracking: VideoTracking
  /** The trackers that were found on any frame; at least one. */
  solved: readonly Tracker[]
}

export function StabilizeControls({ layerId, assetId, tracking, solved }: StabilizeControlsProps) {
  const { stabilize, fps } = tracking
  const duration = useEditor(({ project }) => project.assets.find(({ id }) => id === assetId)?.duration)
  const lastFrame = duration
    ? frameCountOf({ duration, fps }) - 1
    : Math.max(...solved.map((tracker) => okTrackedFrames(tracker).at(-1)!))
  const change = (patch: Partial<StabilizeSettings>) => editorStore.getState().setStabilization(layerId, patch)
  const isEnabled = stabilize?.enabled ?? false
  const toggle = () => change({ enabled: !isEnabled, ...(!stabilize && { positionTrackerId: solved[0]!.id }) })
  return (
    <>
      <SectionRow label="Stabilize">
        <button
          type="button"
          role="checkbox"
          aria-checked={isEnabled}
          aria-label="Enable stabilization"
          className={styles.choice}
          onClick={toggle}
        >
          <CheckMark checked={isEnabled} />
        </button>
      </SectionRow>
      {stabilize?.enabled && (
        <>
          <FollowControls settings={stabilize} solved={solved} onChange={change} />
          <SectionRow label="Axes">
            <SelectMenu
              ariaLabel="Stabilization axes"
              appearance="text"
              value={stabilize.axes ?? 'both'}
              options={STABILIZE_AXIS_OPTIONS}
              onChange={(axes) => change({ axes })}
            />
          </SectionRow>
          <SectionRow label="Reference frame">
            <ScrubField
              label="Stabilization reference frame (h:mm:ss:ff)"
              value={stabilize.referenceFrame / fps}
              timecodeFps={fps}
              min={0}
              max={lastFrame / fps}
              step={1 / fps}
              perPixel={1 / fps}
              onChange={(time) => change({ referenceFrame: Math.min(lastFrame, Math.max(0, Math.round(time * fps))) })}
            />
          </SectionRow>
        </>
      )}
    </>
  )
}

interface FollowControlsProps {
  settings: StabilizeSettings
  solved: readonly Tracker[]
  onChange: (patch: Partial<StabilizeSettings>) => void
}

function FollowControls({ settings, solved, onChange }: FollowControlsProps) {
  const choiceKeys = useChoiceKeys()
  // A tracker without samples steadies nothing, so it counts as not chosen.
  const idAmongSolved = (trackerId: string | null) => solved.find(({ id }) => id === trackerId)?.id ?? ''
  const choice = {
    mode: settings.type,
    first: idAmongSolved(settings.positionTrackerId),
    second: idAmongSolved(settings.rotationTrackerId),
  }
  const choose = ({ mode, first, second }: TrackerChoice) =>
    onChange({
      type: mode,
      positionTrackerId: first || null,
      rotationTrackerId: second || null,
      scaleTrackerId: second || null,
    })
  return (
    <>
      <fieldset role="radiogroup" className={styles.follow} {...choiceKeys}>
        <legend>Follow</legend>
        {TRACKER_FOLLOW_OPTIONS.map(({ value, label }) => {
          const lacksTracker = value !== 'position' && solved.length < 2
          return (
            <button
              key={value}
              type="button"
              role="radio"
              aria-checked={value === choice.mode}
              className={styles.choice}
              disabled={lacksTracker}
              title={lacksTracker ? 'Needs at least two solved trackers' : undefined}
              onClick={() => choose(chooseFollowMode(solved, choice, value))}
            >
              <RadioDot selected={value === choice.mode} />
              {label}
            </button>
          )
        })}
      </fieldset>
      <TrackerPickers trackers={solved} choice={choice} onChange={choose} />
      {choice.mode !== 'position' && (!choice.second || choice.second === choice.first) && (
        <p className={styles.warning}>Rotation needs a second tracker different from the position tracker.</p>
      )}
    </>
  )
}
