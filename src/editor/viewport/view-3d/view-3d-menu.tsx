import { Box, ChevronDown, Focus, Footprints, Grid3x3, Image, Maximize, Square, Video } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from '../../kit/class-names.ts'
import { ContextMenuItemList } from '../../kit/context-menu/context-menu-item-list.tsx'
import type { ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import menuStyles from '../../kit/context-menu/context-menu.module.css'
import { moveMenuFocus } from '../../kit/context-menu/context-menu.tsx'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { usePlaceBeside } from '../../kit/place-beside.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { useStore } from '../../kit/use-store.ts'
import type { View3DInput } from './input/view-3d-input.ts'
import type { View3DCommand } from './input/view-3d-keys.ts'
import type { SurfaceMode } from './shown-layers.ts'
import styles from './view-3d-footer.module.css'
import type { View3DState } from './view-3d.ts'
import { VIEW_LABEL_NAMES, type ViewFace } from './view-navigator.ts'

/** Each with its key, and its outline on the cube of the icon. */
const FACES: readonly (readonly [face: ViewFace, key: string, outline: string])[] = [
  ['front', 'Numpad 1', 'M3 9h12v12H3Z'],
  ['back', 'Ctrl+Numpad 1', 'M9 3h12v12H9Z'],
  ['right', 'Numpad 3', 'M15 9l6-6v12l-6 6Z'],
  ['left', 'Ctrl+Numpad 3', 'M3 9l6-6v12l-6 6Z'],
  ['top', 'Numpad 7', 'M3 9l6-6h12l-6 6Z'],
  ['bottom', 'Ctrl+Numpad 7', 'M3 21l6-6h12l-6 6Z'],
]

export const VIEW3D_DISPLAY_MODES: readonly { value: SurfaceMode; label: string }[] = [
  { value: 'textured', label: 'Textured' },
  { value: 'solid', label: 'Solid' },
  { value: 'wireframe', label: 'Wireframe' },
]

const MODE_ICONS: Readonly<Record<SurfaceMode, ReactNode>> = {
  textured: <Image size={18} strokeWidth={1.25} />,
  solid: <Square size={18} strokeWidth={1.25} fill="currentColor" />,
  wireframe: <Square size={18} strokeWidth={1.25} />,
}

function FaceIcon({ outline }: { outline: string }) {
  return (
    <svg
      viewBox="0 0 24 24"
      width={18}
      height={18}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.25}
      strokeLinejoin="round"
      aria-hidden
    >
      <path d={outline} fill="currentColor" fillOpacity={0.6} stroke="none" />
      <path d="M3 9h12v12H3ZM3 9l6-6h12v12l-6 6M15 9l6-6" />
    </svg>
  )
}

function menuItems(input: View3DInput, { hud, framing, display }: View3DState): ContextMenuItem[] {
  // A narrow panel has no room for them in its bar.
  const modes = VIEW3D_DISPLAY_MODES.map(({ value, label }) => ({
    label,
    icon: MODE_ICONS[value],
    active: value === display.mode,
    onSelect: () => input.view.setDisplay({ mode: value }),
  }))
  const runs = (command: View3DCommand) => ({ onSelect: () => input.run(command) })
  const projection = hud.isOrthographic && !framing ? 'Perspective' : 'Orthographic'
  const faces = FACES.map(([face, key, outline]) => ({
    label: `${VIEW_LABEL_NAMES[face]} (${key})`,
    icon: <FaceIcon outline={outline} />,
    active: hud.label.startsWith(VIEW_LABEL_NAMES[face]),
    ...runs({ kind: 'snap', view: face }),
  }))
  return [
    { label: 'Frame All', icon: <Maximize />, shortcut: 'Home', ...runs({ kind: 'frameAll' }) },
    { label: 'Frame Selected', icon: <Focus />, shortcut: 'Numpad .', ...runs({ kind: 'frameSelected' }) },
    { type: 'separator' },
    {
      label: framing ? 'Exit Camera View' : 'Camera View',
      icon: <Video />,
      shortcut: 'Numpad 0',
      ...runs({ kind: 'camera' }),
    },
    { type: 'header', label: 'Viewing angle' },
    { type: 'iconRow', ariaLabel: 'Viewing angle', options: faces },
    { label: projection, icon: <Box />, shortcut: 'Numpad 5', ...runs({ kind: 'ortho' }) },
    { label: 'Walk Navigation', icon: <Footprints />, shortcut: 'Shift+`', ...runs({ kind: 'walk' }) },
    { type: 'header', label: 'Display mode' },
    { type: 'iconRow', ariaLabel: 'Display mode', options: modes },
    { type: 'separator' },
    {
      label: `${display.overlays ? 'Hide' : 'Show'} Grid & Cameras`,
      icon: <Grid3x3 />,
      shortcut: 'Shift+Alt+Z',
      ...runs({ kind: 'overlays' }),
    },
  ]
}

export function View3DMenu({ input }: { input: View3DInput }) {
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [openedBy, setOpenedBy] = useState<'key' | 'pointer' | null>(null)
  const label = useStore(input.view.state, ({ hud }) => hud.label)
  return (
    <>
      <button
        ref={buttonRef}
        type="button"
        className={styles.menuButton}
        aria-label={`3D view: ${label}`}
        title={`${label} · choose viewing angle and navigation`}
        aria-haspopup="menu"
        aria-expanded={openedBy !== null}
        onClick={({ detail }) => setOpenedBy(openedBy ? null : detail === 0 ? 'key' : 'pointer')}
      >
        View
        <ChevronDown />
      </button>
      {openedBy && (
        <OpenMenu {...{ input, buttonRef }} takesFocus={openedBy === 'key'} onClose={() => setOpenedBy(null)} />
      )}
    </>
  )
}

interface OpenMenuProps {
  input: View3DInput
  buttonRef: RefObject<HTMLButtonElement | null>
  takesFocus: boolean
  onClose: () => void
}

function OpenMenu({ input, buttonRef, takesFocus, onClose }: OpenMenuProps) {
  const menuRef = useRef<HTMLDivElement>(null)
  const state = useStore(input.view.state)
  usePopupClosing(menuRef, onClose, buttonRef)
  useFocusReturn(menuRef)
  usePlaceBeside(menuRef, () => buttonRef.current!.getBoundingClientRect(), ['above', 'below'])
  useLayoutEffect(() => {
    if (takesFocus) menuRef.current!.querySelector('button')?.focus()
  }, [takesFocus])
  return createPortal(
    <div
      ref={menuRef}
      role="menu"
      aria-label="3D navigation"
      className={classNames(menuStyles.panel, menuStyles.menu)}
      onKeyDown={moveMenuFocus}
    >
      <ContextMenuItemList items={menuItems(input, state)} hide={onClose} />
    </div>,
    document.body,
  )
}
