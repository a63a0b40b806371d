import type { Vec2 } from '../../../document/records/value-types.ts'
import type { ShortcutCommandId } from '../../commands/shortcut-commands.ts'
import { matchesShortcut, matchesShortcutIgnoringShift } from '../../commands/shortcuts.ts'
import { isTextEntryElement } from '../../state/text-entry.ts'
import { createHistoryGesture } from '../../kit/history-gesture.ts'
import { SpacePanState } from '../../kit/space-pan-state.ts'
import { editorStore } from '../../state/editor-store.ts'
import {
  beginRename,
  copySelectedTrackers,
  deleteSelectedTrackers,
  idsOf,
  nudgeSelectedTrackers,
  pasteTrackers,
  selectInverse,
  selectTrackers,
} from './tracker-commands.ts'
import type { TrackingSession } from './tracking-session.ts'
import { isBusy, isReady, modeOf, selectedTrackersOf, trackersOf, type TrackingState } from './tracking-state.ts'

/** Lists, menus and questions above the window have the keys first. */
const OPEN_POPUP = '[data-takes-escape]:not([role="dialog"], [role="tooltip"]), [role="alertdialog"]'
const TAKES_ENTER = 'button, select, [role="menu"], [role="tab"], [role="slider"]'

const ARROWS = new Map<string, Vec2>([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
])

const isIdle = (state: TrackingState) => !isBusy(state)
const hasList = (state: TrackingState) => modeOf(state) === 'point'
const canEdit = (state: TrackingState) => hasList(state) && isReady(state)

function travelInHistory({ store }: TrackingSession, way: 'undo' | 'redo') {
  store.set({ isPlaying: false })
  editorStore.getState()[way]()
}

function cut(session: TrackingSession) {
  copySelectedTrackers(session)
  deleteSelectedTrackers(session)
}

function renameSelected(session: TrackingSession) {
  const [first] = selectedTrackersOf(session.state)
  if (first) beginRename(session, first)
}

type KeyCommand = [ShortcutCommandId, (state: TrackingState) => boolean, (session: TrackingSession) => void]

/** Their keys are taken also while they can't run. */
const KEY_COMMANDS: readonly KeyCommand[] = [
  ['edit.undo', isIdle, (session) => travelInHistory(session, 'undo')],
  ['edit.redo', isIdle, (session) => travelInHistory(session, 'redo')],
  ['edit.delete', canEdit, deleteSelectedTrackers],
  ['edit.selectAll', hasList, (session) => selectTrackers(session, idsOf(trackersOf(session.state)))],
  ['edit.selectInverse', hasList, selectInverse],
  ['edit.copy', hasList, copySelectedTrackers],
  ['edit.cut', canEdit, cut],
  ['edit.paste', canEdit, pasteTrackers],
  ['edit.duplicate', canEdit, (session) => pasteTrackers(session, selectedTrackersOf(session.state))],
  ['edit.rename', canEdit, renameSelected],
  ['playback.start', isReady, (session) => session.goToFrame(-Infinity)],
  ['playback.end', isReady, (session) => session.goToFrame(Infinity)],
]

/** Answers whether the key was the window's. */
function runKey(session: TrackingSession, event: KeyboardEvent): boolean {
  const step = event.shiftKey ? 10 : 1
  if (event.key === 'Escape') {
    session.stopRuns()
    session.clearSelections()
  } else if (matchesShortcutIgnoringShift(event, 'playback.frameForward')) session.goToFrame(session.state.frame + step)
  else if (matchesShortcutIgnoringShift(event, 'playback.frameBack')) session.goToFrame(session.state.frame - step)
  else {
    const command = KEY_COMMANDS.find(([id]) => matchesShortcut(event, id))
    const isForControl = event.key === 'Enter' && event.target instanceof Element && event.target.closest(TAKES_ENTER)
    if (!command || isForControl) return false
    const [, canRun, run] = command
    if (canRun(session.state)) run(session)
  }
  return true
}

function isForOthers(event: KeyboardEvent): boolean {
  return event.defaultPrevented || isTextEntryElement(event.target) || document.querySelector(OPEN_POPUP) !== null
}

function consume(event: KeyboardEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** The keys of the Track Motion window, wherever the focus is. Answers what ends the watch. */
export function watchTrackingKeys(session: TrackingSession): () => void {
  const nudging = createHistoryGesture({ onBlur: true, onKeyUp: true })
  /** The play key plays when it comes up, unless the view was panned while it was held. */
  let heldCode: string | null = null

  function press(event: KeyboardEvent) {
    if (isForOthers(event)) return
    const isPlayKey = matchesShortcut(event, 'playback.toggle')
    if (isPlayKey || runKey(session, event)) consume(event)
    if (!isPlayKey || event.repeat) return
    heldCode = event.code
    SpacePanState.resetPanned()
    SpacePanState.setHeld(true)
  }

  /** After the controls, which use the arrows themselves when they were reached by keyboard. */
  function takeRest(event: KeyboardEvent) {
    if (isForOthers(event)) return
    event.stopPropagation()
    const arrow = ARROWS.get(event.key)
    if (!arrow || event.ctrlKey || event.metaKey || event.altKey || !canEdit(session.state)) return
    event.preventDefault()
    const step = event.shiftKey ? 10 : 1
    nudging.open()
    nudgeSelectedTrackers(session, { x: arrow.x * step, y: arrow.y * step })
  }

  function letGo() {
    heldCode = null
    SpacePanState.setHeld(false)
  }

  function release(event: KeyboardEvent) {
    if (event.code !== heldCode) return
    letGo()
    consume(event)
    if (!SpacePanState.panned) session.togglePlaying()
  }

  const watchers = new AbortController()
  const { signal } = watchers
  window.addEventListener('keydown', press, { signal, capture: true })
  document.addEventListener('keydown', takeRest, { signal })
  window.addEventListener('keyup', release, { signal, capture: true })
  window.addEventListener('blur', letGo, { signal })
  return () => {
    watchers.abort()
    nudging.close()
    letGo()
  }
}
