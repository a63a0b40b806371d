/*
 * Answers the page's requests to open, save and list projects, joining the system's dialogs, the
 * session and the list of recent projects. Saved and opened projects both reach that list, but at
 * different moments: a save records its path once the bytes are written, an opened file only after
 * the page reports it loaded and the session confirms it. The list is read from disk on first
 * need, so handlers await its load before they look at it. Each change to it is sent to the
 * current page, if there is one.
 */
import os from 'node:os'
import path from 'node:path'
import { saveFailure } from '../../base/save-failure.ts'
import { PROJECT_EXTENSION } from '../../bridge/app-config.ts'
import type { SaveDialog } from '../../bridge/desktop-bridge.ts'
import type { HostServices } from '../host-services.ts'
import { bytes, nothing, orNull, record, text } from '../bridge/payload-checks.ts'
import { errorCode } from './busy-retry.ts'
import { existingDirectory } from './folder-tests.ts'
import { unlessSilent } from './silent-servers.ts'
import { createRecentProjects } from './recent-projects.ts'
import { finishWrites, writeFileSafely } from './safe-write.ts'

const projectFilter = { name: 'Quorvel Project', extension: PROJECT_EXTENSION }

const DIALOG_PATIENCE_MS = 2000

/** Opening, saving and remembering projects. */
export function registerProjectChannels({ channels, link, session, platform, folders, log, onQuit }: HostServices) {
  onQuit(finishWrites)
  const recents = createRecentProjects({
    filePath: () => path.join(folders.userData, 'recent-projects.json'),
    onChange: (projects) => link.currentPage?.send('project:recents-changed', projects),
  })
  const reopen = (filePath: string) => session.relaunchWithProject(filePath)

  /** Dialogs start beside the project used last, unless that lies on a server that doesn't answer. */
  async function startFolder(): Promise<string> {
    await recents.load()
    // The last part, 'any', need not exist: dirname takes it off, so Documents itself is tested.
    // With an empty list the first place is undefined and is skipped.
    const places = [recents.list()[0]?.path, path.join(os.homedir(), 'Documents', 'any')]
    for (const place of places) {
      const folder = place && (await unlessSilent(existingDirectory(path.dirname(place)), null, DIALOG_PATIENCE_MS))
      if (folder) return folder
    }
    return os.homedir()
  }

  async function chooseProject(): Promise<string | null> {
    return platform.chooseFile({ title: 'Open Project', start: await startFolder(), filter: projectFilter })
  }

  async function chooseSavePath({ title, defaultName, filter }: SaveDialog): Promise<string | null> {
    // Folders in the proposed name are dropped, so 'x/a.qvel' is offered as 'a.qvel' in the start
    // folder.
    const start = path.join(await startFolder(), path.basename(defaultName))
    return platform.chooseSavePath({ title, start, filter })
  }

  channels.answer('file:open', nothing, async () => {
    const chosen = await chooseProject()
    // Nothing is recorded here, since reading a file doesn't yet mean that the page could load it.
    return chosen === null ? null : session.projects.read(chosen)
  })
  channels.answer('project:open-in-new-instance', nothing, async () => {
    const chosen = await chooseProject()
    return chosen === null ? false : reopen(chosen)
  })

  const saveDialog = record({ title: text, defaultName: text, filter: record({ name: text, extension: text }) })
  channels.answer('dialog:choose-save-path', saveDialog, chooseSavePath)

  const saved = record({ defaultName: text, contents: bytes, existingPath: orNull(text) })
  channels.answer('file:save', saved, async ({ defaultName, contents, existingPath }) => {
    // A known path is written without asking. A null one brings up the dialog, and null from there
    // ends the save before anything is written.
    const target = existingPath || (await chooseSavePath({ title: 'Save Project', defaultName, filter: projectFilter }))
    if (!target) return null
    void log.append(`file:save begin bytes=${contents.length} path=${target}`)
    try {
      await writeFileSafely(target, contents)
    } catch (error) {
      void log.append(`file:save FAILED (${errorCode(error)}) :: ${(error as Error).message}`)
      // Throws rather than answering null, which already stands for a canceled dialog.
      throw new Error(saveFailure(path.basename(target), errorCode(error), (error as Error).message), { cause: error })
    }
    // Must come after the write: a failed save throws above, so the session doesn't remember
    // contents that never reached the disk.
    session.projects.remember(target, contents)
    void log.append(`file:save done bytes=${contents.length}`)
    // Can't turn a finished save into a failure over the list's own file, as errors in writing
    // that are swallowed. A path without the project extension is left out of the list.
    await recents.record(target)
    return target
  })

  channels.answer('file:is-overtaken', text, (filePath) => session.projects.isOvertaken(filePath))

  channels.answer('project:loaded', text, async (filePath) => {
    if (session.projects.confirmLoaded(filePath)) await recents.record(filePath)
  })
  channels.answer('project:recents-list', nothing, async () => {
    await recents.load()
    // Asks for the list anew, because load keeps answering its first result, which is out of date
    // after any record or clear.
    return recents.list()
  })
  channels.answer('project:recents-clear', nothing, () => recents.clear())
  // A path that isn't in the list answers false and doesn't reach reopen.
  channels.answer('project:recents-open', text, (filePath) => recents.open(filePath, reopen))
}
