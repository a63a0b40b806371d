/*
 * Changes several traits of one layer in a single tool call. Lock, parent and the order of the
 * trims are checked before the first store action, so a call refused for one of these changes
 * nothing. Then each given argument gets its own action, with unlocking first, timing after the
 * other changes and locking last. The answer is read by id afterwards, as trims may land elsewhere
 * than asked.
 */
import { BLEND_MODES } from '../../document/effects/blend-mode-menus.ts'
import type { Composition } from '../../document/records/document-types.ts'
import { isLayerLockedInComp } from '../../document/records/solo-and-lock.ts'
import { findLayer, isAncestorOrSelf } from '../../editor/state/document-lookups.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { mcpTool, McpToolError } from '../mcp-tool.ts'
import { summarizeActiveLayer } from '../summaries.ts'
import { requireActiveLayer } from '../tool-targets.ts'
import { LAYER_ID_ARG, MAX_DURATION, NAME_ARG } from './shared-arguments.ts'

/** Bounded, as simulations and sound are worked out from a layer's start. */
function layerTimeArg(description: string) {
  return { type: 'number', minimum: -MAX_DURATION, maximum: MAX_DURATION, description } as const
}

/**
 * The second check covers the layer itself and its descendants: if B follows A, neither A nor B
 * can become the parent of A.
 */
function checkParent(parentId: string, comp: Composition, layerId: string) {
  if (!findLayer(comp, parentId)) throw new McpToolError(`No layer ${parentId} in the active composition.`)
  if (isAncestorOrSelf(comp, layerId, parentId)) throw new McpToolError('That parent would create a parenting loop.')
}

interface Timing {
  readonly startAt?: number
  readonly inPoint?: number
  readonly outPoint?: number
}

/**
 * The move comes first because it carries both ends along: with `startAt` 10 and `outPoint` 12,
 * trimming before moving would shift the end away from 12.
 */
function applyTiming(id: string, { startAt, inPoint, outPoint }: Timing) {
  const { moveLayersInTime, trimLayersToTime } = editorStore.getState()
  if (startAt !== undefined) moveLayersInTime([{ id, targetIn: startAt }])
  const trim = (edge: 'in' | 'out', time: number | undefined) =>
    time !== undefined && trimLayersToTime([id], edge, time)
  // Neither end passes the other, so the out point makes room first and is set for good last.
  if ((outPoint ?? -Infinity) > requireActiveLayer(id).layer.outPoint) trim('out', outPoint)
  // For a layer from 0 to 5 with new ends 8 and 10, the end has already gone to 10, so the start
  // can reach 8. For one from 5 to 10 with new ends 1 and 3, the start goes to 1 here, and the end
  // can then reach 3.
  trim('in', inPoint)
  trim('out', outPoint)
}

export const updateLayer = mcpTool({
  name: 'update_layer',
  title: 'Update Layer',
  description:
    "Changes a layer's name, switches and timing: visibility, lock, parent, blend mode, stack position, start time and trims. Returns the layer as it is afterwards: a trim leaves at least one frame and stops where the layer's footage ends.",
  properties: {
    layerId: LAYER_ID_ARG,
    name: NAME_ARG,
    visible: { type: 'boolean', description: 'Whether the layer is drawn.' },
    locked: { type: 'boolean', description: 'A locked layer refuses edits; false unlocks it before other changes.' },
    parentId: {
      type: ['string', 'null'],
      description: 'The layer to follow, or null for none. The layer stays where it is on screen at the playhead.',
    },
    blendMode: { type: 'string', enum: BLEND_MODES, description: 'How the layer mixes with those below it.' },
    index: { type: 'integer', minimum: 0, description: 'Position in the stack; 0 is the top.' },
    startAt: layerTimeArg('Seconds. Moves the layer with its keyframes so that its in point lands here.'),
    inPoint: layerTimeArg('Seconds. Trims the start without moving the layer.'),
    outPoint: layerTimeArg('Seconds. Trims the end without moving the layer.'),
  },
  required: ['layerId'],
  run(args) {
    const { comp, layer } = requireActiveLayer(args.layerId)
    const { id } = layer
    const { name, visible, locked, parentId, blendMode, index, inPoint, outPoint } = args
    const changesMore = Object.keys(args).some((key) => key !== 'layerId' && key !== 'locked')
    // A call that also unlocks is judged by a copy with `locked` false, so it may go on to edit;
    // Solo can still refuse it. A call with nothing but `locked` skips the check, or a locked
    // layer could never be unlocked.
    if (changesMore && isLayerLockedInComp(locked === false ? { ...layer, locked } : layer, comp)) {
      throw new McpToolError(`Layer "${layer.name}" is locked (or suppressed by Solo).`)
    }
    if (parentId) checkParent(parentId, comp, id)
    // A missing end counts as infinite, so a single trim passes. Equal times are refused.
    if ((inPoint ?? -Infinity) >= (outPoint ?? Infinity)) {
      throw new McpToolError('"inPoint" must be before "outPoint".')
    }
    const store = editorStore.getState()
    if (locked === false) store.updateLayer(id, (draft) => void (draft.locked = false))
    if (name !== undefined) store.renameLayer(id, name)
    if (visible !== undefined) store.updateLayer(id, (draft) => void (draft.visible = visible))
    // Null gets through here and detaches the layer; only undefined means no change.
    if (parentId !== undefined) store.setLayerParent(id, parentId)
    if (blendMode !== undefined) store.setLayerBlendMode(id, blendMode)
    // An index past the end means the bottom: 99 among 4 layers becomes 3.
    if (index !== undefined) store.reorderLayer(id, Math.min(index, comp.layers.length - 1))
    applyTiming(id, args)
    // Comes last, as a locked layer refuses edits.
    if (locked) store.updateLayer(id, (draft) => void (draft.locked = true))
    return summarizeActiveLayer(id)
  },
})
