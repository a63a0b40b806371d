import { isModalOpen } from './modal-gate.ts'
import { getState, setState } from './store-state.ts'
import { isTextEntryElement } from './text-entry.ts'

const SCOPES = ['layers', 'keyframes', 'effects', 'files', 'puppet', 'points', 'mesh', 'tracking'] as const

/** What was worked on last: copy, delete and the like act on the selection of that kind. */
export type SelectionScope = (typeof SCOPES)[number]
/** Keyframes are selected in either of two panels. */
type SelectionArea = 'timeline' | 'graph'

interface ScopeHandler {
  hasSelection: () => boolean
  clearSelection: () => void
}

let scope: SelectionScope = 'layers'
let area: SelectionArea = 'timeline'
let clearsLayersNext = false
const handlers = new Map<SelectionScope, ScopeHandler>()

export function getSelectionScope(): SelectionScope {
  return scope
}

/** What copy, delete and the like act on: of a path without selected points, its layer. */
export function getEditedScope(): SelectionScope {
  return scope === 'points' && !handlers.get('points')?.hasSelection() ? 'layers' : scope
}

export function setSelectionScope(newScope: SelectionScope, newArea: SelectionArea = 'timeline'): void {
  scope = newScope
  area = newArea
  clearsLayersNext = false
}

export function isGraphKeyframeScope(): boolean {
  return scope === 'keyframes' && area === 'graph'
}

/** For the panel that owns the selection. Answers how to take the handler back, unless another has replaced it. */
export function registerScopeHandler(ofScope: SelectionScope, handler: ScopeHandler): () => void {
  handlers.set(ofScope, handler)
  return () => {
    if (handlers.get(ofScope) === handler) handlers.delete(ofScope)
  }
}

function followPointer({ target }: Event) {
  if (!(target instanceof Element)) return
  const element = target.closest('[data-select-scope]')
  const found = SCOPES.find((name) => name === element?.getAttribute('data-select-scope'))
  if (target.closest('[data-scope-neutral]')) {
    // Who edits a layer means that by the next Delete, not a file that was selected before.
    if (scope === 'files' && found && found !== 'files') setSelectionScope('layers')
  } else if (found) setSelectionScope(found, element?.closest('[data-graph-editor]') ? 'graph' : 'timeline')
}

let isTrackerInstalled = false
let isEscapeInstalled = false

/** The scope follows the pointer: panels mark their elements with "data-select-scope". */
export function installScopeTracker(): void {
  if (isTrackerInstalled) return
  isTrackerInstalled = true
  // Before the panels' own handlers, which may ask for the scope.
  window.addEventListener('pointerdown', followPointer, { capture: true })
}

/** Escape ends a pick or clears the selection of the scope; pressed again, that of the layers. */
export function installEscapeHandler(): void {
  if (isEscapeInstalled) return
  isEscapeInstalled = true
  window.addEventListener('keydown', handleEscape, { capture: true })
}

function handleEscape(event: KeyboardEvent) {
  if ((event.ctrlKey || event.metaKey) && event.shiftKey && event.key.toLowerCase() === 'a') {
    event.preventDefault()
    event.stopImmediatePropagation()
    const escape = { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true, composed: true }
    ;(event.target ?? window).dispatchEvent(new KeyboardEvent('keydown', escape))
    return
  }
  if (event.key !== 'Escape' || event.defaultPrevented || (isModalOpen() && scope !== 'tracking')) return
  if (!cancelPick() && (isLeftToOthers(event.target) || !clearNextSelection())) return
  event.preventDefault()
  event.stopPropagation()
}

function cancelPick(): boolean {
  const isPicking = getState().propPickTarget !== null
  if (isPicking) setState({ propPickTarget: null })
  return isPicking
}

/** What closes or ends on Escape gets the key first: text fields, the pen, open menus and floating windows. */
function isLeftToOthers(target: EventTarget | null): boolean {
  return isTextEntryElement(target) || getState().penDrawing || document.querySelector('[data-takes-escape]') !== null
}

function clearScope(ofScope: SelectionScope): boolean {
  const handler = handlers.get(ofScope)
  if (!handler?.hasSelection()) return false
  handler.clearSelection()
  return true
}

function clearNextSelection(): boolean {
  if (clearsLayersNext) {
    clearsLayersNext = false
    return clearScope('layers')
  }
  if (!clearScope(scope)) return clearScope('layers')
  clearsLayersNext = scope !== 'layers'
  return true
}
