/*
 * Connects the page's requests for writing renders to one RenderOutput, which holds the open
 * streams. Single files are saved whole and can be taken back by discarding them; a streamed file
 * is opened, written by its id, then closed or aborted. The stream calls pass on the page that
 * asked, because a stream answers only to the page that opened it.
 */
import path from 'node:path'
import { APP_NAME } from '../../bridge/app-config.ts'
import type { HostServices } from '../host-services.ts'
import { anything, bytes, finite, listOf, orNull, record, text } from '../bridge/payload-checks.ts'
import { RenderOutput } from './render-output.ts'
import { UnfinishedFiles } from './unfinished-files.ts'

export function registerRenderChannels({ channels, link, platform, folders, log, onQuit }: HostServices) {
  // The list of unfinished files is kept on disk, so that a later start can remove what a crash
  // left.
  const output = new RenderOutput(log, new UnfinishedFiles(path.join(folders.userData, 'unfinished-renders.json')))
  // Closes the streams still open at quit and removes their partial files.
  onQuit(() => output.abortAll())

  channels.answer('file:save-binary', record({ dirPath: text, fileName: text, data: bytes }), (file) =>
    output.saveFile(file.dirPath, file.fileName, file.data),
  )
  channels.answer('file:discard', record({ dirPath: text, fileNames: listOf(text) }), ({ dirPath, fileNames }) =>
    output.discardFiles(dirPath, fileNames),
  )
  channels.answer('file:stream-open', record({ dirPath: text, fileName: text }), ({ dirPath, fileName }, page) =>
    output.openStream(page, dirPath, fileName),
  )
  // Position and data are judged there, which answers with a code of its own.
  const part = record({ id: finite, position: anything<number>, data: anything<Uint8Array> })
  channels.answer('file:stream-write', part, ({ id, position, data }, page) =>
    output.writeStream(page, id, position, data),
  )
  channels.answer('file:stream-close', record({ id: finite }), ({ id }, page) => output.closeStream(page, id))
  channels.answer('file:stream-abort', record({ id: finite }), ({ id }, page) => output.abortStream(page, id))

  channels.receive('render:complete', record({ fileName: text, filePath: orNull(text) }), ({ fileName, filePath }) => {
    // Without a path there is nothing to show, so no action is passed on. Nobody awaits the
    // action, so its failure is swallowed here.
    const reveal = filePath === null ? undefined : () => void platform.showInFolder(filePath).catch(() => {})
    link.notify(APP_NAME, `${fileName} finished rendering.`, reveal)
  })
}
