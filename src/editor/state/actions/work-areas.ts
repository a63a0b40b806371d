import { clamp } from '../../../base/clamp.ts'
import type { Composition, WorkArea } from '../../../document/records/document-types.ts'
import { mirrorWorkAreas, workAreaWithin } from '../comp-times.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp } from '../document-lookups.ts'
import { getState } from '../store-state.ts'

interface WorkAreaActions {
  setWorkAreaStart: (compId: string, time: number) => void
  setWorkAreaEnd: (compId: string, time: number) => void
  /** Null stands for the whole composition. */
  setWorkArea: (compId: string, area: WorkArea | null) => void
}

function changeWorkArea(
  compId: string,
  change: (comp: Composition, present: WorkArea, frame: number) => WorkArea | null,
) {
  const { project, workAreas } = getState()
  const comp = findComp(project, compId)
  if (!comp) return
  const present = workAreas[compId] ?? null
  const frame = Math.min(1 / comp.fps, comp.duration)
  const area = change(comp, present ?? { start: 0, end: comp.duration }, frame)
  if (area?.start === present?.start && area?.end === present?.end) return
  if (area && !(Number.isFinite(area.start) && Number.isFinite(area.end))) return
  changeDocument((draft) => {
    draft.workAreas[compId] = area
    mirrorWorkAreas(draft)
  })
}

export const workAreaActions: WorkAreaActions = {
  setWorkAreaStart: (compId, time) =>
    changeWorkArea(compId, ({ duration }, present, frame) => {
      const start = clamp(time, 0, duration - frame)
      return { start, end: Math.min(duration, Math.max(start + frame, present.end)) }
    }),
  setWorkAreaEnd: (compId, time) =>
    changeWorkArea(compId, ({ duration }, present, frame) => {
      const end = clamp(time, frame, duration)
      return { start: Math.max(0, Math.min(present.start, end - frame)), end }
    }),
  setWorkArea: (compId, area) => changeWorkArea(compId, (comp) => area && workAreaWithin(comp, area)),
}
