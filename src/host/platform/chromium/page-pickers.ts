/*
 * Fills a file input of the page with what the user picks in a dialog. The input's own properties,
 * read through the debugging protocol, decide the kind of dialog and its filter; the chosen paths
 * are then set on the same object.
 */
import path from 'node:path'
import type { FileDialog } from '../desktop-platform.ts'
import type { DialogKind } from './file-dialogs.ts'

export type ChooseFiles = (kind: DialogKind, dialog: FileDialog) => Promise<string | null>
type Send = <Result>(method: string, params: object) => Promise<Result>
type FileInput = { accept: string; multiple: boolean; webkitdirectory: boolean }

const READ_INPUT =
  'function () { return { accept: this.accept, multiple: this.multiple, webkitdirectory: this.webkitdirectory } }'

/** Answers what fills a file input of the page from the system's dialog, which starts where the last one ended. */
export function createPickerAnswer(send: Send, choose: ChooseFiles): (backendNodeId: unknown) => Promise<void> {
  let start: string | null = null
  return async (backendNodeId) => {
    // Holds the input, which nothing in the page may refer to any more.
    const { objectId } = (await send<{ object: { objectId: string } }>('DOM.resolveNode', { backendNodeId })).object
    try {
      const call = { objectId, functionDeclaration: READ_INPUT, returnByValue: true }
      const input = (await send<{ result: { value: FileInput } }>('Runtime.callFunctionOn', call)).result.value
      const kind = input.webkitdirectory ? 'folder' : input.multiple ? 'open-several' : 'open'
      // Takes a single ending in small letters: ".qvel" gives "qvel". A list, a media type or an
      // ending with a digit gives no filter.
      const extension = /^\.([a-z]+)$/.exec(input.accept)?.[1]
      const filter = extension ? { name: `*.${extension}`, extension } : undefined
      const title = { folder: 'Choose Folder', 'open-several': 'Choose Files', open: 'Choose File' }[kind]
      const files = (await choose(kind, { title, start, filter }))?.split('\n')
      if (!files) return
      // Reached only after a choice, so cancelling keeps the earlier start. For a chosen folder
      // this is its parent.
      start = path.dirname(files[0]!)
      await send('DOM.setFileInputFiles', { files, objectId })
    } finally {
      // Also runs after cancelling or a failure; otherwise the browser would keep holding the
      // input.
      await send('Runtime.releaseObject', { objectId })
    }
  }
}
