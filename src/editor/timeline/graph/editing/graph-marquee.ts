/*
 * Makes the drag that selects keyframes with a rectangle. Each move draws the rectangle, collects
 * the keyframes with a point in or near it, and passes them to the store when the list differs
 * from the last one. The selection is built anew from what was selected at the press, so keyframes
 * the rectangle leaves again drop out.
 */
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { mergeKeyframeRefs } from '../../../state/selection-records.ts'
import { pointsBetween, refOf } from '../view/graph-points.ts'
import type { GraphView } from '../view/graph-view.ts'
import type { GraphDrag } from './graph-drag.ts'
import { isSameKeyframeList } from '../../../state/properties/keyframe-set.ts'

/** How far the rectangle reaches around itself. */
const REACH = 4

/** Selects what a rectangle touches, in addition with Shift. A click on free space selects nothing. */
export function createMarquee(view: GraphView, isAdditive: boolean): GraphDrag {
  const base = isAdditive ? editorStore.getState().selectedKeyframes : []
  // Null and not an empty list, so the first move counts as a change even when it finds nothing,
  // and a plain marquee then replaces the old selection.
  let last: readonly KeyframeRef[] | null = null

  function select(found: readonly KeyframeRef[]) {
    if (last && isSameKeyframeList(last, found)) return
    last = found
    editorStore.getState().selectKeyframes(mergeKeyframeRefs(base, found), false, !isAdditive)
  }

  return {
    scrolls: view.store.get().autoFit ? 'x' : 'both',
    hasBegun: (dx, dy) => Math.max(Math.abs(dx), Math.abs(dy)) >= 3,
    apply({ x, y, dx, dy }) {
      // The press lies at x - dx, and the drag may go any way: with x 40 and dx -60 it was at 100,
      // so left is 40 and the width 60.
      const [left, top] = [Math.min(x, x - dx), Math.min(y, y - dy)]
      const rect = { x: left, y: top, w: Math.abs(dx), h: Math.abs(dy) }
      view.marks.set({ marquee: rect })
      const found = new Map<string, KeyframeRef>()
      for (const point of pointsBetween(view.content(), left - REACH, left + rect.w + REACH)) {
        const isInside = point.y >= top - REACH && point.y <= top + rect.h + REACH
        // Keyed by series and keyframe, so a keyframe with several points inside is counted once.
        if (isInside) found.set(`${point.series.key}\0${point.key.id}`, refOf(point.series, point.key))
      }
      select([...found.values()])
    },
    end({ hasMoved, isCancelled }) {
      if (!hasMoved && !isCancelled && !isAdditive) editorStore.getState().clearKeyframeSelection()
    },
  }
}
