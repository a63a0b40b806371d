/*
 * Ties the messages of an editor page to the methods of one session. Each registration pairs a
 * channel name with a check of its payload and a handler. Those made with `receive` are notices,
 * while those made with `answer` hand back what the session returns. No state is kept here.
 */
import type { ChannelRegistry } from '../bridge/channel-registry.ts'
import { finite, flag, nothing, oneOf, orNull, record, text } from '../bridge/payload-checks.ts'
import type { EditorSession } from './editor-session.ts'

/** The channels by which an editor page boots, closes and names its window. */
export function registerSessionChannels(channels: ChannelRegistry, session: EditorSession) {
  channels.receive('renderer:ready', nothing, () => session.pageReady())
  channels.receive('boot:done', nothing, () => session.bootDone())
  // The page shows its start-up screen itself, in the same window.
  channels.receive('splash:show', nothing, () => session.editorCovered())
  // Both this channel and `document:can-save-increment` are registered with a handler that does
  // nothing, so their payloads change nothing in the session.
  channels.receive('splash:status', record({ label: text, progress: orNull(finite) }), () => {})
  // The session gets one field at a time: `true` becomes `{ isDirty: true }`, which says nothing
  // about rendering.
  channels.receive('document:dirty', flag, (isDirty) => session.setWorkState({ isDirty }))
  channels.receive('document:rendering', flag, (isRendering) => session.setWorkState({ isRendering }))
  channels.receive('document:can-save-increment', flag, () => {})
  channels.receive('document:title', record({ fileName: orNull(text), filePath: orNull(text) }), ({ fileName }) =>
    session.setTitle(fileName),
  )
  channels.receive('window:confirm-close', nothing, () => session.confirmClose())
  channels.receive('window:cancel-close', nothing, () => session.cancelClose())
  channels.receive('window:control', oneOf('minimize', 'maximize', 'close'), (action) => {
    void session.windowControl(action)
  })
  channels.answer('window:is-maximized', nothing, () => session.isMaximized())
  channels.answer('system:restart-in-software', nothing, () => session.restartInSoftware())
  channels.answer('system:claim-gpu-recovery', nothing, () => session.claimGpuRecovery())
}
