type FolderPicker = (options: { id: string; mode: 'readwrite' }) => Promise<FileSystemDirectoryHandle>

const page = globalThis as { showDirectoryPicker?: FolderPicker }

export const canPickPageFolder = () => page.showDirectoryPicker !== undefined

/**
 * Asks for a folder to write to, where there is no host; the browser opens where it was last for this `id`. Null when
 * none was chosen, undefined when the browser can't ask.
 */
export async function pickPageFolder(id: string): Promise<FileSystemDirectoryHandle | null | undefined> {
  return page.showDirectoryPicker?.({ id, mode: 'readwrite' }).catch(() => null)
}
