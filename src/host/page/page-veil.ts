const STOPPED_INPUT = ['keydown', 'pointerdown', 'mousedown', 'click', 'dblclick', 'contextmenu', 'paste', 'drop']

/**
 * Dims the page and keeps input from it while a dialog of the system is open. Keys and buttons that are let go still
 * arrive, or they would count as held. To be made before the page listens to anything; answers its switch.
 */
export function createVeil(onPress: () => void): (isShown: boolean) => void {
  const veil = document.createElement('div')
  Object.assign(veil.style, { position: 'fixed', inset: '0', zIndex: '2147483647', background: 'rgb(0 0 0 / 0.3)' })
  const stop = (event: Event) => {
    if (!veil.isConnected) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'pointerdown') onPress()
  }
  for (const type of STOPPED_INPUT) addEventListener(type, stop, true)
  return (isShown) => (isShown ? document.documentElement.append(veil) : veil.remove())
}
