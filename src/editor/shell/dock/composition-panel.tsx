import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { CompositionView } from '../../viewport/composition-view.tsx'

/** The open composition at the playhead. */
export function CompositionPanel() {
  const composition = useEditor(({ project }) => getActiveComp(project))
  const time = useEditor((state) => state.currentTime)
  return composition ? <CompositionView composition={composition} time={time} /> : null
}
