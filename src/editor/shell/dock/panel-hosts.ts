import type { DockPanelId } from '../../state/dock/dock-panels.ts'
import styles from './dock.module.css'

const hosts = new Map<DockPanelId, HTMLElement>()
let parkingArea: HTMLElement | null = null

/** The element that holds a panel's content for the life of the page. It moves; the content stays as it is. */
export function panelHost(panel: DockPanelId): HTMLElement {
  let host = hosts.get(panel)
  if (!host) {
    host = document.createElement('div')
    host.className = `${styles.host}`
    host.dataset['dockPanel'] = panel
    hosts.set(panel, host)
    parkingArea?.append(host)
  }
  return host
}

function move(host: HTMLElement, target: HTMLElement) {
  // Where browsers can, the live element moves without resetting what it holds.
  if ('moveBefore' in target && host.isConnected && target.isConnected) target.moveBefore(host, null)
  else target.append(host)
}

/** Shows the panel in a slot of the layout. Answers what takes it out again. */
export function attachPanelHost(panel: DockPanelId, slot: HTMLElement): () => void {
  const host = panelHost(panel)
  move(host, slot)
  return () => {
    // Another slot may have taken it over already.
    if (host.parentElement !== slot) return
    if (parkingArea) move(host, parkingArea)
    else host.remove()
  }
}

/** Where panels that are mounted but not shown stay, with a size. */
export function openParkingArea(area: HTMLElement): () => void {
  parkingArea = area
  for (const host of hosts.values()) if (!host.isConnected) area.append(host)
  return () => {
    if (parkingArea === area) parkingArea = null
  }
}
