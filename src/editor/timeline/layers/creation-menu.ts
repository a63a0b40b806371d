import { addCamera } from '../../commands/add-camera.ts'
import type { ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { activeLayers } from './layer-facts.ts'

type NewLayerKind = 'solid' | 'null' | 'adjustment' | 'camera' | 'convexHull' | 'connector'

/** The new layer stands directly above the topmost target. Without targets it is made for the selected layers. */
export function createLayerAbove(kind: NewLayerKind, targetIds?: readonly string[]): void {
  const { addLayer, reorderLayer } = editorStore.getState()
  const top = activeLayers(editorStore.getState()).findIndex(({ id }) => targetIds?.includes(id))
  runInUndoBatch(() => {
    if (kind === 'camera') return addCamera()
    if (kind === 'null') return void addLayer('shape', { nullLayer: true, targetIds })
    const id = kind === 'adjustment' ? addLayer('shape', { adjustment: true }) : addLayer(kind, { targetIds })
    if (top > 0) reorderLayer(id, top)
  })
}

/** `targetIds` are the layers that the menu was asked for; unset on the background. */
export function creationMenu(targetIds?: readonly string[]): Extract<ContextMenuItem, { type: 'submenu' }> {
  const create = (label: string, kind: NewLayerKind): ContextMenuItem => ({
    label,
    onSelect: () => createLayerAbove(kind, targetIds),
  })
  return {
    type: 'submenu',
    label: 'Create',
    items: [
      create('Solid', 'solid'),
      create('Null', 'null'),
      create('Adjustment', 'adjustment'),
      create('Camera', 'camera'),
      { type: 'separator' },
      create('Convex Hull', 'convexHull'),
      create('Connector', 'connector'),
    ],
  }
}
