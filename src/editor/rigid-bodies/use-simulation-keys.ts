import { useEffect, useEffectEvent, type RefObject } from 'react'
import { rigidBodyLayers } from '../../rigid-bodies/rigid-body-settings.ts'
import { matchesShortcut, matchesShortcutIgnoringShift } from '../commands/shortcuts.ts'
import { SpacePanState } from '../kit/space-pan-state.ts'
import { keepFocusWithin } from '../kit/windows/focus-trap.ts'
import { editorStore } from '../state/editor-store.ts'
import { isForeignModalOpen } from '../state/modal-gate.ts'
import { isTextEntryElement } from '../state/text-entry.ts'
import type { SimulationPlayer } from './simulation-player.ts'

/** Undoes one thing at a time: the bake or playback, the selection, the window. */
function escape(player: SimulationPlayer) {
  const { rigidBodySelection, setRigidBodySelection, closeRigidBodyWindow } = editorStore.getState()
  if (player.state.get().activity !== 'idle') player.stop()
  else if (rigidBodySelection.length > 0) setRigidBodySelection([])
  else closeRigidBodyWindow()
}

/** What the key does; null when the window has no use for it. */
function actionFor(event: KeyboardEvent, player: SimulationPlayer): (() => void) | null {
  const { redo, undo, setRigidBodySelection } = editorStore.getState()
  const { activity, lastSolved } = player.state.get()
  const nothing = () => {}
  if (matchesShortcut(event, 'edit.redo')) return activity === 'idle' ? redo : nothing
  if (matchesShortcut(event, 'edit.undo')) return activity === 'idle' ? undo : nothing
  if (event.key === 'Escape') return () => escape(player)
  if (activity === 'baking') return nothing
  const stride = event.shiftKey ? 10 : 1
  if (matchesShortcutIgnoringShift(event, 'playback.frameForward')) return () => player.stepBy(stride)
  if (matchesShortcutIgnoringShift(event, 'playback.frameBack')) return () => player.stepBy(-stride)
  if (matchesShortcut(event, 'playback.start')) return () => player.showFrame(player.simulation.startFrame)
  if (matchesShortcut(event, 'playback.end')) return () => player.showFrame(lastSolved)
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a')
    return () => setRigidBodySelection(rigidBodyLayers(player.simulation.comp).map(({ id }) => id))
  return null
}

/** A field that is typed into, an open list, or a question above the window. */
function isForOthers(event: KeyboardEvent, dialog: HTMLElement): boolean {
  const hasOpenList = dialog.querySelector('[role="combobox"][aria-expanded="true"]') !== null
  return event.defaultPrevented || isTextEntryElement(event.target) || hasOpenList || isForeignModalOpen()
}

function consume(event: KeyboardEvent) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** The window hears every key first. The play key pans while it is held, and plays when it comes up without a pan. */
export function useSimulationKeys(dialogRef: RefObject<HTMLElement | null>, player: SimulationPlayer) {
  const currentPlayer = useEffectEvent(() => player)
  useEffect(() => {
    const dialog = dialogRef.current!
    let armedKey: string | null = null
    function disarm() {
      if (armedKey !== null) SpacePanState.setHeld(false)
      armedKey = null
    }
    function press(event: KeyboardEvent) {
      if (isForOthers(event, dialog)) return
      if (matchesShortcut(event, 'playback.toggle')) {
        if (!event.repeat) SpacePanState.resetPanned()
        armedKey = event.code
        SpacePanState.setHeld(true)
        return consume(event)
      }
      const action = actionFor(event, currentPlayer())
      if (action) {
        consume(event)
        action()
      } else if (event.key === 'Tab') keepFocusWithin(dialog, event)
    }
    /** Once the window's own controls have had the key, it goes no further. */
    function keepFromEditor(event: KeyboardEvent) {
      if (!isForOthers(event, dialog)) event.stopPropagation()
    }
    function release(event: KeyboardEvent) {
      if (event.code !== armedKey) return
      consume(event)
      disarm()
      if (!SpacePanState.panned) currentPlayer().togglePlayback()
    }
    const controller = new AbortController()
    const { signal } = controller
    window.addEventListener('keydown', press, { signal, capture: true })
    document.addEventListener('keydown', keepFromEditor, { signal })
    window.addEventListener('keyup', release, { signal, capture: true })
    window.addEventListener('blur', disarm, { signal })
    return () => {
      controller.abort()
      disarm()
    }
  }, [dialogRef])
}
