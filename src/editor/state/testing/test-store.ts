import { createComposition, createLayer, type NewLayerOptions } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer, LayerType } from '../../../document/records/layer-types.ts'
import { changeDocumentWithoutUndo } from '../document-commit.ts'
import { findLayer, getActiveComp } from '../document-lookups.ts'
import { editorStore } from '../editor-store.ts'
import { clearHistory } from '../undo-history.ts'

// For tests of actions: a store with one composition of 1000 × 1000 pixels, 10 s at 25 frames a second.

export const actions = editorStore.getInitialState()

const template = createComposition({ width: 1000, height: 1000, duration: 10, fps: 25 })

/** A layer with its name as its id. */
export function testLayer(
  type: LayerType,
  id: string,
  members: Partial<Layer> = {},
  options: NewLayerOptions = {},
): Layer {
  return { ...createLayer(type, template, { name: id, ...options }), id, ...members }
}

export function openTestComp(layers: readonly Layer[], members: Partial<Composition> = {}): void {
  editorStore.setState(editorStore.getInitialState())
  changeDocumentWithoutUndo((draft) => {
    const comp = { ...structuredClone(template), id: 'comp', ...members, layers: structuredClone([...layers]) }
    draft.project.compositions = [comp]
    draft.project.activeCompId = comp.id
    draft.openCompIds = [comp.id]
  })
  clearHistory()
}

export function activeComp(): Composition {
  return getActiveComp(editorStore.getState().project)!
}

export function layerNamed(id: string): Layer {
  const layer = findLayer(activeComp(), id) ?? activeComp().layers.find(({ name }) => name === id)
  if (!layer) throw new Error(`No layer ${id}`)
  return layer
}

export function layerNames(): string[] {
  return activeComp().layers.map(({ name }) => name)
}
