import type { Project } from '../../../document/records/document-types.ts'
import { baseNameOfPath, folderOfPath, shortenHomePath } from '../../../media/asset-store/desktop-paths.ts'
import { downloadFile, openHostStream, type FileSink } from '../../../preview/export/output-destinations.ts'
import { pickPageFile } from '../desktop/page-folder-picker.ts'
import { collectPackageEntries } from './package-entries.ts'
import { packageBaseName } from './package-names.ts'
import { writeArchive } from './write-archive.ts'

const ZIP_MIME = 'application/zip'

type ArchiveSink = Pick<FileSink, 'write' | 'abort'> & { finish: () => Promise<unknown> }

interface ArchiveTarget {
  name: string
  open: () => Promise<ArchiveSink>
}

/**
 * Writes the project with all that it needs into one archive, which is complete or absent. Answers the archive's name,
 * or null when the user cancelled. Fails with a sentence for the user.
 */
export async function packProject(
  project: Project,
  name = project.name,
  onProgress: (fraction: number) => void = () => {},
): Promise<string | null> {
  const fileName = `${packageBaseName(name)}.zip`
  const target = await (globalThis.quorvel ? chooseOnHost(fileName) : chooseInBrowser(fileName))
  if (!target) return null
  const entries = await collectPackageEntries(project, target.name)
  const sink = await target.open()
  try {
    await writeArchive(entries, sink.write, onProgress)
    await sink.finish()
  } catch (error) {
    await sink.abort().catch(() => {})
    throw error
  }
  return target.name
}

async function chooseOnHost(fileName: string): Promise<ArchiveTarget | null> {
  const path = await globalThis.quorvel!.chooseArchivePath(fileName)
  if (!path) return null
  const name = baseNameOfPath(path)
  async function open() {
    const sink = await openHostStream(folderOfPath(path!), name, 'the package')
    if (!sink) throw new Error(`Couldn't write to ${shortenHomePath(path!)}. Choose another folder and try again.`)
    return sink
  }
  return { name, open }
}

async function chooseInBrowser(fileName: string): Promise<ArchiveTarget | null> {
  const handle = await pickPageFile(fileName, { description: 'ZIP archive', accept: { [ZIP_MIME]: ['.zip'] } })
  if (handle === null) return null
  if (handle) return { name: handle.name, open: () => openPickedFile(handle) }
  return { name: fileName, open: async () => openDownload(fileName) }
}

async function openPickedFile(handle: FileSystemFileHandle): Promise<ArchiveSink> {
  const writable = await handle.createWritable()
  return {
    write: (position, data) => writable.write({ type: 'write', position, data }),
    finish: () => writable.close(),
    abort: () => writable.abort(),
  }
}

function openDownload(fileName: string): ArchiveSink {
  // As blobs, which the browser moves to disk when they grow large.
  const parts: Blob[] = []
  return {
    write: async (_position, data) => void parts.push(new Blob([data])),
    finish: async () => downloadFile(new Blob(parts, { type: ZIP_MIME }), fileName),
    abort: async () => void parts.splice(0),
  }
}
