import type { PropertyWrite } from './actions/property-values.ts'
import { editorStore } from './editor-store.ts'

/** What one frame of a drag changes. */
export function writeProperties(writes: readonly PropertyWrite[], time: number): void {
  editorStore.getState().setPropertyValues(writes, time, { interactive: true })
}
