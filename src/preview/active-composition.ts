import { frameCountOf } from '../document/evaluation/frame-index.ts'
import type { Composition, Project, WorkArea } from '../document/records/document-types.ts'
import type { FrameRange } from './preview-protocol.ts'

export function activeCompOf(project: Project): Composition | null {
  return project.compositions.find(({ id }) => id === project.activeCompId) ?? project.compositions[0] ?? null
}

/** The frames that play, both included; all of them without a work area. */
export function workAreaFrames(comp: Composition, workArea: WorkArea | null | undefined): FrameRange {
  const { start, end } = workArea ?? { start: 0, end: comp.duration }
  return [Math.max(0, Math.round(start * comp.fps)), Math.min(frameCountOf(comp) - 1, Math.round(end * comp.fps))]
}

/** The side of a composition in pixels at a scale. */
export const scaledSide = (side: number, scale: number): number => Math.max(2, Math.round(side * scale))

/** The frame that the time stands for, or null between two frames. */
export function frameOnGrid(time: number, fps: number): number | null {
  const frame = Math.round(time * fps)
  return Math.abs(time * fps - frame) < 0.0001 ? frame : null
}
