import { FilePlus2, Folder, Gauge, Keyboard, SlidersHorizontal } from 'lucide-react'
import type { ComponentType } from 'react'
import { FilePathsPage } from './file-paths-page.tsx'
import { GeneralPreferencesPage } from './general-page.tsx'
import { KeyboardShortcutsPage } from './keyboard-shortcuts-page.tsx'
import { McpServerIcon } from './mcp-server-icon.tsx'
import { McpSettingsPage } from './mcp-page.tsx'
import { PerformancePreferencesPage } from './performance-page.tsx'
import { ProjectDefaultsPage } from './project-defaults-page.tsx'

export interface PreferencePage {
  id: string
  /** In the list of pages. */
  label: string
  /** In the header, when it isn't the label. */
  title?: string
  subtitle?: string
  icon: ComponentType<{ 'aria-hidden': boolean }>
  /** Made each time the page is shown, so that it reads its values afresh. */
  body: ComponentType
}

/** In the order of the list; one entry a page. */
export const PREFERENCE_PAGES: readonly PreferencePage[] = [
  {
    id: 'general',
    label: 'General',
    subtitle: 'Interface, tools, and theme.',
    icon: SlidersHorizontal,
    body: GeneralPreferencesPage,
  },
  { id: 'defaults', label: 'Project Defaults', icon: FilePlus2, body: ProjectDefaultsPage },
  {
    id: 'shortcuts',
    label: 'Shortcuts',
    title: 'Keyboard Shortcuts',
    subtitle: 'Customize commands to match your workflow.',
    icon: Keyboard,
    body: KeyboardShortcutsPage,
  },
  {
    id: 'performance',
    label: 'Performance',
    subtitle: 'Preview speed and GPU memory.',
    icon: Gauge,
    body: PerformancePreferencesPage,
  },
  { id: 'files', label: 'File Paths', subtitle: 'Default folders for saving.', icon: Folder, body: FilePathsPage },
  {
    id: 'mcp',
    label: 'MCP Server',
    subtitle: 'Let AI agents control Quorvel.',
    icon: McpServerIcon,
    body: McpSettingsPage,
  },
]

const PREFERENCE_PAGE_ALIASES: ReadonlyMap<string, string> = new Map([
  ['appearance', 'general'],
  ['tools', 'general'],
])

export function findPreferencePage(tab = ''): PreferencePage | undefined {
  const wanted = PREFERENCE_PAGE_ALIASES.get(tab) ?? tab
  return PREFERENCE_PAGES.find(({ id }) => id === wanted)
}
