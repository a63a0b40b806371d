import { expect, it } from 'vitest'
import { openExportStream, openSequenceWriter } from './output-destinations.ts'

it('leaves a picked folder as it was when a render into it is cancelled', async () => {
  const root = await navigator.storage.getDirectory()
  const pageFolder = await root.getDirectoryHandle('cancelled-renders', { create: true })
  const open = async (name: string) => {
    const sink = (await openExportStream({ dirPath: null, pageFolder }, name))!
    await sink.write(0, new Uint8Array(3))
    return sink
  }
  await (await open('kept.mp4')).finish()
  for (const name of ['kept.mp4', 'new.mp4']) await (await open(name)).abort()
  const writeFrames = async (baseName: string) => {
    const writer = await openSequenceWriter({ dirPath: null, pageFolder }, baseName)
    for (const name of ['1.png', '2.png']) await writer.write(name, new Blob(['frame']))
    return writer
  }
  await (await writeFrames('kept')).finish()
  expect(await (await writeFrames('kept')).discard()).toBe(2)
  expect(await (await writeFrames('new')).discard()).toBe(0)
  await (await pageFolder.getDirectoryHandle('kept')).getFileHandle('2.png')
  await expect(pageFolder.getDirectoryHandle('new')).rejects.toMatchObject({ name: 'NotFoundError' })
  expect((await (await pageFolder.getFileHandle('kept.mp4')).getFile()).size).toBe(3)
  await expect(pageFolder.getFileHandle('new.mp4')).rejects.toMatchObject({ name: 'NotFoundError' })
  await root.removeEntry(pageFolder.name, { recursive: true })
})
