import { SquaresExclude, SquaresIntersect, SquaresSubtract, SquaresUnite, Ungroup } from 'lucide-react'
import { ICON_BUTTON_CLASS } from '../../kit/button-classes.ts'
import { useEditor } from '../../kit/use-editor.ts'
import {
  BOOLEAN_OPERATIONS,
  runBooleanOperation,
  splitLayerIntoObjects,
} from '../../commands/paths/boolean-commands.ts'
import styles from './boolean-section.module.css'
import { selectedPathLayers } from '../../commands/paths/path-operands.ts'

const ICONS = { union: SquaresUnite, subtract: SquaresSubtract, intersect: SquaresIntersect, exclude: SquaresExclude }

/** Combines the selected shapes and texts, or takes one of them apart. */
export function BooleanSection() {
  const count = useEditor((state) => selectedPathLayers(state).length)
  return (
    <div className={styles.buttons}>
      {BOOLEAN_OPERATIONS.map((operation) => {
        const { id, label, leastOperands } = operation
        const Icon = ICONS[id]
        return (
          <button
            key={id}
            type="button"
            className={ICON_BUTTON_CLASS}
            title={label}
            aria-label={label}
            disabled={count < leastOperands}
            onClick={() => void runBooleanOperation(operation)}
          >
            <Icon />
          </button>
        )
      })}
      <button
        type="button"
        className={ICON_BUTTON_CLASS}
        title="Split into Objects"
        aria-label="Split into Objects"
        disabled={count !== 1}
        onClick={() => void splitLayerIntoObjects()}
      >
        <Ungroup />
      </button>
    </div>
  )
}
