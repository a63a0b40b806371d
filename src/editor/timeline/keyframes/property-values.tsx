/*
 * Shows the editable value of one property in its timeline row. The component reads the property's
 * current state, describes the row to the shared value editor and sends edits back through a
 * commit function bound to that description. While the graph editor shows the active composition,
 * each channel also gets the colour of its curve, looked up in an index that is cached for each
 * list of visible channels.
 */
import type { PropertyRowRef } from '../../state/editor-store-types.ts'
import { ValueEditor } from '../../properties/rows/value-editors.tsx'
import { commitRowValue } from '../../properties/rows/row-edits.ts'
import type { CommitValue, PropertyRowProps } from '../../properties/rows/row-types.ts'
import { usePropertyReading } from '../../properties/rows/property-reading.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { useStore } from '../../kit/use-store.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isScaleLinkPath } from '../../state/scale-links.ts'
import { propertyRowKey } from '../../state/selection-records.ts'
import { GraphEditorStore, type GraphEditorState } from '../../state/graph/graph-editor-store.ts'
import type { VisibleChannel } from '../../state/graph/graph-types.ts'
import styles from './keyframes.module.css'

type ChannelColors = Readonly<Record<string, string>>

/** By the list of channels, which is a new one whenever other curves are shown. */
const colorIndexes = new WeakMap<readonly VisibleChannel[], ReadonlyMap<string, ChannelColors>>()

/** The colours of the property's curves while the graph editor shows them. */
function curveColors(graph: GraphEditorState, { layerId, path }: PropertyRowRef): ChannelColors | undefined {
  const { open, displayCompId, visibleChannels } = graph
  // Curves of another composition give no colours here.
  if (!open || displayCompId !== editorStore.getState().project.activeCompId) return undefined
  // The first row that asks builds the index for all rows. Later calls get the same colour objects
  // back, so a selector that returns them sees no change until the list is replaced.
  let index = colorIndexes.get(visibleChannels)
  if (!index) {
    const colors = new Map<string, Record<string, string>>()
    for (const { target, channel, color } of visibleChannels) {
      const key = propertyRowKey(target.layerId, target.path)
      // Adds to what earlier channels of the same property left: x and then y end up as one record
      // with both colours.
      colors.set(key, { ...colors.get(key), [channel]: color })
    }
    index = colors
    colorIndexes.set(visibleChannels, index)
  }
  return index.get(propertyRowKey(layerId, path))
}

interface PropertyValuesProps extends PropertyRowRef {
  label: string
  isLocked: boolean
}

/** The value at the playhead, to be changed. */
export function PropertyValues({ layerId, path, label, isLocked }: PropertyValuesProps) {
  const reading = usePropertyReading(layerId, path)
  const colors = useStore(GraphEditorStore, (graph) => (isLocked ? undefined : curveColors(graph, { layerId, path })))
  const fps = useStoreWhenOnScreen(({ project }) => getActiveComp(project)?.fps ?? 30)
  // Has to come after the hooks, which React needs to run in the same order on every render.
  if (!reading) return null
  // The conditional spreads add their fields only when they apply, since spreading false adds
  // nothing. For a time remap `perPixel` is one frame in seconds, about 0.033 at 30 fps.
  const row: PropertyRowProps = {
    layerId,
    path,
    label,
    disabled: isLocked,
    ratioLock: isScaleLinkPath(path),
    ...(path === 'props.shape.size' && { min: 0 }),
    menuAppearance: 'text',
    curveColors: colors,
    ...(path.endsWith('.timeRemap') && { timecodeFps: fps, min: 0, perPixel: 1 / fps }),
    ...(reading.range.integer && { integer: true }),
  }
  const commit: CommitValue = (value, mode, axis) => commitRowValue(row, value, mode, axis)
  return (
    <span className={styles.values}>
      <ValueEditor row={row} reading={reading} commit={commit} />
    </span>
  )
}
