import type { ColorManagementSettings } from '../../../document/records/document-types.ts'
import type { LoadedColorConfig } from '../../../render/compositor/color/color-configs.ts'
import { SelectMenu, type SelectMenuProps } from '../../kit/select-menu/select-menu.tsx'
import { SettingsRow, SettingsSection } from '../../kit/settings/settings-form.tsx'
import { editorStore } from '../../state/editor-store.ts'
import { colorSpaceOptions } from '../../services/color-config.ts'
import { viewOnDisplay } from './color-choices.ts'
import styles from './color-management.module.css'

const AUTO = '__auto__'

interface PipelineSectionsProps {
  settings: ColorManagementSettings
  loaded: LoadedColorConfig | undefined
  /** Stands for an empty value while the configuration isn't there. */
  placeholder: string
  disabled: boolean
}

function changeSettings(change: Partial<ColorManagementSettings>) {
  const { project, setColorManagement } = editorStore.getState()
  if (!project.colorManagement) return
  const changed = { ...project.colorManagement, ...change }
  for (const field of ['look', 'authoringSpace'] as const) if (changed[field] === AUTO) delete changed[field]
  setColorManagement(changed)
}

const named = (names: readonly string[] = []) => names.map((name) => ({ value: name, label: name }))

export function PipelineSections({ settings, loaded, placeholder, disabled }: PipelineSectionsProps) {
  const info = loaded?.info
  const { workingSpace, authoringSpace = AUTO, display, view, look = AUTO } = settings
  const shared = { disabled, placeholder: loaded ? '' : placeholder }
  const working = loaded
    ? colorSpaceOptions(loaded, (encoding, family) => encoding !== 'data' && family !== 'Display')
    : []
  const authored = loaded ? colorSpaceOptions(loaded, (encoding) => encoding !== 'data') : []
  const auto = { value: AUTO, label: `Auto (${info?.roles['color_picking'] ?? 'color_picking'})` }
  const plainView = info?.views[display]?.find((name) => /un-?tone/i.test(name))
  const viewHint =
    plainView && plainView !== view
      ? `This view shows white as gray, to leave room for brighter light. ${plainView} shows colors as they are.`
      : undefined
  const changeDisplay = (name: string) =>
    info && changeSettings({ display: name, view: viewOnDisplay(info, name, view) })
  return (
    <>
      <SettingsSection title="Pipeline">
        <ChoiceRow
          {...shared}
          searchable
          label="Working space"
          ariaLabel="Working color space"
          value={workingSpace}
          options={working}
          onChange={(name) => changeSettings({ workingSpace: name })}
        />
        <ChoiceRow
          {...shared}
          searchable
          label="Authored colors"
          ariaLabel="Authored color space"
          value={authoringSpace}
          options={[auto, ...authored]}
          onChange={(name) => changeSettings({ authoringSpace: name })}
        />
      </SettingsSection>
      <SettingsSection title="Viewer and Output" description={viewHint}>
        <ChoiceRow
          {...shared}
          label="Display"
          ariaLabel="Display"
          value={display}
          options={named(info?.displays)}
          onChange={changeDisplay}
        />
        <ChoiceRow
          {...shared}
          label="View"
          ariaLabel="View transform"
          value={view}
          options={named(info?.views[display])}
          onChange={(name) => changeSettings({ view: name })}
        />
        <ChoiceRow
          {...shared}
          label="Look"
          ariaLabel="Look"
          value={look}
          options={[{ value: AUTO, label: 'None' }, ...named(info?.looks)]}
          disabled={disabled || !info?.looks.length}
          onChange={(name) => changeSettings({ look: name })}
        />
      </SettingsSection>
    </>
  )
}

/** Shows the project's value also when the configuration doesn't offer it. */
function ChoiceRow({
  label,
  placeholder,
  onChange,
  ...select
}: SelectMenuProps & { label: string; placeholder: string }) {
  const { value, options } = select
  const isOffered = options.some((option) => option.value === value)
  return (
    <SettingsRow label={label}>
      <SelectMenu
        {...select}
        className={styles.choice}
        menuMinWidth={340}
        buttonLabel={isOffered ? undefined : value || placeholder}
        onChange={(chosen) => chosen !== value && onChange(chosen)}
      />
    </SettingsRow>
  )
}
