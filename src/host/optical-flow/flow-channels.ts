/*
 * Answers the optical-flow channels of the editor pages. The first request of a page creates its
 * process object, which later requests of that page share through a map. The object is disposed
 * when its page goes, and those left are disposed when the application quits.
 */
import path from 'node:path'
import type { EditorPage } from '../bridge/channel-registry.ts'
import { anything, nothing } from '../bridge/payload-checks.ts'
import type { HostServices } from '../host-services.ts'
import { resourceRoot } from './flow-resources.ts'
import { OpticalFlowProcess } from './optical-flow-process.ts'

/**
 * The prefix has to end in a colon, so releasing `a1:` can't also release the keys that start with
 * `a10:`.
 */
const CONSUMER = /^[\w:.-]{1,200}:$/

/** Each editor page has a helper program of its own, which ends with it. */
export function registerOpticalFlowIpc({ channels, onQuit }: HostServices): void {
  const processes = new Map<string, OpticalFlowProcess>()
  // Beside the build that runs.
  const root = resourceRoot(path.resolve(import.meta.dirname, '../..'))

  function processOf(page: EditorPage): OpticalFlowProcess {
    const known = processes.get(page.id)
    if (known) return known
    const created = new OpticalFlowProcess(root, {
      ownProgram: path.join(import.meta.dirname, 'flow-helper-program.js'),
      onChange: (status) => page.send('optical-flow:changed', status),
    })
    processes.set(page.id, created)
    page.whenGone(() => {
      created.dispose()
      processes.delete(page.id)
    })
    return created
  }

  onQuit(() => processes.forEach((each) => each.dispose()))
  channels.answer('optical-flow:status', nothing, (_, page) => processOf(page).status())
  channels.answer('optical-flow:infer', anything, (request, page) => processOf(page).infer(request))
  channels.answer('optical-flow:release', anything<string>, (prefix, page) => {
    // Checked at run time, since the value comes from the page and its declared type proves
    // nothing.
    if (typeof prefix !== 'string' || !CONSUMER.test(prefix)) throw new Error('Invalid Optical Flow consumer')
    return processOf(page).release(prefix)
  })
}
