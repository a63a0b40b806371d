import path from 'node:path'
import { runApplication, servePages } from './application.ts'

const pageRoot = path.resolve(import.meta.dirname, '../page')

/** Opens the editor in its window and ends with it. */
export async function openEditor(args: readonly string[]) {
  try {
    await runApplication({ args, workingFolder: process.cwd() }, pageRoot)
    process.exit()
  } catch (error) {
    console.error((error as Error).message)
    process.exit(1)
  }
}

/** For machines without a display. */
export async function serveEditor() {
  console.log(`There is no display here. Open the editor in a browser on this machine:\n${await servePages(pageRoot)}`)
}
