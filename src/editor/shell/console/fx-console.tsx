import { Search } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { lastPointerPosition } from '../../commands/command-dispatcher.ts'
import { registerCommandHandler } from '../../commands/command-handlers.ts'
import { FxConsoleStore } from '../../commands/fx-console-store.ts'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { useStore } from '../../kit/use-store.ts'
import { EffectPresetLibrary } from '../../services/presets/preset-library.ts'
import type { EditorState } from '../../state/editor-store.ts'
import {
  type FxConsoleItem,
  listConsoleItems,
  readFxConsoleRecents,
  recordFxConsoleRecent,
  searchConsoleItems,
} from './console-items.ts'
import { ConsoleResults } from './console-results.tsx'
import styles from './fx-console.module.css'

/** To the edges of the window, in pixels. */
const MARGIN = 8

function toggleAtPointer() {
  const { x, y } = lastPointerPosition()
  FxConsoleStore.toggle(x, y)
}

/** One search for commands, effects and presets, at the pointer. Each opening starts afresh. */
export function FxConsoleHost() {
  useEffect(() => registerCommandHandler('view.fxConsole', toggleAtPointer), [])
  const { open, x, y } = useStore(FxConsoleStore)
  return open ? <FxConsole x={x} y={y} /> : null
}

/** Centred on the point at first; as it grows it only moves up, and only as far as it must. */
function usePlacement(panelRef: RefObject<HTMLElement | null>, x: number, y: number) {
  useLayoutEffect(() => {
    const panel = panelRef.current!
    const keepInside = (start: number, room: number) => Math.round(Math.max(MARGIN, Math.min(start, room - MARGIN)))
    panel.style.left = `${keepInside(x - panel.offsetWidth / 2, innerWidth - panel.offsetWidth)}px`
    let top = y - panel.offsetHeight / 2
    function place() {
      top = keepInside(top, innerHeight - panel.offsetHeight)
      panel.style.top = `${top}px`
    }
    place()
    const observer = new ResizeObserver(place)
    observer.observe(panel)
    return () => observer.disconnect()
  }, [panelRef, x, y])
}

/** The row that a key leads to; null for keys that belong to the field. */
function rowAfterKey({ key, shiftKey }: KeyboardEvent, results: readonly FxConsoleItem[], from: number): number | null {
  const count = results.length
  if (key === 'Home') return 0
  if (key === 'End') return Math.max(0, count - 1)
  if (key !== 'ArrowDown' && key !== 'ArrowUp' && key !== 'Tab') return null
  const step = key === 'ArrowUp' || (key === 'Tab' && shiftKey) ? count - 1 : 1
  const round = results.map((_, index) => (from + step * (index + 1)) % count)
  return round.find((index) => results[index]!.enabled) ?? from
}

function apply(item: FxConsoleItem | undefined) {
  if (!item?.enabled) return
  FxConsoleStore.hide()
  recordFxConsoleRecent(item.id)
  item.run()
}

/** The playhead may run on while the console is open. */
const offersTheSame = (a: EditorState, b: EditorState) =>
  a.project === b.project && a.selectedLayerIds === b.selectedLayerIds

function FxConsole({ x, y }: { x: number; y: number }) {
  const panelRef = useRef<HTMLDivElement>(null)
  const fieldRef = useRef<HTMLInputElement>(null)
  const listId = useId()
  const [recents] = useState(readFxConsoleRecents)
  const [{ query, row }, setSearch] = useState({ query: '', row: 0 })
  const state = useStoreWhenOnScreen((present) => present, true, offersTheSame)
  const presets = useStore(EffectPresetLibrary, ({ entries }) => entries)
  const results = searchConsoleItems(listConsoleItems(state, presets), query, recents)
  const highlighted = Math.max(0, Math.min(row, results.length - 1))
  const search = (text: string) => setSearch({ query: text, row: 0 })
  const highlight = (index: number) => index !== row && setSearch({ query, row: index })

  // The effects browser only follows the presets folder while it is shown.
  useEffect(() => void EffectPresetLibrary.refresh(), [])
  usePlacement(panelRef, x, y)
  useFocusReturn(panelRef)
  useLayoutEffect(() => fieldRef.current!.focus(), [])
  usePopupClosing(panelRef, FxConsoleStore.hide, undefined, () => (query ? search('') : FxConsoleStore.hide()))

  function takeKey(event: KeyboardEvent) {
    if (isComposingKey(event.nativeEvent)) return
    const next = rowAfterKey(event, results, highlighted)
    if (next !== null) highlight(next)
    else if (event.key === 'Enter') apply(results[highlighted])
    else return
    event.preventDefault()
  }

  return (
    <div
      ref={panelRef}
      role="dialog"
      aria-label="FX Console"
      className={styles.panel}
      // The field keeps the focus, wherever the press is.
      onMouseDown={(event) => event.target !== fieldRef.current && event.preventDefault()}
      onContextMenu={(event) => event.preventDefault()}
    >
      <div className={styles.header}>
        <Search aria-hidden />
        <input
          ref={fieldRef}
          type="text"
          role="combobox"
          aria-label="Search effects, presets and commands"
          aria-expanded={results.length > 0}
          aria-controls={listId}
          aria-activedescendant={results.length > 0 ? `${listId}${highlighted}` : undefined}
          placeholder="Search effects, presets and commands…"
          autoComplete="off"
          spellCheck={false}
          value={query}
          onChange={(event) => search(event.target.value)}
          onKeyDown={takeKey}
          // A window that opens meanwhile takes over the keys.
          onBlur={({ relatedTarget }) => relatedTarget?.closest('[role="dialog"]') && FxConsoleStore.hide()}
        />
        <kbd aria-hidden>ESC</kbd>
      </div>
      {query.trim() !== '' && (
        <ConsoleResults id={listId} {...{ results, highlighted }} onHighlight={highlight} onApply={apply} />
      )}
    </div>
  )
}
