import type { DockPanelId } from '../../state/dock/dock-panels.ts'
import styles from './dock.module.css'

interface PanelHost {
  element: HTMLElement
  /** What the user has scrolled. Browsers forget it when an element moves. What has left the panel isn't held. */
  scrolled: WeakMap<Element, { left: number; top: number }>
}

const hosts = new Map<DockPanelId, PanelHost>()
let parkingArea: HTMLElement | null = null

function createHost(panel: DockPanelId): PanelHost {
  const element = document.createElement('div')
  element.className = `${styles.host}`
  element.dataset['dockPanel'] = panel
  const host: PanelHost = { element, scrolled: new WeakMap() }
  const note = ({ target }: Event) => {
    const isShown = element.parentElement !== parkingArea
    if (isShown && target instanceof Element) host.scrolled.set(target, { left: 0, top: 0 })
  }
  element.addEventListener('scroll', note, { capture: true, passive: true })
  parkingArea?.append(element)
  return host
}

function findHost(panel: DockPanelId): PanelHost {
  const host = hosts.get(panel) ?? createHost(panel)
  hosts.set(panel, host)
  return host
}

/** The element that holds a panel's content for the life of the page. It moves; the content stays as it is. */
export const panelHost = (panel: DockPanelId): HTMLElement => findHost(panel).element

function move(element: HTMLElement, target: HTMLElement) {
  // Where browsers can, the live element moves without resetting what it holds.
  if ('moveBefore' in target && element.isConnected && target.isConnected) target.moveBefore(element, null)
  else target.append(element)
}

/** Shows the panel in a slot of the layout. Answers what takes it out again. */
export function attachPanelHost(panel: DockPanelId, slot: HTMLElement): () => void {
  const { element, scrolled } = findHost(panel)
  move(element, slot)
  for (const inner of element.querySelectorAll('*')) {
    const offset = scrolled.get(inner)
    if (offset) inner.scrollTo({ ...offset, behavior: 'instant' })
  }
  return () => {
    // Another slot may have taken it over already.
    if (element.parentElement !== slot) return
    for (const inner of element.querySelectorAll('*')) {
      if (scrolled.has(inner)) scrolled.set(inner, { left: inner.scrollLeft, top: inner.scrollTop })
    }
    if (parkingArea) move(element, parkingArea)
    else element.remove()
  }
}

/** Where panels that are mounted but not shown stay, with a size. */
export function openParkingArea(area: HTMLElement): () => void {
  parkingArea = area
  for (const { element } of hosts.values()) if (!element.isConnected) area.append(element)
  return () => {
    if (parkingArea === area) parkingArea = null
  }
}
