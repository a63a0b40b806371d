import { APP_VERSION } from '../../../../bridge/app-config.ts'
import { SKILL_FOLDER_NAME } from '../../../../formulas/reference/formula-guide.ts'
import { desktopChooseDirectory } from '../../../services/desktop/choose-directory.ts'
import { pickPageFolder } from '../../../services/desktop/page-folder-picker.ts'
import { errorMessageOf, showErrorDialog } from '../../../services/feedback/error-dialog-store.ts'
import { saveFileAs } from '../../../services/save-file-as.ts'
import { desktopSavePreset } from '../../../services/presets/desktop-presets.ts'
import { getActiveComp } from '../../../state/document-lookups.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { FormulaSkillExport } from './skill-files.ts'

export type SkillExportMode = 'folder' | 'zip'
type SkillFiles = ReadonlyMap<string, string>

const SKILL_ARCHIVE = {
  title: 'Export AI Skill',
  description: 'Quorvel formula AI skill',
  mime: 'application/zip',
  extension: 'zip',
}

/** A folder that is only half written then is no skill. */
const guideLast = (files: SkillFiles) =>
  [...files].sort(([a], [b]) => Number(a === 'SKILL.md') - Number(b === 'SKILL.md'))

async function writeThroughHost(files: SkillFiles): Promise<boolean> {
  const folder = await desktopChooseDirectory('formula-skill-dir')
  if (!folder) return false
  for (const [path, text] of guideLast(files)) {
    if (await desktopSavePreset(folder, `${SKILL_FOLDER_NAME}/${path}`, text)) continue
    throw new Error(`Could not write ${path}. Check the destination's permissions. A partial export may remain.`)
  }
  return true
}

async function writeFile(handle: FileSystemFileHandle, contents: string | Blob): Promise<void> {
  const writable = await handle.createWritable()
  await writable.write(contents)
  await writable.close()
}

async function writeSkillToDirectory(directory: FileSystemDirectoryHandle, files: SkillFiles): Promise<void> {
  for (const [path, text] of guideLast(files)) {
    const names = [SKILL_FOLDER_NAME, ...path.split('/')]
    let folder = directory
    for (const name of names.slice(0, -1)) folder = await folder.getDirectoryHandle(name, { create: true })
    await writeFile(await folder.getFileHandle(names.at(-1)!, { create: true }), text)
  }
}

async function writeSkillZip(files: SkillFiles): Promise<boolean> {
  const { strToU8, zipSync } = await import('fflate')
  const entries = [...files].map(([path, text]) => [`${SKILL_FOLDER_NAME}/${path}`, strToU8(text)] as const)
  const archive = new Blob([zipSync(Object.fromEntries(entries)).slice()])
  return (await saveFileAs(archive, `${SKILL_FOLDER_NAME}-${APP_VERSION}.zip`, SKILL_ARCHIVE)) !== null
}

async function writeSkillFolder(files: SkillFiles): Promise<boolean> {
  if (globalThis.quorvel) return writeThroughHost(files)
  const directory = await pickPageFolder('formula-skill-dir')
  if (directory === undefined) return writeSkillZip(files)
  if (directory) await writeSkillToDirectory(directory, files)
  return directory !== null
}

/** For the active composition. Answers false when the user cancelled, or was told of a failure. */
export async function exportFormulaSkill(mode: SkillExportMode): Promise<boolean> {
  const comp = getActiveComp(editorStore.getState().project)
  if (!comp) return false
  try {
    const files = FormulaSkillExport(comp)
    return await (mode === 'zip' ? writeSkillZip(files) : writeSkillFolder(files))
  } catch (error) {
    showErrorDialog('AI skill export failed', errorMessageOf(error, 'The skill could not be written.'))
    return false
  }
}
