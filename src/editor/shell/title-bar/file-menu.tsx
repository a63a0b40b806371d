import {
  ArrowDownToLine,
  ArrowUpFromLine,
  Clapperboard,
  FileInput,
  FilePlus2,
  Film,
  FolderOpen,
  History,
  Info,
  Package,
  Palette,
  Save,
  SavePen,
  SavePlus,
  Settings,
  SlidersHorizontal,
  Video,
  type LucideIcon,
} from 'lucide-react'
import { flushSync } from 'react-dom'
import { APP_NAME } from '../../../bridge/app-config.ts'
import { useStore } from '../../kit/use-store.ts'
import { firePageEvent, firePageEventWhenHeard } from '../../kit/page-events.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { invokeCommand } from '../../commands/command-handlers.ts'
import type { ShortcutCommandId } from '../../commands/shortcut-commands.ts'
import { SavedFileStore } from '../../services/feedback/saved-file.ts'
import { useRestorableSession } from '../../services/session/open-project.ts'
import { CacheMeters } from './cache-meters.tsx'
import { FileSubmenu, SubmenuProvider } from './file-submenu.tsx'
import { MenuEntry, MenuSeparator } from './menu-entry.tsx'
import { OpenRecentSubmenu } from './open-recent-submenu.tsx'
import { closeTitleBarPopup, openTitleBarPopup, TitleBarPopup } from '../../services/title-bar-popup-store.ts'
import { TitleBarPopupPanel } from './title-bar-popup.tsx'
import styles from './title-bar.module.css'
import { WindowSubmenu } from './window-submenu.tsx'

/** The product's mark, which holds the menu of everything that isn't a tool. */
export function FileMenuButton() {
  const isOpen = useStore(TitleBarPopup, ({ open }) => open === 'file')
  return (
    <span className={styles.popupOwner}>
      <button
        type="button"
        className={styles.fileButton}
        aria-label="File menu"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        title="File"
        onClick={() => (isOpen ? closeTitleBarPopup() : openTitleBarPopup('file'))}
      >
        <span className={styles.mark} aria-hidden />
      </button>
      {isOpen && <FileMenu />}
    </span>
  )
}

interface EntryProps {
  label: string
  icon: LucideIcon
  disabled?: boolean
}

function Entry({
  label,
  icon: Icon,
  disabled,
  command,
  run,
}: EntryProps & { command?: ShortcutCommandId; run: () => void }) {
  const choose = () => {
    closeTitleBarPopup()
    run()
  }
  return <MenuEntry label={label} icon={<Icon />} command={command} disabled={disabled} onChoose={choose} />
}

function Command({ id, hasKeys = true, ...entry }: EntryProps & { id: string; hasKeys?: boolean }) {
  return <Entry {...entry} command={hasKeys ? (id as ShortcutCommandId) : undefined} run={() => invokeCommand(id)} />
}

function OpenWindow({ event, ...entry }: EntryProps & { event: WindowEvent }) {
  return <Entry {...entry} run={() => firePageEvent(event, undefined)} />
}

type WindowEvent = 'quorvel:open-preferences' | 'quorvel:open-color-management' | 'quorvel:open-about'

/** The project panel has the file picker, and opens it once it is there. */
function importInto(projectOnly: boolean) {
  flushSync(() => DockStore.openPanel('project'))
  firePageEventWhenHeard('quorvel:open-import', { projectOnly })
}

function FileMenu() {
  const { available: hasSession } = useRestorableSession()
  const hasFile = useStore(SavedFileStore, ({ fileName }) => fileName !== null)
  return (
    <TitleBarPopupPanel role="menu" label="File" className={styles.fileMenu}>
      <SubmenuProvider>
        <Command id="file.new" label="New" icon={FilePlus2} />
        <MenuSeparator />
        <Command id="file.open" label="Open" icon={FolderOpen} />
        <OpenRecentSubmenu />
        <Command
          id="file.restoreSession"
          hasKeys={false}
          label="Restore Last Session"
          icon={History}
          disabled={!hasSession}
        />
        <MenuSeparator />
        <Command id="file.save" label="Save" icon={Save} />
        <Command id="file.saveAs" label="Save As" icon={SavePen} />
        <Command id="file.saveIncrement" label="Save Increment" icon={SavePlus} disabled={!hasFile} />
        <MenuSeparator />

        <FileSubmenu label="Import" icon={<ArrowDownToLine />}>
          <Entry label="Media" icon={Clapperboard} run={() => importInto(false)} />
          <Entry label="Qvel Project" icon={FileInput} run={() => importInto(true)} />
          <Command id="file.importCameraData" hasKeys={false} label="Camera Data" icon={Video} />
        </FileSubmenu>
        <FileSubmenu label="Export" icon={<ArrowUpFromLine />}>
          <Command id="file.export" label="Render" icon={Film} />
          <Command id="file.packProject" hasKeys={false} label="Pack Project" icon={Package} />
          <Command id="file.exportCameraData" hasKeys={false} label="Camera Data" icon={Video} />
        </FileSubmenu>
        <WindowSubmenu />

        <FileSubmenu label="Settings" icon={<Settings />}>
          <OpenWindow event="quorvel:open-preferences" label="Preferences" icon={SlidersHorizontal} />
          <OpenWindow event="quorvel:open-color-management" label="Color Management" icon={Palette} />
        </FileSubmenu>
        <OpenWindow event="quorvel:open-about" label={`About ${APP_NAME}`} icon={Info} />
        <MenuSeparator />
        <CacheMeters />
      </SubmenuProvider>
    </TitleBarPopupPanel>
  )
}
