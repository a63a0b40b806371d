import { labelTextOf } from './element-tooltip.ts'

/*
 * The browser shows a tooltip of its own for "title". While the editor's tooltips are on, each title therefore moves
 * into "data-app-tooltip".
 */

const adopted = new WeakSet<Element>()
const addedLabels = new WeakMap<Element, string>()

function removeAddedLabel(element: Element) {
  const label = addedLabels.get(element)
  if (label !== undefined && element.getAttribute('aria-label') === label) element.removeAttribute('aria-label')
  addedLabels.delete(element)
}

function hasAccessibleName(element: Element): boolean {
  return (
    element.matches('[aria-label], [aria-labelledby], [alt]') ||
    element.textContent.trim() !== '' ||
    labelTextOf(element) !== ''
  )
}

export function adoptTitleAttribute(element: Element) {
  if (element.matches('iframe, frame')) return
  removeAddedLabel(element)
  const title = element.getAttribute('title')
  if (!title) {
    if (adopted.has(element)) element.removeAttribute('data-app-tooltip')
    adopted.delete(element)
    return
  }
  adopted.add(element)
  element.setAttribute('data-app-tooltip', title)
  element.setAttribute('title', '')
  if (hasAccessibleName(element)) return
  element.setAttribute('aria-label', title)
  addedLabels.set(element, title)
}

export function adoptTitlesWithin(root: Element) {
  for (const element of [root, ...root.querySelectorAll('[title]')]) {
    if (element.getAttribute('title')) adoptTitleAttribute(element)
  }
}

/** Gives every element its title back. */
export function restoreTitles() {
  for (const element of document.querySelectorAll('[data-app-tooltip]')) {
    if (!adopted.delete(element)) continue
    element.setAttribute('title', element.getAttribute('data-app-tooltip')!)
    element.removeAttribute('data-app-tooltip')
    removeAddedLabel(element)
  }
}
