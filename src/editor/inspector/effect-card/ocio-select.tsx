/*
 * Draws the menu for a parameter that names an entry of the project's colour configuration.
 * OcioParameter lets ParameterRow supply the value and places OcioParamSelect below the row. That
 * component loads the configuration from the project's settings, asks ocioMenu for the options and
 * writes a choice back with writeHere. While the configuration is loading or has failed, a single
 * placeholder takes the place of the options.
 */
import { useMemo } from 'react'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { colorManagementConfig } from '../../../render/compositor/color/color-configs.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { usePropertyReading } from '../../properties/rows/property-reading.ts'
import { useColorConfig } from '../../services/color-config.ts'
import { ocioMenu } from './ocio-options.ts'
import styles from './parameter-controls.module.css'
import { ParameterRow, writeHere, type ParameterProps } from './parameter-row.tsx'

/**
 * Anything that is not text counts as empty, which the menu treats as the automatic choice.
 */
const asText = (value: PropertyValue | undefined) => (typeof value === 'string' ? value : '')

/**
 * A parameter that names a colour space, display, view or look of the project's configuration. These names are long, so
 * the menu has a line of its own.
 */
export function OcioParameter(props: ParameterProps) {
  const select = (value: PropertyValue) => <OcioParamSelect {...props} stored={asText(value)} />
  // Returning null for the inline control leaves the row's own line to the label, and the menu
  // goes into the space below.
  return <ParameterRow {...props} more={{ renderControl: () => null, below: select }} />
}

function OcioParamSelect({ stored, ...props }: ParameterProps & { stored: string }) {
  const { layerId, fxId, definition, param, disabled } = props
  const settings = useEditor(({ project }) => project.colorManagement)
  // The memo keeps the same configuration object while the settings are unchanged, so a mere
  // re-render does not give the hook a new one.
  const { loaded, failure } = useColorConfig(useMemo(() => colorManagementConfig(settings), [settings]))
  // Read for each kind of parameter because hooks cannot be conditional, though only the view menu
  // makes use of it.
  const display = asText(usePropertyReading(layerId, `effects.${fxId}.display`)?.displayedValue)
  const menu = loaded
    ? ocioMenu(loaded, { effectId: definition.id, param, stored, display, settings })
    : { value: '', options: [{ value: '', label: failure ? 'Config failed to load' : 'Loading…' }] }
  // The assertion holds because menu.value is either taken from an option or empty, and each list,
  // the placeholder included, has an entry with the empty value.
  const chosen = menu.options.find(({ value }) => value === menu.value)!.label
  return (
    <SelectMenu
      {...menu}
      ariaLabel={param.name}
      title={failure ?? [chosen, param.tooltip].filter(Boolean).join('\n')}
      className={styles.wideSelect}
      menuMinWidth={240}
      searchable={param.ocio === 'colorSpace'}
      disabled={disabled || menu.options.length < 2}
      onChange={(name) => writeHere(props, name)}
    />
  )
}
