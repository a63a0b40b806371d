import { activeSnapTargets } from '../../state/actions/view-options.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import type { OverlayProps } from '../overlay-types.ts'
import { SnapIndicators } from '../snapping/snap-indicators.tsx'
import type { ToolSnapper } from './tool-snapper.ts'

interface ToolSnapIndicatorsProps extends Pick<OverlayProps, 'scale' | 'compWidth' | 'compHeight'> {
  snapper: ToolSnapper
}

/** What the tool's point has snapped to. Belongs into an overlay's drawing. */
export function ToolSnapIndicators({ snapper, ...view }: ToolSnapIndicatorsProps) {
  const { snap, targets, guides } = useStore(snapper.shown)
  const isValid = useEditor(
    (state) => state.snappingEnabled && state.guides === guides && activeSnapTargets(state) === targets,
  )
  if (!snap || !isValid) return null
  return <SnapIndicators lines={snap.lines} point={snap.point} position={snap.position} {...view} />
}
