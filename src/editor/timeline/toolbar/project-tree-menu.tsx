/*
 * Offers a button that opens a popup with the compositions leading to the open one, outermost
 * first. The popup takes the tree from `parentsInTree`, and `Branches` and `ProjectTreeBranch`
 * call each other to draw it from right to left. Every entry ends in a `ProjectTreeChip`, which
 * opens its composition unless it is the current one.
 */
import { ListTree, MoveRight } from 'lucide-react'
import { useCallback, useRef, useState } from 'react'
import type { Composition } from '../../../document/records/document-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { parentsInTree, type ProjectTreeNode } from './project-tree.ts'
import { ToolbarPopup } from './toolbar-popup.tsx'
import styles from './toolbar.module.css'
import { openCompAtPlayhead } from '../open-comp-at-playhead.ts'

/** Leads to the compositions that show the open one. */
export function ProjectTreeMenu() {
  const hasComp = useEditor(({ project }) => getActiveComp(project) !== null)
  const [isOpen, setIsOpen] = useState(false)
  const buttonRef = useRef<HTMLButtonElement>(null)
  const close = useCallback(() => setIsOpen(false), [])
  // Stands after the hooks, which React needs to run in the same order on every render.
  if (!hasComp) return null
  return (
    <>
      <button
        ref={buttonRef}
        type="button"
        className={styles.textButton}
        aria-label="Project Tree"
        title="Project Tree"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ListTree aria-hidden />
        <span className={styles.buttonText}>Project Tree</span>
      </button>
      {isOpen && <ProjectTreePopup openerRef={buttonRef} onClose={close} />}
    </>
  )
}

/**
 * Mounted only while the menu is open, so the tree isn't searched at other times.
 */
function ProjectTreePopup({
  openerRef,
  onClose,
}: {
  openerRef: React.RefObject<HTMLElement | null>
  onClose: () => void
}) {
  const compositions = useEditor(({ project }) => project.compositions)
  const comp = useEditor(({ project }) => getActiveComp(project))
  if (!comp) return null
  // The nodes run upwards, from the open composition to what shows it. If D shows C, C shows B and
  // B shows the open A, the result is B with parent C, whose parent is D.
  const parents = parentsInTree(compositions, comp.id)
  return (
    <ToolbarPopup
      label={`Project Tree for ${comp.name}`}
      openerRef={openerRef}
      className={styles.treePopup}
      onClose={onClose}
    >
      <div role="presentation" className={styles.popupHeading}>
        Project Tree
      </div>
      <div className={styles.treeBranch}>
        {parents.length > 0 && <Branches nodes={parents} depth={1} />}
        <ProjectTreeChip comp={comp} badge={1} isCurrent />
      </div>
    </ToolbarPopup>
  )
}

/** What shows a composition, with an arrow towards it. */
function Branches({ nodes, depth }: { nodes: readonly ProjectTreeNode[]; depth: number }) {
  // A composition can stand in several branches but only once among its siblings, so its id will
  // do as a key.
  return (
    <>
      <div className={styles.treeColumn}>
        {nodes.map((node) => (
          <ProjectTreeBranch key={node.comp.id} node={node} depth={depth} />
        ))}
      </div>
      <Arrow />
    </>
  )
}

const Arrow = () => <MoveRight className={styles.treeArrow} aria-hidden />

/** Two levels are listed. An arrow without a start says that there are more. */
function ProjectTreeBranch({ node, depth }: { node: ProjectTreeNode; depth: number }) {
  // At depth 2 the parents themselves are not drawn. In the example above, C and B get chips, and
  // D is only the arrow before C.
  const { comp, instances, parents } = node
  return (
    <div className={styles.treeBranch}>
      {parents.length > 0 && (depth === 1 ? <Branches nodes={parents} depth={2} /> : <Arrow />)}
      <ProjectTreeChip comp={comp} badge={instances} />
    </div>
  )
}

function ProjectTreeChip({
  comp,
  badge,
  isCurrent = false,
}: {
  comp: Composition
  /**
   * Number of layers that show the next composition. A count of 1 is left out, 3 reads ×3.
   */
  badge: number
  isCurrent?: boolean
}) {
  const text = (
    <>
      <span className={styles.chipName}>{comp.name}</span>
      {badge > 1 && <span className={styles.chipBadge}>×{badge}</span>}
    </>
  )
  // A div rather than a button, as there is nothing to open. `ToolbarPopup` focuses the first
  // button when opened by key, so it passes over this chip.
  if (isCurrent) {
    return (
      <div
        role="menuitem"
        aria-disabled
        className={classNames(styles.chip, styles.currentChip)}
        title={comp.name}
        aria-current="true"
      >
        {text}
      </div>
    )
  }
  return (
    <button
      type="button"
      role="menuitem"
      className={styles.chip}
      title={`Open ${comp.name}`}
      onClick={() => openCompAtPlayhead(comp.id)}
    >
      {text}
    </button>
  )
}
