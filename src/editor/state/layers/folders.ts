import type { Folder } from '../../../document/records/document-types.ts'

/** A folder at the top has depth 1. */
export const MAX_FOLDER_DEPTH = 3

/** The folders from the top down to the given one, which is included. */
export function folderAncestors(folders: readonly Folder[], folderId: string | null | undefined): Folder[] {
  const chain: Folder[] = []
  let folder = folders.find(({ id }) => id === folderId)
  while (folder && !chain.includes(folder)) {
    chain.unshift(folder)
    const { parentId } = folder
    folder = folders.find(({ id }) => id === parentId)
  }
  return chain
}

/** Adds every folder that one of the given folders lies in. */
export function addFolderAncestors(folders: readonly Folder[], folderIds: Set<string>): Set<string> {
  for (const folderId of [...folderIds]) {
    for (const { id } of folderAncestors(folders, folderId)) folderIds.add(id)
  }
  return folderIds
}

/** Whether folders and other items may go into a folder, or to the top: not below themselves, nor too deep. */
export function canMoveIntoFolder(
  folders: readonly Folder[],
  movedIds: readonly string[],
  targetId: string | null | undefined,
): boolean {
  const target = folderAncestors(folders, targetId)
  if (targetId && target.length === 0) return false
  const chains = folders.map((folder) => folderAncestors(folders, folder.id))
  return folders.every((folder, index) => {
    const travelsWithOther = chains[index]!.some((outer) => outer !== folder && movedIds.includes(outer.id))
    if (!movedIds.includes(folder.id) || travelsWithOther) return true
    if (target.includes(folder)) return false
    const height = Math.max(
      ...chains.map((chain) => (chain.includes(folder) ? chain.length - chain.indexOf(folder) : 0)),
    )
    return target.length + height <= MAX_FOLDER_DEPTH
  })
}
