import { Clapperboard, X } from 'lucide-react'
import { useEffect, useId, useRef, type MouseEvent } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import { useChoiceKeys } from '../kit/choice-keys.ts'
import { classNames } from '../kit/class-names.ts'
import { openContextMenu } from '../kit/context-menu/context-menu-store.ts'
import { keepPointerEvents } from '../kit/popup-owner.ts'
import { useEditor } from '../kit/use-editor.ts'
import { editorStore } from '../state/editor-store.ts'
import styles from './composition-tabs.module.css'
import { openCompAtPlayhead } from './open-comp-at-playhead.ts'

const LIST_NAME = 'Open compositions'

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
  const listId = useId()
  const tabIds = comps.map((_, index) => `${listId}-${index}`)
  return (
    <div
      className={styles.tabs}
      data-tooltip-scope={LIST_NAME}
      data-compact={comps.length > MAX_WIDE_TABS}
      data-select-scope="layers"
      data-scope-neutral=""
      {...useChoiceKeys()}
    >
      {/* A list of tabs may hold nothing else, so it names them and leaves their close buttons out. */}
      <div role="tablist" aria-label={LIST_NAME} aria-owns={tabIds.join(' ')} />
      {comps.map((comp, index) => (
        <CompositionTab
          key={comp.id}
          comp={comp}
          tabId={tabIds[index]!}
          isActive={comp.id === activeCompId}
          isOnly={comps.length === 1}
        />
      ))}
    </div>
  )
}

interface CompositionTabProps {
  comp: Composition
  tabId: string
  isActive: boolean
  isOnly: boolean
}

function CompositionTab({ comp: { id, name }, tabId, isActive, isOnly }: CompositionTabProps) {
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
        id={tabId}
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
