import type { Composition, Project } from '../../document/records/document-types.ts'
import { renderUntilComplete } from '../../preview/export/export-frames.ts'
import { reachableDocument } from '../../render/compositor/engine/reachable-document.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'

const WIDTH = 224
const MEDIA_MS = 3000

interface Thumbnail {
  /** The records that it shows. They are replaced when they change. */
  records: readonly unknown[]
  url: string
}

const thumbnails = new WeakMap<Composition, Thumbnail>()
let last: Promise<unknown> = Promise.resolve()

/** The start of a composition as a small picture; null when it can't be drawn. One is drawn at a time. */
export function compThumbnail(comp: Composition, project: Project): Promise<string | null> {
  const { compositions, assets, colorManagement, lutFiles } = project
  const records = [...reachableDocument(comp, compositions, assets).shown, assets, colorManagement, lutFiles]
  const thumbnail = last.then(async () => {
    const known = thumbnails.get(comp)
    const isSame = known?.records.length === records.length && records.every((each, i) => each === known.records[i])
    if (isSame) return known.url
    const drawn = await drawThumbnail(comp, project).catch(() => null)
    if (drawn?.isComplete) thumbnails.set(comp, { records, url: drawn.url })
    return drawn?.url ?? null
  })
  last = thumbnail
  return thumbnail
}

/** On a GPU context that is released at once. */
async function drawThumbnail(comp: Composition, { assets, compositions }: Project) {
  const height = Math.max(1, Math.round((WIDTH * comp.height) / comp.width))
  const canvas = Object.assign(document.createElement('canvas'), { width: WIDTH, height })
  const gl = createGpuContext(canvas, { preserveDrawingBuffer: true })
  if (!gl) return null
  const engine = new RenderEngine(gl)
  try {
    const target = { fbo: null, width: WIDTH, height, flipY: true }
    const { signal } = new AbortController()
    const job = { comp, compositions, assets, time: 0, target, signal }
    const isComplete = await renderUntilComplete(engine, job, MEDIA_MS)
    return { url: canvas.toDataURL('image/jpeg', 0.7), isComplete }
  } finally {
    engine.destroy()
    gl.getExtension('WEBGL_lose_context')?.loseContext()
  }
}
