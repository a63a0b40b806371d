import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { CompositionView } from '../../viewport/composition-view.tsx'

/** The open composition at the playhead. */
export function CompositionPanel() {
  const composition = useEditor(({ project }) => getActiveComp(project))
  return composition ? <CompositionView composition={composition} /> : null
}
