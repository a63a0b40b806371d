import { useEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type MouseEvent } from 'react'
import { hasStaleSamples, okTrackedFrames } from '../../../document/evaluation/tracker-samples.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { LabelColorPopup } from '../../kit/label-color/label-color-popup.tsx'
import { LIST_ROW_CLASS, rowHighlightClass } from '../../kit/panel/panel-classes.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import { TrackerColorIcon } from '../../properties/tracking/tracker-color-icon.tsx'
import { trackerLabelColor } from '../../state/label-colors.ts'
import { useSession, useTracking } from '../session/session-context.ts'
import { beginRename, clickTracker, colorTracker, endRename, selectTrackers } from '../session/tracker-commands.ts'
import { isReady, type TrackingState } from '../session/tracking-state.ts'
import styles from './trackers.module.css'

const keepFromRow = (event: MouseEvent) => event.stopPropagation()

export function TrackerListRow({ tracker }: { tracker: Tracker }) {
  const { id, name } = tracker
  const session = useSession()
  const rowRef = useRef<HTMLDivElement>(null)
  const isSelected = useTracking((state) => state.selectedTrackerIds.includes(id))
  const isOnlySelected = useTracking((state) => state.selectedTrackerIds.join() === id)
  const isDisabled = !useTracking(isReady)
  const renaming = useTracking((state) => (state.renaming?.ids.includes(id) ? state.renaming : null))
  const frames = okTrackedFrames(tracker).length
  useEffect(() => {
    if (isOnlySelected) rowRef.current!.scrollIntoView({ block: 'nearest' })
  }, [isOnlySelected])

  function click(event: MouseEvent) {
    // A plain click keeps a selection of several, so that a double click renames them all.
    const hasModifier = event.shiftKey || event.ctrlKey || event.metaKey
    if (!isDisabled && (!isSelected || hasModifier)) clickTracker(session, id, event)
  }
  function selectByKey({ key, target, currentTarget }: KeyboardEvent) {
    if (key === 'Enter' && target === currentTarget && !isDisabled) selectTrackers(session, [id])
  }

  return (
    <div
      ref={rowRef}
      role="treeitem"
      tabIndex={0}
      aria-selected={isSelected}
      aria-label={`Tracker ${name}, ${frames} frames tracked`}
      className={classNames(LIST_ROW_CLASS, rowHighlightClass(isSelected), styles.row)}
      onClick={click}
      onDoubleClick={() => !isDisabled && beginRename(session, tracker)}
      onKeyDown={selectByKey}
    >
      <ColorTag tracker={tracker} isDisabled={isDisabled} />
      <span role="img" aria-label="Tracker" title="Tracker" className={styles.icon}>
        <TrackerColorIcon tracker={tracker} />
      </span>
      {renaming ? (
        <NameField renaming={renaming} hasFocus={renaming.focusId === id} />
      ) : (
        <span className={styles.name}>{name}</span>
      )}
      {hasStaleSamples(tracker) ? (
        <span className={styles.stale} title="Tracked data is stale, the region changed since it was analyzed">
          stale
        </span>
      ) : (
        <span className={styles.count} title="Frames tracked">
          {frames > 0 ? `${frames}f` : '—'}
        </span>
      )}
    </div>
  )
}

function ColorTag({ tracker, isDisabled }: { tracker: Tracker; isDisabled: boolean }) {
  const session = useSession()
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  const color = trackerLabelColor(tracker)
  return (
    <span className={styles.icon} onClick={keepFromRow} onDoubleClick={keepFromRow}>
      <button
        type="button"
        className={styles.colorTag}
        style={{ background: color }}
        aria-label={`Color tag for ${tracker.name}`}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        disabled={isDisabled}
        onClick={(event) => setAnchor(event.currentTarget.getBoundingClientRect())}
      />
      {anchor && (
        <LabelColorPopup
          layerId={session.layerId}
          ariaLabel="Tracker color"
          current={color}
          anchor={anchor}
          onClose={() => setAnchor(null)}
          onPick={(picked) => colorTracker(session, tracker.id, picked)}
        />
      )}
    </span>
  )
}

function NameField({ renaming, hasFocus }: { renaming: NonNullable<TrackingState['renaming']>; hasFocus: boolean }) {
  const session = useSession()
  function takeKey(event: KeyboardEvent<HTMLElement>) {
    if (isComposingKey(event.nativeEvent) || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    const row = event.currentTarget.parentElement
    endRename(session, event.key === 'Enter')
    row?.focus()
  }
  function leave(event: FocusEvent) {
    if (!event.relatedTarget?.classList.contains(styles.nameField!)) endRename(session, true)
    if (isOnlyAsked(event)) session.store.set({ renaming })
  }
  return (
    <input
      className={styles.nameField}
      aria-label="Tracker name"
      maxLength={64}
      value={renaming.name}
      autoFocus={hasFocus}
      onFocus={(event) => event.target.select()}
      onChange={(event) => session.store.set({ renaming: { ...renaming, name: event.target.value } })}
      onKeyDown={takeKey}
      onBlur={leave}
      onClick={keepFromRow}
      onDoubleClick={keepFromRow}
    />
  )
}
