import {
  memo,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type FocusEvent,
  type RefObject,
} from 'react'
import { flushSync } from 'react-dom'
import { classNames } from '../../kit/class-names.ts'
import { OnScreenContext, useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { LAYER_ROW } from '../element-markers.ts'
import type { CulledLayerRowProps } from '../layer-row-types.ts'
import { createRowMeasure } from './layer-row-height.ts'
import styles from './layer-row.module.css'
import { TimelineLayerRow } from './timeline-layer-row.tsx'

/**
 * The row of a layer, drawn once it first comes near the visible part of the timeline. Away from there it keeps its
 * last drawing and follows nothing, unless the user is at work in it.
 */
export const CulledLayerRow = memo(function CulledLayerRow(props: CulledLayerRowProps) {
  const { culler, className, before, ...row } = props
  const rowRef = useRef<HTMLDivElement>(null)
  const [isNear, setIsNear] = useState(false)
  const [isPressed, setIsPressed] = useState(false)
  const [hasFocus, setHasFocus] = useState(false)
  useLayoutEffect(() => culler.observe(rowRef.current!, setIsNear), [culler])
  useRelease(isPressed, () => setIsPressed(false))
  const isTarget = row.dragging || row.replaceTarget
  const isCulled = !(isNear || isPressed || hasFocus || isTarget)
  useRenameReveal(rowRef, isCulled, row.layerId, () => setIsNear(true))
  const [wasDrawn, setWasDrawn] = useState(!isCulled)
  if (!isCulled && !wasDrawn) setWasDrawn(true)

  function leaveFocus(event: FocusEvent) {
    if (!isOnlyAsked(event) && !event.currentTarget.contains(event.relatedTarget)) setHasFocus(false)
  }

  return (
    <div
      {...LAYER_ROW}
      ref={rowRef}
      role="rowgroup"
      className={classNames(styles.row, className)}
      data-culled={isCulled ? '' : undefined}
      onPointerDownCapture={() => setIsPressed(true)}
      onFocus={() => setHasFocus(true)}
      onBlur={leaveFocus}
    >
      {before}
      <OnScreenContext value={!isCulled}>
        {wasDrawn || !isCulled ? <FrozenRow isFrozen={isCulled} row={row} /> : <RowSpace layerId={row.layerId} />}
      </OnScreenContext>
    </div>
  )
})

function useRelease(isPressed: boolean, onRelease: () => void) {
  const release = useEffectEvent(onRelease)
  useEffect(() => {
    if (!isPressed) return
    const listener = () => release()
    const ends = ['pointerup', 'pointercancel', 'blur']
    for (const end of ends) window.addEventListener(end, listener, true)
    return () => {
      for (const end of ends) window.removeEventListener(end, listener, true)
    }
  }, [isPressed])
}

/** Whether the layer's row gets the field in which a name is typed, for it alone or for several layers together. */
function isToBeNamed({ renameRequestLayerId, batchRename }: EditorState, layerId: string): boolean {
  return renameRequestLayerId === layerId || (batchRename?.kind === 'layer' && batchRename.ids[0] === layerId)
}

/** A layer whose name is to be typed comes into view, at once, as the next key is already its first letter. */
function useRenameReveal(
  rowRef: RefObject<HTMLElement | null>,
  isCulled: boolean,
  layerId: string,
  onReveal: () => void,
) {
  const reveal = useEffectEvent(() => {
    rowRef.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    flushSync(onReveal)
  })
  useEffect(() => {
    if (!isCulled) return
    return editorStore.subscribe((state, before) => {
      const isNew = isToBeNamed(state, layerId) && !isToBeNamed(before, layerId)
      if (isNew) reveal()
    })
  }, [isCulled, layerId])
}

type RowProps = Omit<CulledLayerRowProps, 'culler' | 'className' | 'before'>

interface FrozenRowProps {
  isFrozen: boolean
  row: RowProps
}

function isSameDrawing(before: FrozenRowProps, next: FrozenRowProps): boolean {
  if (before.isFrozen !== next.isFrozen) return false
  const keys = Object.keys(next.row) as (keyof RowProps)[]
  return next.isFrozen || keys.every((key) => before.row[key] === next.row[key])
}

const FrozenRow = memo(function FrozenRow({ row: { layerId, ...row } }: FrozenRowProps) {
  const layer = useStoreWhenOnScreen(({ project }) => findActiveLayer(project, layerId))
  return layer && <TimelineLayerRow {...row} layer={layer} />
}, isSameDrawing)

/** Holds the place of a row that has not been in view yet. */
function RowSpace({ layerId }: { layerId: string }) {
  const [measure] = useState(createRowMeasure)
  const height = useEditor((state) => {
    const layer = findActiveLayer(state.project, layerId)
    return layer ? measure(state, layer) : 0
  })
  return <div style={{ height }} />
}
