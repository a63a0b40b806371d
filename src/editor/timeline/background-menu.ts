import type { MouseEvent } from 'react'
import { pasteLayers } from '../commands/paste-layers.ts'
import { shortcutLabel } from '../commands/shortcuts.ts'
import { openContextMenu, type ContextMenuItem } from '../kit/context-menu/context-menu-store.ts'
import { getEditorClipboard } from '../state/editor-clipboard.ts'
import { LAYER_ROW_SELECTOR } from './element-markers.ts'
import { creationMenu } from './layers/creation-menu.ts'

const OWN_MENUS = `${LAYER_ROW_SELECTOR}, [role="slider"], [role="menu"], [data-property-picker-window]`

function backgroundItems(): ContextMenuItem[] {
  return [
    {
      label: 'Paste',
      shortcut: shortcutLabel('edit.paste'),
      disabled: getEditorClipboard()?.kind !== 'layers',
      onSelect: pasteLayers,
    },
    { type: 'separator' },
    creationMenu(),
  ]
}

/** The menu of what no row has taken. */
export function openBackgroundMenu(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest(OWN_MENUS)) return
  openContextMenu(event.nativeEvent, backgroundItems())
}
