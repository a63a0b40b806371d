import { generateId } from '../../../base/ids.ts'
import { isSameValue } from '../../../base/same-value.ts'
import type { Guide } from '../../../document/records/document-types.ts'
import { getState, setState } from '../store-state.ts'

interface GuideActions {
  /** `pos` is in pixels of the composition. Answers the guide's id. */
  addGuide: (compId: string, axis: Guide['axis'], pos: number) => string
  moveGuide: (compId: string, guideId: string, pos: number) => void
  removeGuide: (compId: string, guideId: string) => void
  /** Also hides the overlay. */
  clearGuides: (compId: string) => void
}

function changeGuides(compId: string, change: (guides: Guide[]) => Guide[]) {
  const { guides, docVersion } = getState()
  const present = guides[compId] ?? []
  const changed = change(present)
  if (isSameValue(changed, present)) return
  // They are saved with the project, though undo leaves them alone.
  setState({ guides: { ...guides, [compId]: changed }, docVersion: docVersion + 1 })
}

export const guideActions: GuideActions = {
  addGuide(compId, axis, pos) {
    const id = generateId('guide')
    changeGuides(compId, (guides) => [...guides, { id, axis, pos }])
    return id
  },
  moveGuide: (compId, guideId, pos) =>
    changeGuides(compId, (guides) => guides.map((guide) => (guide.id === guideId ? { ...guide, pos } : guide))),
  removeGuide: (compId, guideId) => changeGuides(compId, (guides) => guides.filter(({ id }) => id !== guideId)),
  clearGuides(compId) {
    changeGuides(compId, () => [])
    setState({ compOverlay: 'none' })
  },
}
