/*
 * Measures writing through the application's file stream: 16 parts of 4,000,000 bytes, sent from
 * the page in eight pairs.
 */
import { afterAll, bench } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const application = new ApplicationBench()
const page = await application.start()
afterAll(() => application.close())

bench(
  'a render streams 64 MB to the disk in parts of 4 MB, two at a time',
  () =>
    page.evaluate(async (folder) => {
      const part = new Uint8Array(4_000_000)
      const { id } = await quorvel!.openFileStream(folder, 'film.mp4')
      for (let index = 0; index < 16; index += 2) {
        const write = (at: number) => quorvel!.writeFileStream(id!, at * part.length, part)
        await Promise.all([write(index), write(index + 1)])
      }
      // The stream is aborted, not completed, and the next iteration opens the same file name
      // again.
      await quorvel!.abortFileStream(id!)
    }, application.folder),
  { iterations: 10 },
)
