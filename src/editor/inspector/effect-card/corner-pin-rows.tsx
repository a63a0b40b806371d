import {
  CORNER_PIN_MODES,
  cornerPinModeOf,
  type CornerPinMode,
} from '../../../document/geometry/corner-pin-trackers.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import styles from './parameter-controls.module.css'

interface CornerPinProps {
  layerId: string
  fxId: string
  disabled: boolean
}

const MODES = CORNER_PIN_MODES.map(({ mode, label }) => ({ value: mode, label }))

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
