import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { clamp } from '../../../base/clamp.ts'
import { handleMacTextFieldShortcut } from '../../kit/clipboard/text-field-keys.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { leaveKeyToBrowser } from '../../kit/keys.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ResizeSeparator } from '../../kit/panel/resize-separator.tsx'
import { useStore } from '../../kit/use-store.ts'
import type { FormulaPlace } from './find-formula.ts'
import styles from './formula-editor.module.css'
import { BuildingBlockButton, editMenuItems, SkillExportButton, type SkillExportPhase } from './formula-menus.tsx'
import { FormulaPickButton, type PickedComponent, PickHint } from './formula-pick-controls.tsx'
import { FormulaSession, formulaStatusId } from './formula-session.ts'
import { FormulaStatus } from './formula-status.tsx'
import { FormulaPresetMenu } from './presets/formula-preset-menu.tsx'

const HEIGHTS = { least: 40, initial: 98, most: 640 }

const EXPORT_MESSAGES = { idle: undefined, exporting: 'Exporting AI skill…', exported: 'AI skill exported' }

function keepKey(event: KeyboardEvent) {
  leaveKeyToBrowser(event)
  if (!event.defaultPrevented) handleMacTextFieldShortcut(event.nativeEvent)
}

/** Where the formula of one modifier is written. Another modifier needs another key. */
export function FormulaEditor(place: FormulaPlace) {
  const [session] = useState(() => new FormulaSession(place))
  const text = useStore(session.state, (state) => state.text)
  const panelRef = useRef<HTMLDivElement>(null)
  const areaRef = useRef<HTMLDivElement>(null)
  /** Null while it grows with the text. */
  const [height, setHeight] = useState<number | null>(HEIGHTS.initial)
  const heightAtPress = useRef(HEIGHTS.initial)
  const [component, setComponent] = useState<PickedComponent>('whole')
  const [exportPhase, setExportPhase] = useState<SkillExportPhase>('idle')
  const isPicking = useStoreWhenOnScreen(
    ({ propPickTarget: pick }) => pick?.modifierId === place.modifierId && pick.layerId === place.layerId,
    true,
  )
  useLayoutEffect(() => session.mount(areaRef.current!, panelRef.current!), [session])
  const pick = { place, session, component }

  function resize(delta: number) {
    // The hand trembles in the double click that is to end the fitting.
    if (height === null && Math.abs(delta) < 3) return
    setHeight(clamp(Math.round(heightAtPress.current + delta), HEIGHTS.least, HEIGHTS.most))
  }

  return (
    <div ref={panelRef} className={styles.panel} data-picking={isPicking || undefined} onKeyDown={keepKey}>
      <div
        ref={areaRef}
        className={styles.area}
        data-fits={height === null || undefined}
        style={{ height: height ?? undefined }}
        onContextMenu={(event) => openContextMenu(event, editMenuItems(session.shownView()))}
      />
      <div onPointerDownCapture={() => (heightAtPress.current = areaRef.current!.offsetHeight)}>
        <ResizeSeparator
          orientation="horizontal"
          className={styles.handle}
          aria-label="Resize formula editor"
          title="Drag to resize · double-click to fit content"
          value={height ?? HEIGHTS.initial}
          onResize={resize}
          onResizeEnd={() => session.shownView().requestMeasure()}
          onDoubleClick={() => setHeight(height === null ? HEIGHTS.initial : null)}
        />
      </div>
      <div className={styles.statusRow}>
        <div id={formulaStatusId(place.modifierId)} className={styles.status}>
          {isPicking ? (
            <PickHint {...pick} onChange={setComponent} />
          ) : (
            <FormulaStatus place={place} session={session} message={EXPORT_MESSAGES[exportPhase]} />
          )}
        </div>
        <FormulaPresetMenu expression={text} onApply={(expression) => session.applyPreset(expression)} />
        <SkillExportButton phase={exportPhase} onPhase={setExportPhase} />
        <span className={styles.divider} />
        <BuildingBlockButton onInsert={(block) => session.insertBuildingBlock(block)} />
        <FormulaPickButton {...pick} isPicking={isPicking} />
      </div>
    </div>
  )
}
