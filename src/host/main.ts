import { utimes } from 'node:fs'
import path from 'node:path'
import { runApplication, servePages } from './application.ts'
import { isAnswerOwed } from './files/silent-servers.ts'
import { showErrorBox } from './platform/chromium/message-boxes.ts'

const pageRoot = path.resolve(import.meta.dirname, '../page')

const MARK_EVERY_MS = 5 * 60 * 1000

/** Keeps the next build from removing the files that this process still serves. */
function markBuildAsUsed() {
  const mark = () => utimes(path.dirname(pageRoot), new Date(), new Date(), () => {})
  setInterval(mark, MARK_EVERY_MS).unref()
}

/** Opens the editor in its window and ends with it. */
export async function openEditor(args: readonly string[]) {
  markBuildAsUsed()
  try {
    await runApplication({ args, workingFolder: process.cwd() }, pageRoot)
    // An exit waits for all threads, also for one whose server has gone away.
    if (isAnswerOwed()) process.kill(process.pid, 'SIGKILL')
    process.exit()
  } catch (error) {
    // Started from a desktop's menu, there is no terminal to read it in.
    await showErrorBox('Quorvel could not start', (error as Error).message)
    process.exit(1)
  }
}

/** For machines without a display. */
export async function serveEditor() {
  markBuildAsUsed()
  console.log(`There is no display here. Open the editor in a browser on this machine:\n${await servePages(pageRoot)}`)
}
