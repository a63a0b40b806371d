import {
  baseNameOfPath,
  folderOfPath,
  getFilePath,
  isAbsolutePath,
  joinPath,
  openDesktopFile,
  pathBelow,
} from '../asset-store/desktop-paths.ts'
import { reportImportNotice } from '../import/import-notices.ts'
import { formatOfName } from '../import/media-kind.ts'

const PICTURE_ELEMENTS = new Set(['image', 'feImage'])
const WEB_ADDRESS = /^\s*([a-z][a-z\d+.-]+:)?\/\//i

/**
 * Browsers load no files from within a drawing. Those that lie beside it, or in folders there, are put into it; of the
 * others the user is told. Answers whether anything changed.
 */
export async function embedLinkedPictures(root: Element, file: File): Promise<boolean> {
  const links = [...root.querySelectorAll('*')].flatMap((element) => {
    const link = PICTURE_ELEMENTS.has(element.localName) ? linkOf(element) : undefined
    return link && !/^\s*(#|data:|$)/i.test(link.value) ? link : []
  })
  if (links.length === 0) return false
  const filePath = await getFilePath(file)
  const addresses = new Set(links.map(({ value }) => value))
  const pictures = new Map(
    await Promise.all([...addresses].map(async (address) => [address, await readPicture(address, filePath)] as const)),
  )
  for (const link of links) link.value = pictures.get(link.value) ?? link.value
  const missing = [...addresses].filter((address) => !pictures.get(address))
  if (missing.length > 0) {
    const names = missing.map((address) => `“${baseNameOfPath(decode(address))}”`).join(', ')
    reportImportNotice(
      `“${file.name}” only links to ${names}, which is missing in it. Embed its pictures in the drawing.`,
    )
  }
  return missing.length < addresses.size
}

/** The newer of the two spellings counts. */
const linkOf = (element: Element) =>
  element.getAttributeNode('href') ?? [...element.attributes].find(({ localName }) => localName === 'href')

function decode(address: string): string {
  try {
    return decodeURIComponent(address.trim())
  } catch {
    return address.trim()
  }
}

/** As a data address. */
async function readPicture(address: string, drawingPath: string | null): Promise<string | null> {
  const path = drawingPath && neighbourPath(address, folderOfPath(drawingPath))
  const picture = path && (await openDesktopFile(path))
  if (!picture) return null
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => resolve(null)
    reader.readAsDataURL(picture)
  })
}

/** Null for what is no picture, or lies outside the folder: a stranger's drawing could name a private file. */
export function neighbourPath(address: string, folder: string): string | null {
  const local = address.trim().replace(/^file:\/\/(localhost)?(?=\/)/i, '')
  if (WEB_ADDRESS.test(local)) return null
  const path = decode(local).replace(/^\/(?=[a-z]:\/)/i, '')
  const below = isAbsolutePath(path) ? pathBelow(path, folder) : path
  const parts = (below ?? '..').split(/[\\/]/).filter((part) => part !== '' && part !== '.')
  return formatOfName(path)?.isLinkable && !parts.includes('..') ? parts.reduce(joinPath, folder) : null
}
