import type { Project } from '../../document/records/document-types.ts'
import type { Color, Vec2 } from '../../document/records/value-types.ts'
import type { Pixels } from '../cache/target-pixels.ts'
import type { AlphaSnapshot } from '../preview-protocol.ts'
import type { PreviewEditor } from './preview-editor.ts'
import type { RenderDispatch } from './render-dispatch.ts'
import type { WorkerLink } from './worker-link.ts'

interface WorkerQueriesParts {
  editor: PreviewEditor
  link: WorkerLink
  dispatch: RenderDispatch
  isReady: () => boolean
}

/** What the rest of the editor reads from the worker's pictures. Null means that it can't tell. */
export class WorkerQueries {
  readonly #parts: WorkerQueriesParts

  constructor(parts: WorkerQueriesParts) {
    this.#parts = parts
  }

  /** The point is one of the window. */
  async sampleColor(surface: HTMLCanvasElement, point: Vec2, version?: Project): Promise<Color | null> {
    const { editor, link, dispatch, isReady } = this.#parts
    const place = placeWithin(surface, point)
    if (!isReady() || !editor.isVisible() || !place) return null
    const { project: shown, currentTime: time, previewResolution: resolution } = editor.getState()
    const project = version ?? shown
    const question = { type: 'sample', ...dispatch.updateTo(project), time, resolution, ...place } as const
    const color = await link.ask<{ r: number; g: number; b: number }>(question)
    return color && { ...color, a: 1 }
  }

  async snapshotAlpha(layerId: string, time: number, compId?: string): Promise<AlphaSnapshot | null> {
    const { editor, link, dispatch, isReady } = this.#parts
    if (!isReady()) return null
    const update = dispatch.updateTo(editor.getState().project)
    return link.ask({ type: 'alpha', ...update, layerId, time, ...(compId !== undefined && { compId }) })
  }

  async readCachedFrame(
    compId: string,
    frame: number,
    width: number,
    height: number,
    revision: number,
  ): Promise<Pixels | null> {
    const { editor, link, dispatch, isReady } = this.#parts
    const { project } = editor.getState()
    if (!isReady() || !dispatch.isSent(project)) return null
    const pixels = await link.ask<Pixels>({ type: 'cached-frame', compId, frame, width, height, revision })
    return editor.getState().project === project ? pixels : null
  }
}

/** From 0 to 1 across the element, or null outside it. */
function placeWithin(element: Element, point: Vec2): Vec2 | null {
  const { left, top, width, height } = element.getBoundingClientRect()
  const x = (point.x - left) / width
  const y = (point.y - top) / height
  return x >= 0 && x < 1 && y >= 0 && y < 1 ? { x, y } : null
}
