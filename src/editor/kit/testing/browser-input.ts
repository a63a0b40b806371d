import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { cdp } from 'vitest/browser'
// Its types say what `cdp()` can do.
import type {} from '@vitest/browser-playwright'
import '../theme/interface.css'
import { ContextMenuStore } from '../context-menu/context-menu-store.ts'
import { applyTheme } from '../theme/apply-theme.ts'
import { DEFAULT_THEME_SETTINGS } from '../../../document/color/theme-settings.ts'

/*
 * For browser tests of interface code: mounts components and moves the browser's own mouse, so that hovering, focus,
 * pointer capture and clicks come about as they do for a user. Keys: `userEvent.keyboard` of vitest/browser.
 */

// Arriving in the middle of the page's first test, it would push aside what the mouse aims at.
await document.fonts.load("13px 'Inter Variable'")

let root: Root | null = null

/** Replaces the page's content. Later calls update it; `unmount` clears it. */
export function mount(content: ReactNode): HTMLElement {
  if (!root) {
    applyTheme(DEFAULT_THEME_SETTINGS, { persist: false })
    const host = document.createElement('div')
    host.id = 'root'
    document.body.replaceChildren(host)
    root = createRoot(host)
    lastEvent = 0
  }
  flushSync(() => root!.render(content))
  return document.getElementById('root')!
}

export function unmount() {
  flushSync(() => root?.unmount())
  root = null
  // It would lie over what the next test mounts.
  ContextMenuStore.hide()
  document.body.replaceChildren()
}

/** Two frames later, when the page shows all that has changed. */
export const redrawn = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))

interface Point {
  x: number
  y: number
}

type ModifierKey = 'Alt' | 'Control' | 'Meta' | 'Shift'
const MODIFIER_BITS: Record<ModifierKey, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }
const BUTTON_BITS = { none: 0, left: 1, right: 2, middle: 4 }
type Button = keyof typeof BUTTON_BITS

let pressed: Button = 'none'
let position: Point = { x: 0, y: 0 }
let underMouse: Element | null = null

/** Between two events, however long a busy machine takes for each: a double click stays one. */
const STEP_SECONDS = 0.01
/** When the last event happened, in seconds since 1970. */
let lastEvent = 0
const now = () => (performance.timeOrigin + performance.now()) / 1000

/** Tests run in a frame, which the mouse's coordinates don't know. */
function toPagePoint({ x, y }: Point): Point {
  const frame = window.frameElement?.getBoundingClientRect()
  if (!frame) return { x, y }
  return { x: frame.x + (x * frame.width) / innerWidth, y: frame.y + (y * frame.height) / innerHeight }
}

async function send(type: string, button: Button, keys: readonly ModifierKey[], more: object = {}) {
  const modifiers = keys.reduce((bits, key) => bits | MODIFIER_BITS[key], 0)
  lastEvent = lastEvent ? lastEvent + STEP_SECONDS : now()
  const [buttons, timestamp] = [BUTTON_BITS[pressed], lastEvent]
  const event = { type, button, buttons, modifiers, timestamp, ...toPagePoint(position), ...more }
  await cdp().send('Input.dispatchMouseEvent', event as never)
}

export function centerOf(element: Element): Point {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x: x + width / 2, y: y + height / 2 }
}

function hasLeft(target: Element): boolean {
  const { x, y } = centerOf(target)
  return target.isConnected && Math.hypot(x - position.x, y - position.y) > 1
}

export const mouse = {
  async moveTo(target: Element | Point, ...keys: ModifierKey[]) {
    // The browser doesn't say that the mouse left what was removed under it, so React would miss what it enters next.
    // A hand passes other places on its way.
    if (underMouse?.isConnected === false && pressed === 'none') {
      position = { x: 0, y: 0 }
      await send('mouseMoved', pressed, keys)
    }
    // Once more when what is aimed at has moved meanwhile, as by a panel that has loaded.
    do {
      position = target instanceof Element ? centerOf(target) : target
      await send('mouseMoved', pressed, keys)
    } while (target instanceof Element && hasLeft(target) && pressed === 'none')
    underMouse = document.elementFromPoint(position.x, position.y)
  },
  async moveBy(x: number, y: number, ...keys: ModifierKey[]) {
    await mouse.moveTo({ x: position.x + x, y: position.y + y }, ...keys)
  },
  async press(button: Exclude<Button, 'none'> = 'left', clickCount = 1, ...keys: ModifierKey[]) {
    pressed = button
    await send('mousePressed', button, keys, { clickCount })
  },
  async release(clickCount = 1, ...keys: ModifierKey[]) {
    const button = pressed
    pressed = 'none'
    await send('mouseReleased', button, keys, { clickCount })
  },
  async click(target: Element | Point, button: Exclude<Button, 'none'> = 'left') {
    await mouse.moveTo(target)
    await mouse.press(button)
    await mouse.release()
  },
  async wheel(deltaX: number, deltaY: number) {
    await send('mouseWheel', 'none', [], { deltaX, deltaY })
  },
}
