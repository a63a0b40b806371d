import { generateId } from '../../../base/ids.ts'
import type { Guide } from '../editor-store-types.ts'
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
  const { guides } = getState()
  setState({ guides: { ...guides, [compId]: change(guides[compId] ?? []) } })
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
