import { useEffect, useLayoutEffect, useState } from 'react'
import type { Layer } from '../../document/records/layer-types.ts'
import { classNames } from '../kit/class-names.ts'
import type { DropState } from './drops/timeline-drops.ts'
import { timelineTracks } from './element-markers.ts'
import type { LinkMode, TimelineLayerRowProps } from './layer-row-types.ts'
import { CulledLayerRow } from './layers/culled-layer-row.tsx'
import { RowCuller } from './layers/row-culler.ts'
import styles from './timeline-panel.module.css'
import { createLayerReorder, type LayerReorder } from './tracks/layer-reorder.ts'

interface LayerStackProps {
  layers: readonly Layer[]
  pxPerSec: number
  trackPad: number
  labelWidth: number
  linkMode: LinkMode
  isLocked: boolean
  drop: DropState
}

/** A row for each layer, and the line that tells where dragged ones would land. */
export function LayerStack({ layers, isLocked, drop, ...common }: LayerStackProps) {
  const [culler] = useState(() => new RowCuller())
  useLayoutEffect(() => {
    culler.setRoot(timelineTracks())
    return () => culler.setRoot(null)
  }, [culler])
  const [reorder, setReorder] = useState<LayerReorder | null>(null)
  const [drag] = useState(() => createLayerReorder(setReorder))
  useEffect(() => drag.cancel, [drag])
  const insertionIndex = reorder?.dropIndex ?? drop.insertionIndex

  function rowProps(layer: Layer, index: number): TimelineLayerRowProps {
    return {
      ...common,
      layer,
      index,
      onReorderStart: drag.start,
      onReorderMove: drag.move,
      onReorderEnd: drag.end,
      dragging: reorder?.ids.has(layer.id) ?? false,
      replaceTarget: drop.replaceTargets.includes(layer.id),
      suppressHover: drop.suppressHover,
    }
  }

  const hasLineBelow = layers.length > 0 && insertionIndex === layers.length
  return (
    <div
      role="table"
      aria-label="Layers"
      aria-disabled={isLocked || undefined}
      className={isLocked ? styles.lockedLayers : styles.layers}
    >
      {layers.map((layer, index) => (
        <CulledLayerRow
          key={layer.id}
          culler={culler}
          className={layer.id === drop.effectTarget ? classNames('fx-drop-target', styles.effectTarget) : undefined}
          before={insertionIndex === index ? <DropLine isFirst={index === 0} /> : undefined}
          {...rowProps(layer, index)}
        />
      ))}
      {hasLineBelow && <DropLine isFirst={false} />}
    </div>
  )
}

/** Between two rows, or inside the first one. */
function DropLine({ isFirst }: { isFirst: boolean }) {
  return <div className={styles.dropLine} data-first={isFirst} aria-hidden />
}
