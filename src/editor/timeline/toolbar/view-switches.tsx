import { ChartGantt, ChartSpline, Lock, LockOpen, Network, SquaresIntersect } from 'lucide-react'
import { memo } from 'react'
import { SegmentedControl } from '../../kit/controls/segmented-control.tsx'
import { useStore } from '../../kit/use-store.ts'
import { useShortcutOverrides } from '../../commands/shortcuts.ts'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'
import type { LinkMode } from '../layer-row-types.ts'
import { MarkerLockStore } from '../markers/marker-stores.ts'
import { SwitchButton } from './switch-button.tsx'
import styles from './toolbar.module.css'
import { titleWithShortcut } from './transport-controls.tsx'

interface LinkSwitchProps {
  linkMode: LinkMode
  onChange: (linkMode: LinkMode) => void
  segmented: boolean
}

/** What the link column of the rows shows. */
export function LinkSwitch({ linkMode, onChange, segmented }: LinkSwitchProps) {
  const overrides = useShortcutOverrides()
  const withKeys = (text: string) => titleWithShortcut(text, 'view.linkColumn', overrides)
  if (segmented) {
    return (
      <SegmentedControl
        ariaLabel="Link column"
        className={styles.segments}
        value={linkMode}
        options={[
          { value: 'parent', label: <Network />, ariaLabel: 'Show parent column', title: withKeys('Parent column') },
          {
            value: 'matte',
            label: <SquaresIntersect />,
            ariaLabel: 'Show stencil column',
            title: withKeys('Stencil column'),
          },
        ]}
        onChange={onChange}
      />
    )
  }
  const isMatte = linkMode === 'matte'
  return (
    <SwitchButton
      pressed={isMatte}
      label={isMatte ? 'Show parent column' : 'Show stencil column'}
      title={withKeys(isMatte ? 'Stencil column, click for Parent' : 'Parent column, click for Stencil')}
      onClick={() => onChange(isMatte ? 'parent' : 'matte')}
    >
      {isMatte ? <SquaresIntersect /> : <Network />}
    </SwitchButton>
  )
}

function graphButtonTitle(isOpen: boolean, plotted: number): string {
  if (isOpen) return 'Graph Editor, click for layer strips'
  if (plotted === 0) return 'Graph Editor, use each property’s graph toggle to choose curves'
  return `Graph Editor, plot ${plotted} enabled ${plotted === 1 ? 'property' : 'properties'}`
}

interface ViewSwitchProps {
  /** How many properties the graph editor would plot. */
  plotted: number
  segmented: boolean
}

/** Layer strips or graph editor. */
export function ViewSwitch({ plotted, segmented }: ViewSwitchProps) {
  const isOpen = useStore(GraphEditorStore, (state) => state.open)
  const overrides = useShortcutOverrides()
  const withKeys = (text: string) => titleWithShortcut(text, 'view.graphEditor', overrides)
  if (segmented) {
    return (
      <SegmentedControl
        ariaLabel="Timeline view"
        className={styles.segments}
        value={isOpen ? 'graph' : 'timeline'}
        options={[
          { value: 'timeline', label: <ChartGantt />, ariaLabel: 'Show layer strips', title: withKeys('Timeline') },
          {
            value: 'graph',
            label: <ChartSpline />,
            ariaLabel: 'Show graph editor',
            title: withKeys('Graph Editor'),
          },
        ]}
        onChange={(view) => {
          if (view === 'timeline') GraphEditorStore.close()
          else if (!isOpen) GraphEditorStore.toggle()
        }}
      />
    )
  }
  return (
    <SwitchButton
      pressed={isOpen}
      label={isOpen ? 'Show layer strips' : 'Show graph editor'}
      title={withKeys(graphButtonTitle(isOpen, plotted))}
      onClick={GraphEditorStore.toggle}
    >
      <ChartSpline />
    </SwitchButton>
  )
}

/** Freezes all markers. */
export const MarkerLockButton = memo(function MarkerLockButton() {
  const isLocked = useStore(MarkerLockStore, (state) => state.markersLocked)
  const label = isLocked ? 'Unlock markers' : 'Lock markers'
  return (
    <SwitchButton pressed={isLocked} label={label} title={label} onClick={MarkerLockStore.toggleMarkersLocked}>
      {isLocked ? <Lock /> : <LockOpen />}
    </SwitchButton>
  )
})
