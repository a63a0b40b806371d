import type { Asset } from '../../../document/records/document-types.ts'
import type { ProjectItemRef } from '../../kit/drag-data.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { afterOpenStep, watchForWork } from '../../services/user-work.ts'
import { editorStore } from '../../state/editor-store.ts'
import { addLate } from '../../state/late-edits.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { keepImport } from '../imports/imported-item.ts'
import { importDroppedFiles } from './import-dropped-files.ts'

/** Puts the layers into the stack in the order of the items, with the first at `index`. Answers their ids. */
function addLayersAt<Item>(items: readonly Item[], index: number, add: (item: Item) => string | null): string[] {
  const { reorderLayer } = editorStore.getState()
  const created: string[] = []
  for (const item of items.toReversed()) {
    const layerId = add(item)
    if (!layerId) continue
    if (index > 0) reorderLayer(layerId, index)
    created.unshift(layerId)
  }
  return created
}

function selectCreated(layerIds: readonly string[]) {
  if (layerIds.length > 0) editorStore.getState().selectLayers(layerIds)
}

function addAssetLayer({ id, type, name, width, height, duration }: Asset): string {
  return editorStore.getState().addLayer(type, {
    assetId: id,
    name,
    ...(width && height && { assetSize: { x: width, y: height } }),
    ...(duration !== undefined && { assetDuration: duration }),
  })
}

/** A composition is no layer of itself. */
function addCompLayer(compId: string): string | null {
  const { project, addCompAsLayer } = editorStore.getState()
  return compId === project.activeCompId ? null : (addCompAsLayer(compId) ?? null)
}

/** Answers the new layer; null for what is gone or can't be one. */
export function addProjectItem({ kind, id }: ProjectItemRef): string | null {
  if (kind === 'comp') return addCompLayer(id)
  const asset = editorStore.getState().project.assets.find((candidate) => candidate.id === id)
  return asset ? addAssetLayer(asset) : null
}

export function addProjectItemsAt(items: readonly ProjectItemRef[], index: number): void {
  runInUndoBatch(() => selectCreated(addLayersAt(items, index, addProjectItem)))
}

/**
 * Files take a while to read. If the user has gone on working meanwhile, the selection stays; if in another composition,
 * only the project gets them, and if in another project, nothing does.
 */
export async function addDroppedFilesAt(files: Promise<readonly File[]>, index: number): Promise<void> {
  const { id: projectId, activeCompId } = editorStore.getState().project
  const hasGoneOn = watchForWork()
  const items = await importDroppedFiles(files)
  await afterOpenStep()
  const { project, selectedLayerIds } = editorStore.getState()
  if (items.length === 0) return
  if (project.id !== projectId) {
    showStatusMessage('The import has ended, as another project was opened.')
    return
  }
  if (project.activeCompId !== activeCompId) {
    addLate(() => items.forEach((item) => keepImport(item)))
    showStatusMessage('Imported into the project. Another composition is open now, so no layers were added.')
    return
  }
  addLate(() => {
    const created = addLayersAt(items, index, (item) => {
      keepImport(item)
      return addProjectItem({ kind: item.type === 'precomp' ? 'comp' : 'asset', id: item.id })
    })
    // Selecting the layers, even for a moment, would end the drawing of a mask and drop the selected keyframes.
    if (hasGoneOn()) editorStore.setState({ selectedLayerIds })
    else selectCreated(created)
  })
}
