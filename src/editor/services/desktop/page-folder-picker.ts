type FolderPicker = (options: { id: string; mode: 'readwrite' }) => Promise<FileSystemDirectoryHandle>

type SavePicker = (options: object) => Promise<FileSystemFileHandle>

const page = globalThis as { showDirectoryPicker?: FolderPicker; showSaveFilePicker?: SavePicker }

/** The browser doesn't allow or offer the dialog here. */
function isPickerBlockedError(error: unknown): boolean {
  return error instanceof DOMException && ['SecurityError', 'NotAllowedError', 'NotSupportedError'].includes(error.name)
}

export const canPickPageFolder = () => page.showDirectoryPicker !== undefined

/**
 * Asks for a folder to write to, where there is no host; the browser opens where it was last for this `id`. Null when
 * none was chosen, undefined when the browser can't ask.
 */
export async function pickPageFolder(id: string): Promise<FileSystemDirectoryHandle | null | undefined> {
  return page
    .showDirectoryPicker?.({ id, mode: 'readwrite' })
    .catch((error) => (isPickerBlockedError(error) ? undefined : null))
}

/** Asks where to save a file. Null when the user cancelled, undefined when the browser can't ask. */
export async function pickPageFile(
  suggestedName: string,
  type: { description: string; accept: Record<string, string[]> },
): Promise<FileSystemFileHandle | null | undefined> {
  try {
    return await page.showSaveFilePicker?.({ suggestedName, types: [type] })
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return null
    if (!isPickerBlockedError(error)) throw error
    return undefined
  }
}
