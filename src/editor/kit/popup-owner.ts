import type { SyntheticEvent } from 'react'

const owners = new WeakMap<Node, Node>()

/** Lists and menus hang under the page's body. This remembers the control that opened one. */
export function setPopupOwner(popup: Element, owner: Element) {
  owners.set(popup, owner)
}

/** Whether the node lies in the element, or in a popup that was opened from within it, however deep. */
export function containsWithPopups(element: Element, node: EventTarget | null): boolean {
  let current = node instanceof Node ? node : null
  while (current) {
    if (element.contains(current)) return true
    current = ownerOf(current)
  }
  return false
}

function ownerOf(node: Node): Node | null {
  for (let current: Node | null = node; current; current = current.parentNode) {
    const owner = owners.get(current)
    if (owner) return owner
  }
  return null
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** For what lies above a control that would otherwise take the same press: a row that selects itself, say. */
export const keepPointerEvents = {
  onPointerDown: stop,
  onMouseDown: stop,
  onClick: stop,
  onDoubleClick: stop,
}
