import { ICON_BUTTON_CLASS } from '../../kit/button-classes.ts'
import { usePropertyReading } from '../../properties/rows/property-reading.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import styles from './parameter-controls.module.css'
import { paramPath, writeHere, type ParameterProps } from './parameter-row.tsx'

/** `line` is that side of the icon's square. */
const EDGES = [
  { paramId: 'collideLeft', side: 'left', line: 'M2 2v10' },
  { paramId: 'collideTop', side: 'top', line: 'M2 2h10' },
  { paramId: 'collideRight', side: 'right', line: 'M12 2v10' },
  { paramId: 'collideBottom', side: 'bottom', line: 'M2 12h10' },
]

/** One line for the four edges of the composition that particles can bounce off. */
export function EdgeCollisionToggles(props: ParameterProps) {
  return (
    <RowLine label="Edges" disabled={props.disabled}>
      <span role="group" aria-label="Collide with composition edges" className={styles.edges}>
        {EDGES.map(({ paramId, ...edge }) => (
          <EdgeToggle
            key={paramId}
            {...props}
            {...edge}
            param={props.definition.params.find(({ id }) => id === paramId)!}
          />
        ))}
      </span>
    </RowLine>
  )
}

function EdgeToggle({ side, line, ...props }: ParameterProps & { side: string; line: string }) {
  const isOn = Number(usePropertyReading(props.layerId, paramPath(props))?.rawValue) > 0.5
  return (
    <button
      type="button"
      className={ICON_BUTTON_CLASS}
      aria-label={`Collide with ${side} edge`}
      aria-pressed={isOn}
      title={props.param.tooltip}
      disabled={props.disabled}
      onClick={() => writeHere(props, isOn ? 0 : 1)}
    >
      <svg aria-hidden viewBox="0 0 14 14" fill="none" stroke="currentColor">
        <rect x={2.5} y={2.5} width={9} height={9} opacity={0.45} />
        <path d={line} strokeWidth={2} strokeLinecap="round" />
      </svg>
    </button>
  )
}
