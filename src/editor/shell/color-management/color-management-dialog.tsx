import { FileCode, FolderOpen } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ColorConfigRef } from '../../../document/records/document-types.ts'
import {
  colorManagementConfig,
  loadColorConfig,
  ocioConfigKey,
} from '../../../render/compositor/color/color-configs.ts'
import { defaultColorManagementSettings } from '../../../render/compositor/color/color-space-names.ts'
import { onPageEvent } from '../../kit/page-events.ts'
import { pickFiles, pickFilesOfFolder } from '../../kit/pick-files.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import {
  SETTINGS_BUTTON_CLASS,
  SettingsCheckbox,
  SettingsRow,
  SettingsSection,
} from '../../kit/settings/settings-form.tsx'
import { useEditor } from '../../kit/use-editor.ts'
import { DialogHeader, ModalDialog } from '../../kit/windows/modal-dialog.tsx'
import { editorStore } from '../../state/editor-store.ts'
import { adaptColorSettings, configOptions, CUSTOM_CONFIG, pipelineFailure } from './color-choices.ts'
import styles from './color-management.module.css'
import { PipelineSections } from './pipeline-sections.tsx'
import { readOcioConfigFolder } from './read-ocio-config-folder.ts'
import { useBuiltinConfigs } from './use-builtin-configs.ts'
import { failureText, useColorConfig } from '../../services/color-config.ts'

/** The project's colour management. Every change goes into the project at once, and can be undone. */
export function ColorManagementDialog() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => onPageEvent('quorvel:open-color-management', () => setOpen(true)), [])
  if (!isOpen) return null
  const close = () => setOpen(false)
  return (
    <ModalDialog label="Color Management" className={styles.dialog} onClose={close}>
      <DialogHeader closeLabel="Close color management" onClose={close}>
        <h2>Color Management</h2>
      </DialogHeader>
      <ColorManagementPanel />
    </ModalDialog>
  )
}

async function applyConfig(reading: ColorConfigRef | Promise<ColorConfigRef>) {
  const { id } = editorStore.getState().project
  const config = await reading
  const loaded = await loadColorConfig(config)
  const { project, setColorManagement } = editorStore.getState()
  if (project.id === id) setColorManagement(adaptColorSettings(loaded, config, project.colorManagement))
}

function ColorManagementPanel() {
  const settings = useEditor(({ project }) => project.colorManagement)
  const config = colorManagementConfig(settings)
  const { loaded, failure } = useColorConfig(config)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isOn = settings?.enabled ?? false
  const shown = settings ?? (loaded && defaultColorManagementSettings(loaded.info, config))
  const problem = error ?? failure ?? (isOn && settings && loaded ? pipelineFailure(loaded, settings) : null)

  function apply(reading: ColorConfigRef | Promise<ColorConfigRef>) {
    setBusy(true)
    setError(null)
    void applyConfig(reading)
      .catch((reason: unknown) => setError(failureText(reason)))
      .finally(() => setBusy(false))
  }
  function switchTo(enabled: boolean) {
    if (settings && (loaded || !enabled)) editorStore.getState().setColorManagement({ ...settings, enabled })
    else if (enabled) apply(config)
  }
  return (
    <div className={styles.body}>
      <SettingsSection>
        <SettingsRow label="OpenColorIO">
          <SettingsCheckbox label="Enable OCIO color management" checked={isOn} disabled={isBusy} onChange={switchTo} />
        </SettingsRow>
      </SettingsSection>
      <ConfigSection config={config} disabled={isBusy || !isOn} onChoose={apply} />
      {problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
      <PipelineSections
        settings={shown ?? { enabled: false, config, workingSpace: '', display: '', view: '' }}
        loaded={loaded}
        placeholder={failure ? 'Unavailable' : 'Loading…'}
        disabled={isBusy || !isOn || !loaded}
      />
      {loaded && <p className={styles.version}>OpenColorIO {loaded.info.ocioVersion}</p>}
    </div>
  )
}

interface ConfigSectionProps {
  config: ColorConfigRef
  disabled: boolean
  onChoose: (reading: ColorConfigRef | Promise<ColorConfigRef>) => void
}

function ConfigSection({ config, disabled, onChoose }: ConfigSectionProps) {
  const builtin = useBuiltinConfigs()
  const importFiles = (files: File[]) => onChoose(readOcioConfigFolder(files))
  const value = config.kind === 'custom' ? CUSTOM_CONFIG : ocioConfigKey(config)
  const options = configOptions(builtin, config)
  const imports = (
    <span className={styles.imports}>
      <button
        type="button"
        className={SETTINGS_BUTTON_CLASS}
        disabled={disabled}
        onClick={() => pickFilesOfFolder(importFiles)}
      >
        <FolderOpen aria-hidden />
        Folder
      </button>
      <button
        type="button"
        className={SETTINGS_BUTTON_CLASS}
        disabled={disabled}
        onClick={() => pickFiles('.ocio', false, importFiles)}
      >
        <FileCode aria-hidden />
        .ocio
      </button>
    </span>
  )
  return (
    <SettingsSection title="Config" action={imports}>
      <SettingsRow label="Configuration" stacked>
        <SelectMenu
          className={styles.config}
          menuMinWidth={520}
          ariaLabel="OCIO configuration"
          value={value}
          options={options}
          buttonLabel={options.some((option) => option.value === value) ? undefined : value}
          disabled={disabled}
          onChange={(name) => name !== value && onChoose({ kind: 'builtin', name })}
        />
      </SettingsRow>
    </SettingsSection>
  )
}
