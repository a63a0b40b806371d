import { Download, FilePlus2, Film, FolderOpen, type LucideIcon, Save, SaveAll, Settings2 } from 'lucide-react'
import { invokeCommand, isCommandAvailable } from '../command-handlers.ts'
import type { CommandRecord, ConsoleEntry } from './command-record.ts'

/** What they do belongs to the title bar, which also has them in its menu. */
const inConsole = (id: string, name: string, icon: LucideIcon): ConsoleEntry => ({
  ...{ name, icon, category: 'File' },
  isEnabled: () => isCommandAvailable(id),
  run: () => invokeCommand(id),
})

export const FILE_COMMANDS = [
  {
    id: 'file.new',
    name: 'New project',
    keys: 'Mod+Alt+KeyN',
    description: 'Create a new project',
    run: null,
    console: inConsole('file.new', 'New Project', FilePlus2),
  },
  {
    id: 'file.newComp',
    name: 'New composition',
    keys: 'Mod+KeyN',
    description: 'Create a new composition',
    run: null,
    console: inConsole('file.newComp', 'New Composition…', Film),
  },
  {
    id: 'file.compSettings',
    name: 'Composition settings',
    keys: 'Mod+KeyK',
    description: 'Edit the settings of the composition on screen',
    run: null,
    console: inConsole('file.compSettings', 'Composition Settings…', Settings2),
  },
  {
    id: 'file.open',
    name: 'Open project',
    keys: 'Mod+KeyO',
    description: 'Open a project file',
    run: null,
    console: inConsole('file.open', 'Open', FolderOpen),
  },
  {
    id: 'file.save',
    name: 'Save project',
    keys: 'Mod+KeyS',
    description: 'Save the current project',
    run: null,
    console: inConsole('file.save', 'Save', Save),
  },
  {
    id: 'file.saveAs',
    name: 'Save as',
    keys: 'Mod+Shift+KeyS',
    description: 'Save the project to a new file',
    run: null,
    console: inConsole('file.saveAs', 'Save As…', Save),
  },
  {
    id: 'file.saveIncrement',
    name: 'Save increment',
    keys: 'Mod+Alt+KeyS',
    description: 'Save a numbered copy',
    run: null,
    console: inConsole('file.saveIncrement', 'Save Increment', SaveAll),
  },
  {
    id: 'file.export',
    name: 'Export',
    keys: 'Mod+KeyM',
    description: 'Open render and export',
    run: null,
    console: inConsole('file.export', 'Export…', Download),
  },
] as const satisfies readonly CommandRecord[]
