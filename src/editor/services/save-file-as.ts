import { downloadFile } from '../../preview/export/output-destinations.ts'

type SavePicker = (options: object) => Promise<FileSystemFileHandle>

/** Where the user chooses, or as a download when that can't be had. Answers the file's name; null when cancelled. */
export async function saveFileAs(
  file: Blob,
  fileName: string,
  description: string,
  extension: string,
): Promise<string | null> {
  const { showSaveFilePicker } = globalThis as { showSaveFilePicker?: SavePicker }
  if (showSaveFilePicker) {
    try {
      const types = [{ description, accept: { [file.type]: [extension] } }]
      const handle = await showSaveFilePicker.call(globalThis, { suggestedName: fileName, types })
      const writable = await handle.createWritable()
      await writable.write(file)
      await writable.close()
      return handle.name
    } catch (error) {
      if (error instanceof DOMException && error.name === 'AbortError') return null
    }
  }
  downloadFile(file, fileName)
  return fileName
}
