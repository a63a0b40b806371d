import { pathsShareTopology } from '../../../document/paths/path-model.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { type ResolvedPenTarget, resolvePenTarget } from '../drawing/pen-target.ts'

/** Where a path layer has its path. */
export const SHAPE_PATH = 'props.shape.path'

type PathOwner = Pick<ResolvedPenTarget, 'layer' | 'path'>

/** Names the path among all of the composition. */
export function pathKey({ layer, path }: PathOwner): string {
  return `${layer.id}|${path}`
}

/** The path as it is by now; null when the pen has gone on to another one. */
export function presentTarget(target: PathOwner): ResolvedPenTarget | null {
  const present = resolvePenTarget()
  return present && pathKey(present) === pathKey(target) ? present : null
}

/** The mask that the path belongs to; null for the path of a layer. */
export function maskOf({ layer, path }: PathOwner): EffectInstance | null {
  return layer.effects.find(({ id }) => path === `effects.${id}.path`) ?? null
}

function keepAnchorCentered({ layer, path }: PathOwner) {
  if (path === SHAPE_PATH) editorStore.getState().autoCenterShapeAnchor(layer.id)
}

/** The path becomes this one at the playhead. */
export function writePath(target: PathOwner, value: PathValue): void {
  if (maskOf(target)?.locked) return
  const { setPropertyValue, currentTime } = editorStore.getState()
  runInUndoBatch(() => {
    // As by a drag: other selected keyframes keep paths of their own.
    setPropertyValue(target.layer.id, target.path, value, currentTime, { interactive: true })
    keepAnchorCentered(target)
  })
}

/**
 * For edits that add or take points: all keyframes with the same points get them alike, so that they still blend.
 * Answers whether the edit was possible.
 */
export function changePoints(target: ResolvedPenTarget, edit: (path: PathValue) => PathValue | null): boolean {
  const { layer, path, value } = target
  if (maskOf(target)?.locked || !edit(value)) return false
  runInUndoBatch(() => {
    editorStore
      .getState()
      .mutatePathTopology(layer.id, path, (each) => (pathsShareTopology(each, value) ? edit(each) : each))
    keepAnchorCentered(target)
  })
  return true
}
