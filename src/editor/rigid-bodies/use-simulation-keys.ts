import { useEffect, useEffectEvent } from 'react'
import { rigidBodyLayers } from '../../rigid-bodies/rigid-body-settings.ts'
import { matchesShortcut, matchesShortcutIgnoringShift } from '../commands/shortcuts.ts'
import { watchToolWindowKeys } from '../commands/tool-window-keys.ts'
import { editorStore } from '../state/editor-store.ts'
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

export function useSimulationKeys(player: SimulationPlayer) {
  const runKey = useEffectEvent((event: KeyboardEvent) => {
    const action = actionFor(event, player)
    action?.()
    return action !== null
  })
  const togglePlayback = useEffectEvent(() => player.togglePlayback())
  useEffect(() => watchToolWindowKeys({ runKey, togglePlayback }), [])
}
