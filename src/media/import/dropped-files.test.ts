import { expect, it } from 'vitest'
import { readDroppedFiles } from './dropped-files.ts'

type Tree = { readonly [name: string]: Tree | null }

/** A dropped file (null) or folder, which gives its contents two at a time. */
function entry(name: string, tree: Tree | null, parent = ''): object {
  const fullPath = `${parent}/${name}`
  if (!tree)
    return { name, fullPath, isDirectory: false, file: (take: (file: File) => void) => take(new File([], name)) }
  const inside = Object.entries(tree).map(([child, contents]) => entry(child, contents, fullPath))
  const createReader = () => ({ readEntries: (take: (entries: object[]) => void) => take(inside.splice(0, 2)) })
  return { name, fullPath, isDirectory: true, createReader }
}

it('finds the files inside dropped folders, in order and with their folder', async () => {
  const tree: Tree = {
    shots: { 'a10.png': null, '.thumbs': null, 'a9.png': null, more: { 'a9.png': null } },
    'b.wav': null,
  }
  const items = Object.entries(tree).map(([name, contents]) => ({ webkitGetAsEntry: () => entry(name, contents) }))
  const found = await readDroppedFiles({ items, files: [] } as unknown as DataTransfer)
  expect(found.map((file) => file.webkitRelativePath)).toEqual([
    'shots/a9.png',
    'shots/a10.png',
    'shots/more/a9.png',
    'b.wav',
  ])
})
