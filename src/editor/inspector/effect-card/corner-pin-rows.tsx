import {
  availableCornerTrackers,
  CORNER_PIN_CORNERS,
  cornerPinModeOf,
  cornerPinTrackingOf,
  trackableLayers,
  type CornerPinMode,
} from '../../../document/geometry/corner-pin-trackers.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { RowLine } from '../rows/row-line.tsx'
import { useSearchMatch } from '../rows/property-search.ts'
import styles from './parameter-controls.module.css'

interface CornerPinProps {
  layerId: string
  fxId: string
  disabled: boolean
}

const MODES = [
  { value: 'manual', label: 'Manual' },
  { value: 'tracker', label: 'Video Tracker' },
] as const

const MODE_HELP =
  'Selects manual corner positions or positions driven by video motion trackers. Each mode retains its own settings.'

export function useCornerPinMode(layerId: string, fxId: string): CornerPinMode | null {
  return useStoreWhenOnScreen(({ project }) => {
    const effect = findActiveLayer(project, layerId)?.effects.find(({ id }) => id === fxId)
    return effect?.effectId === 'corner-pin' ? cornerPinModeOf(effect) : null
  })
}

export function CornerPinModeRow({ layerId, fxId, disabled, mode }: CornerPinProps & { mode: CornerPinMode }) {
  if (!useSearchMatch('Mode')) return null
  return (
    <RowLine label="Mode" title={MODE_HELP} disabled={disabled}>
      <SelectMenu
        value={mode}
        options={MODES}
        ariaLabel="Corner Pin mode"
        disabled={disabled}
        className={styles.select}
        onChange={(next) => editorStore.getState().setCornerPinMode(layerId, fxId, next)}
      />
    </RowLine>
  )
}

/** Plain: the tracked layer, and a tracker for each corner. */
export function CornerPinTrackerRows({ layerId, fxId, disabled }: CornerPinProps) {
  const comp = useStoreWhenOnScreen(({ project }) => getActiveComp(project))
  const effect = comp?.layers.find(({ id }) => id === layerId)?.effects.find(({ id }) => id === fxId)
  if (!comp || !effect) return null
  const { setCornerPinTrackerLayer, setCornerPinTracker } = editorStore.getState()
  const { layerId: trackedId, corners } = cornerPinTrackingOf(effect)
  const tracked = comp.layers.find(({ id }) => id === trackedId)
  const choice = (
    label: string,
    value: string | null | undefined,
    options: readonly { id: string; name: string }[],
    choose: (id: string | null) => void,
  ) => (
    <RowLine key={label} label={label} disabled={disabled}>
      <SelectMenu
        value={value ?? ''}
        options={[{ value: '', label: 'None' }, ...options.map(({ id, name }) => ({ value: id, label: name }))]}
        ariaLabel={label}
        disabled={disabled || options.length === 0}
        className={styles.select}
        onChange={(id) => choose(id || null)}
      />
    </RowLine>
  )
  return (
    <>
      {choice('Video layer', trackedId, trackableLayers(comp, layerId), (id) =>
        setCornerPinTrackerLayer(layerId, fxId, id),
      )}
      {CORNER_PIN_CORNERS.map((corner) => {
        const trackers = tracked ? availableCornerTrackers(tracked, effect, corner.id) : []
        const write = (id: string | null) => setCornerPinTracker(layerId, fxId, corner.id, id)
        return choice(`${corner.name} tracker`, corners[corner.id], trackers, write)
      })}
    </>
  )
}
