import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { layerOpacityFraction } from '../../../rigid-bodies/force-fields.ts'
import { readForceField } from '../../../rigid-bodies/rigid-body-settings.ts'
import type { ForceFieldPatch } from '../../state/actions/rigid-body-bake.ts'
import { FIELD_DESCRIPTIONS } from '../setting-descriptions.ts'
import { MagnetFieldGroup, TurbulenceFieldGroup, VortexFieldGroup, WindFieldGroup } from './field-groups.tsx'
import styles from './panels.module.css'
import { isMixed, NumberRows, PERCENT, SelectRow, SettingsGroup } from './setting-rows.tsx'

const TYPES = [
  { value: 'none', label: 'None', Group: null },
  { value: 'wind', label: 'Wind', Group: WindFieldGroup },
  { value: 'vortex', label: 'Vortex', Group: VortexFieldGroup },
  { value: 'turbulence', label: 'Turbulence', Group: TurbulenceFieldGroup },
  { value: 'magnet', label: 'Magnet', Group: MagnetFieldGroup },
] as const

const INTENSITY = {
  ...PERCENT,
  label: 'Intensity',
  name: 'Field intensity',
  max: 500,
  title: "Multiplied by the null's opacity. 50 % at full opacity is about one gravity.",
}

interface ForceFieldPanelProps {
  comp: Composition
  layers: readonly Layer[]
  time: number
  onPatch: (patch: ForceFieldPatch) => void
}

export function ForceFieldPanel({ comp, layers, time, onPatch }: ForceFieldPanelProps) {
  const fields = layers.map(readForceField)
  const types = fields.map(({ type }) => type)
  const isOff = types[0] === 'none'
  const shared = isMixed(types) ? undefined : TYPES.find(({ value }) => value === types[0])
  const opacity = (
    <span
      className={styles.opacity}
      title="This null's opacity, which multiplies Intensity, animate the opacity to animate the field"
    >
      {`${Math.round(100 * layerOpacityFraction(comp, layers[0]!, time))}%`}
    </span>
  )
  return (
    <>
      <SettingsGroup
        title={layers.length > 1 ? `${layers.length} Force Fields` : 'Force Field'}
        dimmed={isOff}
        headerExtra={opacity}
      >
        <SelectRow
          label="Type"
          name="Force field type"
          title={shared && FIELD_DESCRIPTIONS[shared.value]}
          values={types}
          options={TYPES}
          onChange={(type) => onPatch({ type })}
        />
        <NumberRows settings={{ intensity: { ...INTENSITY, disabled: isOff } }} records={fields} onPatch={onPatch} />
      </SettingsGroup>
      {shared?.Group && (
        <SettingsGroup title={shared.label}>
          <shared.Group fields={fields} onPatch={onPatch} />
        </SettingsGroup>
      )}
    </>
  )
}
