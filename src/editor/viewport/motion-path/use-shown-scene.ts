import { useEffect, useMemo, useState } from 'react'
import type { Composition } from '../../../document/records/document-types.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useIsPointerDragging } from '../drawing/use-is-pointer-dragging.ts'
import { useActiveComp } from '../use-active-comp.ts'
import { pathWindow } from './path-entries.ts'
import { CROWD } from './path-painter.ts'

const REST_MS = 200

/**
 * The composition and the time that the paths show. A crowd of keys would make every other drag slow, so it follows
 * those when they rest or end.
 */
export function useShownScene(
  layerIds: readonly string[],
  isPathDragged: boolean,
): { comp: Composition; time: number } {
  const comp = useActiveComp((active) => active)
  const time = useEditor(({ currentTime }) => currentTime)
  const present = useMemo(() => ({ comp, time }), [comp, time])
  const ids = new Set(layerIds)
  const { winStart, winEnd } = pathWindow(time)
  const mostShown = (winEnd - winStart) * comp.fps
  const keyCount = comp.layers.reduce(
    (sum, { id, transform }) => sum + (ids.has(id) ? Math.min(mostShown, transform.position.keyframes.length) : 0),
    0,
  )
  const isWaiting = useIsPointerDragging(keyCount > CROWD) && !isPathDragged
  const [shown, setShown] = useState(present)
  if (!isWaiting && shown !== present) setShown(present)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setShown(present), REST_MS)
    return () => clearTimeout(timer)
  }, [isWaiting, present])
  return isWaiting ? shown : present
}
