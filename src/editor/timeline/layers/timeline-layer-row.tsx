import { ChevronDown, ChevronRight } from 'lucide-react'
import { useCallback, useEffect, useRef, useState, type MouseEvent } from 'react'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { precompSourceTime } from '../../../document/evaluation/time-remap.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { LabelColorPopup, type LabelColorPopupProps } from '../../kit/label-color/label-color-popup.tsx'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { useStore } from '../../kit/use-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { findComp, getActiveComp } from '../../state/document-lookups.ts'
import { hoveredLayerStore } from '../../services/viewport-input-state.ts'
import { column, layerLineMarkers, STRIP_AREA } from '../element-markers.ts'
import cells from '../label-cells.module.css'
import type { TimelineLayerRowProps } from '../layer-row-types.ts'
import { useClickGuard, type ClickGuard } from './click-guard.ts'
import { activeLayers, isRowLocked } from './layer-facts.ts'
import { LayerLinks } from './layer-links.tsx'
import { LayerMarkers } from './layer-markers.tsx'
import { layerMenuItems } from './layer-menu.tsx'
import { LayerName } from './layer-name.tsx'
import { pickFit, takePick } from './layer-picks.ts'
import { isAnimatedAnywhere } from './layer-property-list.ts'
import { LayerPropertyRows } from './layer-property-rows.tsx'
import styles from './layer-row.module.css'
import { LeadingSwitches, TrailingSwitches } from './layer-switches.tsx'
import { LayerTimingBar } from './layer-timing-bar.tsx'
import { useLockBlinkRequests } from './lock-blink.ts'
import { LOCKED_ROW_HANDLERS } from './locked-row-guard.ts'
import { useReorderDrag } from './reorder-drag.ts'
import { selectRow } from './row-selection.ts'

/** A layer's line, with its switches at the left and its bar in time, and below it the rows of its properties. */
export function TimelineLayerRow(props: TimelineLayerRowProps) {
  const { layer, dragging, replaceTarget } = props
  const rowRef = useRef<HTMLDivElement>(null)
  const isTarget = dragging || replaceTarget
  const isLocked = useStoreWhenOnScreen((state) => isRowLocked(layer, activeLayers(state)), isTarget)
  // Followed everywhere, as it changes the height of the list.
  const isExpanded = useStoreWhenOnScreen(({ expandedLayerIds }) => expandedLayerIds.includes(layer.id), true)
  useLockBlinkRequests(rowRef, layer)
  return (
    <div ref={rowRef} {...(isLocked && LOCKED_ROW_HANDLERS)}>
      <LayerLine {...props} isLocked={isLocked} isExpanded={isExpanded} />
      {isExpanded && <LayerPropertyRows {...props} isLocked={isLocked} />}
    </div>
  )
}

interface LayerLineProps extends TimelineLayerRowProps {
  isLocked: boolean
  isExpanded: boolean
}

function LayerLine(props: LayerLineProps) {
  const { layer, pxPerSec, trackPad, labelWidth, isLocked } = props
  const isSelected = useStoreWhenOnScreen(({ selectedLayerIds }) => selectedLayerIds.includes(layer.id))
  const fit = useStoreWhenOnScreen((state) => pickFit(state, layer.id))
  const clicks = useClickGuard()
  const area = { pxPerSec, trackPad, labelWidth }

  function onClick(event: MouseEvent) {
    if (takePick(event, layer)) return event.stopPropagation()
    const isOnEmptyStrip = event.target instanceof Element && event.target.matches('[data-strip-area]')
    if (!isOnEmptyStrip && !clicks.takesClick()) selectRow(layer.id, event)
  }

  return (
    <div
      {...layerLineMarkers(layer.id, isLocked)}
      role="row"
      aria-selected={isSelected}
      className={classNames(
        styles.line,
        !props.suppressHover && styles.hoverable,
        isSelected && styles.selected,
        props.replaceTarget && styles.replaceTarget,
        props.dragging && styles.dragging,
        fit === 'target' && styles.pickTarget,
        fit === 'unfit' && styles.unfit,
      )}
      data-pick-target={fit === 'target' ? '' : undefined}
      data-pick-unfit={fit === 'unfit' ? '' : undefined}
      onPointerDownCapture={clicks.reset}
      // Not even its switches take a click that was meant for the pick.
      onClickCapture={(event) => fit === 'unfit' && event.stopPropagation()}
      onPointerEnter={() => !isLocked && hoveredLayerStore.set(layer.id)}
      onPointerLeave={() => hoveredLayerStore.clear(layer.id)}
      onClick={onClick}
      onContextMenu={(event) => openLayerMenu(event, layer)}
    >
      <LayerLabels {...props} clicks={clicks} />
      <div {...STRIP_AREA} role="cell" className={styles.strip}>
        <LayerTimingBar layer={layer} area={area} isLocked={isLocked} isSelected={isSelected} clicks={clicks} />
        <LayerMarkers layer={layer} area={area} isLocked={isLocked} />
      </div>
    </div>
  )
}

