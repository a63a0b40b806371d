import { SegmentedControl } from '../../kit/controls/segmented-control.tsx'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { editorStore } from '../../state/editor-store.ts'
import { PickButton } from '../rows/pick-button.tsx'
import { TOKEN_COLORS } from './code/token-looks.ts'
import type { FormulaPlace } from './find-formula.ts'
import styles from './formula-editor.module.css'
import type { FormulaSession } from './formula-session.ts'

/** What is read of a picked point. */
export type PickedComponent = 'whole' | 'x' | 'y'

interface PickProps {
  place: FormulaPlace
  session: FormulaSession
  component: PickedComponent
}

const FORMULA_AXIS_OPTIONS = [
  { value: 'whole', name: 'XY', color: undefined, title: 'Insert the whole value' },
  { value: 'x', name: 'X', color: TOKEN_COLORS.axisX, title: 'Insert only the X of a picked point (.x)' },
  { value: 'y', name: 'Y', color: TOKEN_COLORS.axisY, title: 'Insert only the Y of a picked point (.y)' },
] as const

function startPick({ place, session, component }: PickProps) {
  session.commit()
  editorStore.getState().startPropPick(place.layerId, place.path, place.modifierId, {
    kind: 'formula',
    insertAt: session.selection ?? undefined,
    component: component === 'whole' ? undefined : component,
  })
}

export function FormulaPickButton({ isPicking, ...pick }: PickProps & { isPicking: boolean }) {
  const isBatched = useStoreWhenOnScreen(
    ({ selectedLayerIds }) => selectedLayerIds.length > 1 && selectedLayerIds.includes(pick.place.layerId),
  )
  const title = isPicking
    ? 'Click a number, point, color, text, or checkbox property; Esc to cancel'
    : 'Pick a property to insert at the cursor'
  return (
    <PickButton
      isPicking={isPicking}
      label={
        isPicking
          ? 'Cancel picking a property'
          : 'Insert a property reference by clicking one in the timeline or this panel'
      }
      title={isBatched ? `${title}. Applies to all selected layers` : title}
      onStart={() => startPick(pick)}
      onCancel={() => editorStore.getState().cancelPropPick()}
    />
  )
}

/** Stands in the status row while a property is to be clicked. */
export function PickHint({ onChange, ...pick }: PickProps & { onChange: (component: PickedComponent) => void }) {
  const options = FORMULA_AXIS_OPTIONS.map(({ value, name, color, title }) => ({
    value,
    title,
    label: <span style={{ color: value === pick.component ? color : undefined }}>{name}</span>,
  }))
  function choose(component: PickedComponent) {
    onChange(component)
    startPick({ ...pick, component })
  }
  return (
    <>
      <span className={styles.pickHint}>Click a property</span>
      <span className={styles.axes} data-pick-option="">
        <span className={styles.axesLabel}>Read</span>
        <SegmentedControl ariaLabel="Read" value={pick.component} options={options} onChange={choose} />
      </span>
    </>
  )
}
