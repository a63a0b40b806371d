import { FileClock, RotateCw, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createStore } from '../../../base/observable-store.ts'
import type { RecentProject } from '../../../bridge/desktop-bridge.ts'
import { useStore } from '../../kit/use-store.ts'
import { invokeCommand } from '../../commands/command-handlers.ts'
import { errorMessageOf, showErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { FileSubmenu, useLeaveSubmenu } from './file-submenu.tsx'
import { MenuEntry, MenuSeparator } from './menu-entry.tsx'
import { closeTitleBarPopup } from '../../services/title-bar-popup-store.ts'
import styles from './title-bar.module.css'

/** The last list stays, so that it shows at once while the next one is fetched. */
const recent = createStore<{ projects: readonly RecentProject[] | null; hasFailed: boolean }>({
  projects: null,
  hasFailed: false,
})

async function fetchProjects() {
  try {
    const projects = (await globalThis.quorvel?.listRecentProjects()) ?? []
    recent.set({ projects, hasFailed: false })
  } catch {
    recent.set({ hasFailed: true })
  }
}

/** Part of the open File menu, whether or not it is open itself. */
export function OpenRecentSubmenu() {
  useEffect(() => {
    if (!globalThis.quorvel) return
    void fetchProjects()
    return globalThis.quorvel.onRecentProjectsChanged((projects) => recent.set({ projects, hasFailed: false }))
  }, [])
  return (
    <FileSubmenu label="Open Recent" icon={<FileClock />} className={styles.recentProjects}>
      {globalThis.quorvel ? <RecentProjects /> : <NoRecentProjects />}
    </FileSubmenu>
  )
}

function NoRecentProjects() {
  return (
    <>
      <p className={styles.menuNote}>
        Recent files are available in the desktop app. In a browser, choose a project with Open.
      </p>
      <MenuSeparator />
      <MenuEntry
        label="Open Project…"
        onChoose={() => {
          closeTitleBarPopup()
          invokeCommand('file.open')
        }}
      />
    </>
  )
}

function RecentProjects() {
  const { projects, hasFailed } = useStore(recent)
  return (
    <>
      {hasFailed ? (
        <>
          <p className={styles.menuNote} role="status">
            Could not load recent projects.
          </p>
          <MenuEntry label="Retry" icon={<RotateCw />} onChoose={() => void fetchProjects()} />
        </>
      ) : !projects ? (
        <p className={styles.menuNote} role="status">
          Loading recent projects…
        </p>
      ) : projects.length ? (
        projects.map((project) => <ProjectEntry key={project.path} project={project} />)
      ) : (
        <MenuEntry label="No recent projects" disabled onChoose={() => {}} />
      )}
      <MenuSeparator />
      <ClearRecent isEmpty={!projects?.length} />
    </>
  )
}

function ProjectEntry({ project: { name, path } }: { project: RecentProject }) {
  async function open() {
    closeTitleBarPopup()
    try {
      await globalThis.quorvel?.openRecentProject(path)
    } catch (error) {
      showErrorDialog('Could not open project', errorMessageOf(error, 'The project could not be opened.'))
    }
  }
  const label = (
    <>
      <span className={styles.projectName}>{name}</span>
      <span className={styles.projectPath}>{path}</span>
    </>
  )
  return <MenuEntry label={label} title={path} onChoose={() => void open()} />
}

function ClearRecent({ isEmpty }: { isEmpty: boolean }) {
  const [isClearing, setClearing] = useState(false)
  const leaveSubmenu = useLeaveSubmenu()
  async function clear() {
    setClearing(true)
    try {
      await globalThis.quorvel?.clearRecentProjects()
      recent.set({ projects: [] })
      leaveSubmenu()
    } catch (error) {
      closeTitleBarPopup()
      showErrorDialog('Could not clear recent projects', errorMessageOf(error, 'Please try again.'))
    }
    setClearing(false)
  }
  return (
    <MenuEntry
      label={isClearing ? 'Clearing…' : 'Clear Recent'}
      icon={<Trash2 />}
      disabled={isEmpty || isClearing}
      onChoose={() => void clear()}
    />
  )
}
