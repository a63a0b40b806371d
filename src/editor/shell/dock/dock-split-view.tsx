import { Fragment, useLayoutEffect, useRef } from 'react'
import { ResizeSeparator } from '../../kit/panel/resize-separator.tsx'
import { copyLayoutSizes, fitSplitToRoot, minPanelExtent } from '../../state/dock/dock-fitting.ts'
import {
  defaultDockLayout,
  DOCK_GUTTER,
  findDockSplit,
  layoutSignature,
  type DockLayout,
  type DockSplit,
} from '../../state/dock/dock-layout.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { DockGroupView } from './dock-group-view.tsx'
import styles from './dock.module.css'
import { groupShowsTabBar } from './tab-bar-rule.ts'

export function DockNodeView({ node }: { node: DockLayout }) {
  return node.kind === 'group' ? <DockGroupView group={node} /> : <DockSplitView split={node} />
}

const axisOf = ({ dir }: DockSplit) => (dir === 'row' ? 'width' : 'height')

/** What the children share, in pixels. */
function availableExtent(element: HTMLElement, split: DockSplit): number {
  return element.getBoundingClientRect()[axisOf(split)] - DOCK_GUTTER * (split.children.length - 1)
}

function DockSplitView({ split }: { split: DockSplit }) {
  const elementRef = useRef<HTMLDivElement>(null)
  const { id, dir, sizeBasis, children, sizes } = split
  // Before the frame is painted, so that no frame shows the old proportions: now, and whenever the size changes.
  useLayoutEffect(() => fitToScreen(elementRef.current!, id), [id, dir, sizeBasis])
  useLayoutEffect(() => {
    const element = elementRef.current!
    const observer = new ResizeObserver(() => fitToScreen(element, id))
    observer.observe(element)
    return () => observer.disconnect()
  }, [id])
  const minimum = dir === 'row' ? 'minWidth' : 'minHeight'
  const minimums = children.map((child) => minPanelExtent(child, axisOf(split), groupShowsTabBar))
  const gutters = DOCK_GUTTER * (children.length - 1)
  /** Where there isn't room for all of them, each gives its part, so that none reaches out of the window. */
  const roomFor = (extent: number) => {
    const share = extent / minimums.reduce((sum, each) => sum + each)
    return `min(${extent}px, (100% - ${gutters}px) * ${share})`
  }
  return (
    <div ref={elementRef} className={styles.split} style={{ flexDirection: dir }}>
      {children.map((child, index) => (
        <Fragment key={child.id}>
          {index > 0 && (
            <ResizeSeparator
              orientation={dir === 'row' ? 'vertical' : 'horizontal'}
              aria-label={`Resize panels ${dir === 'row' ? 'horizontally' : 'vertically'}`}
              value={sizes[index - 1]!}
              onResize={(delta, start) => resizeNeighbours(elementRef.current!, id, index, delta, start)}
              onDoubleClick={() => restoreSizes(id, index)}
            />
          )}
          <div className={styles.child} style={{ flexGrow: sizes[index], [minimum]: roomFor(minimums[index]!) }}>
            <DockNodeView node={child} />
          </div>
        </Fragment>
      ))}
    </div>
  )
}

function fitToScreen(element: HTMLElement, splitId: string) {
  const split = findDockSplit(DockStore.get().layout, splitId)
  if (!split) return
  const fitted = fitSplitToRoot(split, availableExtent(element, split), groupShowsTabBar)
  if (fitted !== split) DockStore.resize(splitId, fitted.sizes, fitted.sizeBasis)
}

/** Moves the separator before child `index`; none of its two neighbours gets too small. */
function resizeNeighbours(element: HTMLElement, splitId: string, index: number, delta: number, startSize: number) {
  const split = findDockSplit(DockStore.get().layout, splitId)
  const [before, after] = [split?.children[index - 1], split?.children[index]]
  if (!split || !before || !after) return
  const extent = availableExtent(element, split)
  if (extent <= 0) return
  const [minBefore, minAfter] = [before, after].map((child) => minPanelExtent(child, axisOf(split), groupShowsTabBar))
  const pair = (split.sizes[index - 1]! + split.sizes[index]!) * extent
  const wanted = startSize * extent + delta
  const size = Math.max(minBefore!, Math.min(wanted, Math.max(minBefore!, pair - minAfter!)))
  const sizes = [...split.sizes]
  sizes[index - 1] = size / extent
  sizes[index] = Math.max(0, pair - size) / extent
  DockStore.resize(splitId, sizes, extent)
}

/** The default proportions, if the layout still has the default's shape; else the two neighbours get the same size. */
function restoreSizes(splitId: string, index: number) {
  const { layout, rootSize } = DockStore.get()
  const initial = defaultDockLayout(rootSize.width, rootSize.height)
  if (layoutSignature(layout) === layoutSignature(initial)) {
    DockStore.replaceLayout(copyLayoutSizes(layout, initial))
    return
  }
  const split = findDockSplit(layout, splitId)
  if (!split) return
  const sizes = [...split.sizes]
  sizes[index - 1] = sizes[index] = (sizes[index - 1]! + sizes[index]!) / 2
  DockStore.resize(splitId, sizes)
}
