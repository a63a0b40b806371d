import type { ReactNode } from 'react'
import type { AnimatedProperty, Modifier } from '../../../document/records/property-types.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import type { ModifierPatch } from '../../state/actions/modifiers.ts'
import { updateModifierOnSelection } from '../../state/multi-edit/property-edits.ts'
import { modifierParamPath } from '../../state/properties/property-paths.ts'
import { AxisPairRow } from '../rows/axis-pair-row.tsx'
import { PropertyLine } from '../rows/property-line.tsx'
import { RowLine } from '../rows/row-line.tsx'
import type { PropertyRowProps } from '../rows/row-types.ts'
import { AxisLinkControl } from './axis-controls.tsx'
import { modifierSettingHelp } from './modifier-descriptions.ts'
import styles from './modifier-card.module.css'

/** What the settings in a card are told. */
export interface ModifierProps<Kind extends Modifier = Modifier> {
  layerId: string
  /** Of the property that is modified. */
  path: string
  modifier: Kind
  /** Of the property's value: 1 for a plain number, and for everything that is no number at all. */
  components: 1 | 2 | 3
}

export function updateAll({ layerId, path, modifier }: ModifierProps, patch: ModifierPatch): void {
  updateModifierOnSelection(layerId, path, modifier.id, patch)
}

type SettingRowProps = ModifierProps & { field: string } & Pick<PropertyRowProps, 'label'> & Partial<PropertyRowProps>

/** A setting that can be animated. */
export function SettingRow({ layerId, path, modifier, field, ...row }: SettingRowProps) {
  return (
    <PropertyLine
      {...row}
      layerId={layerId}
      path={modifierParamPath(path, modifier.id, field)}
      allowModifiers={false}
    />
  )
}

interface FactorRowProps extends ModifierProps {
  field: 'multiplier' | 'shift'
  label: string
  perPixel: number
  /** Each axis has a setting of its own. */
  isSplit: boolean
  animatable?: boolean
}

/** A multiplier or shift, for all axes or for each. */
export function FactorRow({ field, label, perPixel, isSplit, animatable = true, ...props }: FactorRowProps) {
  const { layerId, path, modifier, components } = props
  const pathOf = (name: string) => modifierParamPath(path, modifier.id, name)
  if (!isSplit || components === 1) {
    return <SettingRow {...props} field={field} label={label} perPixel={perPixel} animatable={animatable} />
  }
  const zField = `${field}Z`
  const shared = (modifier as unknown as Record<string, AnimatedProperty<number> | undefined>)[field]
  return (
    <AxisPairRow
      layerId={layerId}
      label={label}
      title={modifierSettingHelp(modifier.type, field)}
      xPath={pathOf(field)}
      yPath={pathOf(`${field}Y`)}
      z={
        components === 3
          ? {
              path: pathOf(zField),
              fallback: shared?.value ?? (field === 'shift' ? 0 : 1),
              create: (value) => updateAll(props, { [zField]: { value, keyframes: [] } } as ModifierPatch),
            }
          : undefined
      }
      perPixel={perPixel}
      animatable={animatable}
    />
  )
}

interface ChoiceRowProps<Value extends string> {
  label: string
  ariaLabel: string
  title: string
  value: Value
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
  before?: ReactNode
}

export function ChoiceRow<Value extends string>({ label, ariaLabel, title, before, ...menu }: ChoiceRowProps<Value>) {
  return (
    <RowLine label={label} title={title}>
      {before}
      <SelectMenu {...menu} ariaLabel={ariaLabel} className={styles.select} />
    </RowLine>
  )
}

interface WholeNumberRowProps {
  label: string
  ariaLabel: string
  title: string
  value: number
  max: number
  onChange: (value: number) => void
}

export function WholeNumberRow({ label, ariaLabel, title, value, max, onChange }: WholeNumberRowProps) {
  return (
    <RowLine label={label} title={title}>
      <ScrubField
        label={ariaLabel}
        value={value}
        min={0}
        max={max}
        perPixel={0.05}
        integer
        onChange={(next) => onChange(next)}
      />
    </RowLine>
  )
}

const AXIS_HELP = 'Choose which axes this modifier affects and whether their controls are shared or independent.'

interface AxisRowProps extends ModifierProps {
  label: string
  mode?: Modifier['axis']
  linkable?: boolean
}

export function AxisRow({ label, mode, linkable, ...props }: AxisRowProps) {
  const { modifier, components } = props
  return (
    <RowLine label="Axis" title={AXIS_HELP}>
      <AxisLinkControl
        modifier={modifier}
        mode={mode ?? modifier.axis ?? 'linked'}
        threeD={components === 3}
        label={label}
        linkable={linkable}
        onChange={(patch) => updateAll(props, patch)}
      />
    </RowLine>
  )
}
