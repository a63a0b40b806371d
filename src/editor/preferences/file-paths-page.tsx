import { FolderOpen } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
import { typedFolderPath } from '../../media/asset-store/desktop-paths.ts'
import {
  getPresetsDir,
  getRenderDir,
  getSnapshotDir,
  getSnapshotDirHandle,
  setPresetsDir,
  setRenderDir,
  setSnapshotDir,
  setSnapshotDirHandle,
} from '../../preview/performance-settings.ts'
import { classNames } from '../kit/class-names.ts'
import {
  SETTINGS_BUTTON_CLASS,
  SETTINGS_INPUT_CLASS,
  SettingsPage,
  SettingsRow,
  SettingsSection,
} from '../kit/settings/settings-form.tsx'
import { desktopChooseDirectory } from '../services/desktop/choose-directory.ts'
import styles from './pages.module.css'
import { pickPageFolder } from '../services/desktop/page-folder-picker.ts'

export function FilePathsPage() {
  return (
    <SettingsPage>
      <SettingsSection title="Default Folders">
        <FolderField
          label="Renders"
          description="Used when the Render window has no recent folder."
          placeholder="System default"
          ariaLabel="Default folder for renders"
          read={getRenderDir}
          onChange={setRenderDir}
          onBrowse={() => desktopChooseDirectory('render-dir')}
        />
        <FolderField
          label="Effect presets"
          description="Presets are saved here and listed in the Effects panel."
          placeholder="Ask each time"
          ariaLabel="Folder for effect presets"
          read={getPresetsDir}
          onChange={setPresetsDir}
          onBrowse={() => desktopChooseDirectory('presets-dir')}
        />
        <FolderField
          label="Saved frames"
          description="Where “Save frame as PNG” puts images."
          placeholder="Ask each time"
          ariaLabel="Default folder for saved frames"
          read={getSnapshotDir}
          onChange={changeSnapshotDir}
          onBrowse={browseForSnapshots}
        />
      </SettingsSection>
    </SettingsPage>
  )
}

/** A folder that was picked in the page counts only while the field shows its name. */
function changeSnapshotDir(text: string) {
  if (text.trim() !== getSnapshotDirHandle()?.name) setSnapshotDirHandle(null)
  setSnapshotDir(text)
}

/** Without the host a folder has no path: it is held for this run, and shown by its name. */
async function browseForSnapshots(): Promise<string | null> {
  if (globalThis.quorvel) return desktopChooseDirectory('snapshot-dir')
  const folder = await pickPageFolder('quorvel-snapshots')
  if (folder) setSnapshotDirHandle(folder)
  return folder?.name ?? null
}

interface FolderFieldProps {
  label: string
  description: string
  placeholder: string
  ariaLabel: string
  read: () => string
  onChange: (folder: string) => void
  /** Answers null when the user chose none. */
  onBrowse: () => Promise<string | null>
}

/** Stores what is typed when the field is left: the host reads the folder for presets at once. */
function FolderField({ label, description, placeholder, ariaLabel, read, onChange, onBrowse }: FolderFieldProps) {
  const [text, setText] = useState(read)
  const [isRefused, setRefused] = useState(false)

  function store(typed: string | null): boolean {
    if (typed === null) return true
    const bridge = globalThis.quorvel
    const folder = bridge && typed.trim() ? typedFolderPath(typed, bridge) : typed.trim()
    setText(folder ?? typed)
    setRefused(folder === null)
    if (folder !== null && folder !== read()) onChange(folder)
    return folder !== null
  }
  // A field that goes with its window isn't left.
  const storeLast = useEffectEvent(() => store(text))
  useEffect(() => () => void storeLast(), [])

  function storeOnEnter(event: KeyboardEvent) {
    // The window would close over the message.
    if (event.key === 'Enter' && !store(text)) event.preventDefault()
  }

  const refusal = (
    <span role="alert" className={styles.refusal}>
      Type the whole path of a folder, or choose one with Browse.
    </span>
  )
  return (
    <SettingsRow label={label} description={isRefused ? refusal : description} stacked>
      <input
        type="text"
        className={classNames(SETTINGS_INPUT_CLASS, styles.grow)}
        value={text}
        placeholder={placeholder}
        aria-label={ariaLabel}
        aria-invalid={isRefused}
        autoComplete="off"
        spellCheck={false}
        onChange={(event) => setText(event.target.value)}
        onBlur={() => store(text)}
        onKeyDown={storeOnEnter}
      />
      <button type="button" className={SETTINGS_BUTTON_CLASS} onClick={() => void onBrowse().then(store)}>
        <FolderOpen aria-hidden />
        Browse…
      </button>
    </SettingsRow>
  )
}
