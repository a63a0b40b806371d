import { Clapperboard, X } from 'lucide-react'
import { useEffect, useRef, type MouseEvent } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import { useChoiceKeys } from '../kit/choice-keys.ts'
import { classNames } from '../kit/class-names.ts'
import { openContextMenu } from '../kit/context-menu/context-menu-store.ts'
import { keepPointerEvents } from '../kit/popup-owner.ts'
import { useEditor } from '../kit/use-editor.ts'
import { editorStore } from '../state/editor-store.ts'
import styles from './composition-tabs.module.css'
import { openCompAtPlayhead } from './open-comp-at-playhead.ts'

/** With more tabs they are narrow and have no icon. */
const MAX_WIDE_TABS = 8

/** Answered by the dialog of the composition's settings. */
const OPEN_SETTINGS_EVENT = 'quorvel:open-comp-settings'

const closeComp = (compId: string) => editorStore.getState().closeComp(compId)

/** The open compositions. */
export function CompositionTabs() {
  const compIds = useEditor((state) => state.openCompIds)
  const compositions = useEditor(({ project }) => project.compositions)
  const activeCompId = useEditor(({ project }) => project.activeCompId)
  const comps = compIds.flatMap((id) => compositions.find((comp) => comp.id === id) ?? [])
  return (
    <div
      role="tablist"
      aria-label="Open compositions"
      className={styles.tabs}
      data-compact={comps.length > MAX_WIDE_TABS}
      {...useChoiceKeys()}
    >
      {comps.map((comp) => (
        <CompositionTab key={comp.id} comp={comp} isActive={comp.id === activeCompId} isOnly={comps.length === 1} />
      ))}
    </div>
  )
}

interface CompositionTabProps {
  comp: Composition
  isActive: boolean
  isOnly: boolean
}

function CompositionTab({ comp: { id, name }, isActive, isOnly }: CompositionTabProps) {
  const tabRef = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isActive) tabRef.current!.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])
  const menu = (event: MouseEvent) =>
    openContextMenu(event.nativeEvent, [{ label: 'Close', onSelect: () => closeComp(id) }])
  return (
    <div ref={tabRef} className={classNames(styles.tab, isActive && styles.active)} onContextMenu={menu}>
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        title={name}
        className={styles.choice}
        onClick={() => openCompAtPlayhead(id)}
        onMouseDown={(event) => {
          if (event.button !== 1) return
          event.preventDefault()
          closeComp(id)
        }}
        onDoubleClick={() => window.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail: id }))}
      >
        <Clapperboard aria-hidden />
        <span>{name}</span>
      </button>
      <button
        type="button"
        aria-label={`Close ${name}`}
        title={isOnly ? 'Keep at least one composition open' : `Close ${name}`}
        disabled={isOnly}
        className={styles.close}
        {...keepPointerEvents}
        onClick={(event) => {
          event.stopPropagation()
          closeComp(id)
        }}
      >
        <X aria-hidden />
      </button>
    </div>
  )
}