/** Everything left of the time area. It stays in place while that scrolls. */
function LayerLabels({ clicks, ...props }: LayerLineProps & { clicks: ClickGuard }) {
  const { layer, isLocked } = props
  const renaming = useRenaming(layer, isLocked)
  const reorder = useReorderDrag(props, isLocked, clicks)
  return (
    <div
      {...reorder}
      role="rowheader"
      className={classNames(cells.cells, styles.labels)}
      style={{ width: props.labelWidth }}
      onDoubleClick={(event) => answerDoubleClick(event, layer, renaming.start)}
    >
      <LeadingSwitches layer={layer} />
      <ExpandToggle layer={layer} isExpanded={props.isExpanded} />
      <LabelColorSwatch layer={layer} />
      <span className={classNames(cells.icon, styles.icon)} {...column('icon')}>
        <LayerTypeIcon layer={layer} />
      </span>
      <LayerName layer={layer} isRenaming={renaming.isRenaming} onRenamed={renaming.end} />
      <TrailingSwitches layer={layer} />
      <LayerLinks layer={layer} linkMode={props.linkMode} />
    </div>
  )
}

/** The name opens for typing by itself when a command asks for it. */
function useRenaming(layer: Layer, isLocked: boolean) {
  const [isRenaming, setIsRenaming] = useState(false)
  const isRequested = useStoreWhenOnScreen(({ renameRequestLayerId }) => renameRequestLayerId === layer.id)
  if (isRequested && !isLocked && !isRenaming) setIsRenaming(true)
  useEffect(() => {
    if (!isRequested) return
    const { clearRenameRequest, requestLockBlink } = editorStore.getState()
    if (isLocked) requestLockBlink(layer.id)
    clearRenameRequest()
  }, [isRequested, isLocked, layer.id])
  const start = useCallback(() => setIsRenaming(true), [])
  const end = useCallback(() => setIsRenaming(false), [])
  return { isRenaming, start, end }
}

/** Opens a nested composition at the time that it shows now, and the name of any other layer for typing. */
function answerDoubleClick({ target }: MouseEvent, layer: Layer, startRenaming: () => void) {
  if (!(target instanceof Element) || target.closest('button, input, [data-lock-toggle], [data-solo-toggle]')) return
  const { project, currentTime, openComp } = editorStore.getState()
  if (layer.props.type === 'precomp') {
    const { compId } = layer.props.precomp
    const context = makeEvaluationContext(getActiveComp(project)!)
    openComp(compId, precompSourceTime(layer, findComp(project, compId) ?? undefined, currentTime, context))
  } else if (target.closest('[data-layer-name]')) startRenaming()
}

function openLayerMenu(event: MouseEvent, layer: Layer) {
  const { parentPickLayerId, cancelParentPick, selectedLayerIds, selectLayers, setActiveTool } = editorStore.getState()
  if (parentPickLayerId) {
    event.preventDefault()
    event.stopPropagation()
    return cancelParentPick()
  }
  setActiveTool('select')
  if (!selectedLayerIds.includes(layer.id)) selectLayers([layer.id])
  openContextMenu(event, layerMenuItems(layer))
}

function ExpandToggle({ layer, isExpanded }: { layer: Layer; isExpanded: boolean }) {
  const Chevron = isExpanded ? ChevronDown : ChevronRight
  return (
    <span className={cells.expander} data-expand-toggle="">
      {isAnimatedAnywhere(layer) && (
        <button
          {...keepPointerEvents}
          type="button"
          className={styles.expander}
          aria-label={isExpanded ? 'Collapse layer properties' : 'Expand layer properties'}
          aria-expanded={isExpanded}
          onClick={(event) => {
            event.stopPropagation()
            editorStore.getState().toggleExpanded(layer.id)
          }}
        >
          <Chevron aria-hidden />
        </button>
      )}
    </span>
  )
}

function LabelColorSwatch({ layer }: { layer: Layer }) {
  const { colors } = useStore(LabelColorOverrides)
  const [anchor, setAnchor] = useState<LabelColorPopupProps['anchor'] | null>(null)
  return (
    <span {...keepPointerEvents} className={cells.swatch}>
      <button
        type="button"
        className={styles.swatch}
        style={{ background: layerLabelColor(layer, colors) }}
        aria-label={`Change label color for ${layer.name}`}
        title="Label color"
        onClick={({ currentTarget }) => setAnchor(currentTarget.getBoundingClientRect())}
      />
      {anchor && (
        <LabelColorPopup
          layerId={layer.id}
          {...(layer.labelColor && { current: layer.labelColor })}
          anchor={anchor}
          onClose={() => setAnchor(null)}
        />
      )}
    </span>
  )
}
