import type { ReactNode } from 'react'
import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

export interface MenuAction {
  type?: undefined
  label: string
  icon?: ReactNode
  /** As text: `${modifierKeyPrefix()}D`. */
  shortcut?: string
  danger?: boolean
  disabled?: boolean
  tooltip?: string
  /** Runs when the menu is closed already. */
  onSelect: () => void
}

export interface Submenu {
  type: 'submenu'
  label: string
  icon?: ReactNode
  items: readonly ContextMenuItem[]
  disabled?: boolean
  tooltip?: string
}

export interface IconOption {
  label: string
  icon: ReactNode
  active?: boolean
  onSelect: () => void
}

export type ContextMenuItem =
  | { type: 'header'; label: string }
  | { type: 'separator' }
  | { type: 'iconRow'; ariaLabel?: string; options: readonly IconOption[] }
  | Submenu
  | MenuAction

interface ContextMenuState {
  open: boolean
  /** The pointer, in pixels of the window. */
  x: number
  y: number
  items: readonly ContextMenuItem[]
  /** Where the menu was asked for. */
  owner: Element | null
  /** By the menu key; the menu then takes the focus. */
  isByKey: boolean
}

const store = createStore<ContextMenuState>({ open: false, x: 0, y: 0, items: [], owner: null, isByKey: false })

/** The editor's one context menu. */
export const ContextMenuStore: ReadableStore<ContextMenuState> & {
  readonly show: (x: number, y: number, items: readonly ContextMenuItem[]) => void
  readonly hide: () => void
} = {
  ...store,
  show: (x, y, items) => store.set({ open: true, x, y, items, owner: null, isByKey: false }),
  hide: () => store.set({ open: false }),
}

type MenuRequest = Pick<MouseEvent, 'preventDefault' | 'stopPropagation' | 'clientX' | 'clientY' | 'button' | 'target'>

/** Answers a context-menu event with these items. Menus of inner elements win over those around them. */
export function openContextMenu(event: MenuRequest, given: readonly ContextMenuItem[]) {
  // Menus are put together of groups that may be empty, and a separator has to divide two.
  const isEntry = (item: ContextMenuItem | undefined) => item !== undefined && item.type !== 'separator'
  const items = given.filter(
    (item, index) => isEntry(item) || (isEntry(given[index + 1]) && given.slice(0, index).some(isEntry)),
  )
  event.preventDefault()
  event.stopPropagation()
  store.set({
    open: true,
    x: event.clientX,
    y: event.clientY,
    items,
    owner: event.target instanceof Element ? event.target : null,
    isByKey: event.button === -1,
  })
}
