import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { changeNames } from '../layer-change.ts'
import { numberedName } from '../names.ts'
import { matchingEffect } from '../properties/matching-properties.ts'
import { uneditableLayerIds } from '../selection-cleanup.ts'
import { getState, setState } from '../store-state.ts'

interface RenamingActions {
  /** Opens the name field of a layer or effect, or of all selected ones together. */
  startRename: (kind: 'layer' | 'effect', id: string, name?: string) => void
  /** Gives the typed name, numbered, to all that are being renamed. */
  commitBatchRename: () => void
  /** While the name goes on being typed. */
  saveBatchRename: () => void
}

function startRename(kind: 'layer' | 'effect', id: string, name?: string) {
  const { project, selectedLayerIds, selectedEffectIds } = getState()
  const layers = getActiveComp(project)?.layers ?? []
  const candidates = kind === 'layer' ? layers : layers.flatMap(({ effects }) => effects)
  const selected = kind === 'layer' ? selectedLayerIds : selectedEffectIds
  const batch = candidates.filter((item) => selected.includes(id) && selected.includes(item.id) && !item.locked)
  if (batch.length < 2) {
    return setState(kind === 'layer' ? { renameRequestLayerId: id } : { renameRequestEffectId: id })
  }
  const draft = (name ?? candidates.find((item) => item.id === id)?.name ?? '').replace(/\s+\d+$/, '')
  const others = batch.flatMap((item) => (item.id === id ? [] : item.id))
  setState({ batchRename: { kind, ids: [id, ...others], draft } })
}

function renameAll(items: readonly { name?: string }[], name: string) {
  for (const [index, item] of items.entries()) item.name = numberedName(name, index, items.length)
}

/** The same effects of the other selected layers get the same names. */
function renameMatches(draft: EditorStoreState, comp: Composition, renamed: readonly EffectInstance[]) {
  const { selectedLayerIds } = draft
  const source = comp.layers.find(({ effects }) => effects.some(({ id }) => renamed.some((effect) => effect.id === id)))
  if (!source || selectedLayerIds.length < 2 || !selectedLayerIds.includes(source.id)) return
  const locked = uneditableLayerIds(comp)
  const isTarget = (layer: Layer) => layer.id !== source.id && selectedLayerIds.includes(layer.id)
  for (const target of comp.layers) {
    if (!isTarget(target) || locked.has(target.id)) continue
    for (const { id, name } of renamed) {
      const match = matchingEffect(source, id, target)
      if (match && !match.locked && name !== undefined) match.name = name
    }
  }
}

function commitBatchRename() {
  const { batchRename } = getState()
  const name = batchRename?.draft.trim()
  if (!batchRename || !name) return setState({ batchRename: null })
  changeNames((comp, draft) => {
    draft.batchRename = null
    const isNamed = ({ id }: { id: string }) => batchRename.ids.includes(id)
    if (batchRename.kind === 'layer') {
      const locked = uneditableLayerIds(comp)
      return renameAll(
        comp.layers.filter((layer) => isNamed(layer) && !locked.has(layer.id)),
        name,
      )
    }
    const effects = comp.layers.flatMap((layer) => layer.effects.filter((effect) => isNamed(effect) && !effect.locked))
    renameAll(effects, name)
    renameMatches(draft, comp, effects)
  })
}

function saveBatchRename() {
  const { batchRename } = getState()
  commitBatchRename()
  setState({ batchRename })
}

export const renamingActions: RenamingActions = { startRename, commitBatchRename, saveBatchRename }
