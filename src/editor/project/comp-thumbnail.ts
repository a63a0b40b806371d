import type { Composition, Project } from '../../document/records/document-types.ts'
import { renderUntilComplete } from '../../preview/export/export-frames.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'

const WIDTH = 224
const MEDIA_MS = 3000

/** By the record: an edited composition is another one. */
const thumbnails = new WeakMap<Composition, string>()
let last: Promise<unknown> = Promise.resolve()

/** The start of a composition as a small picture; null when it can't be drawn. One is drawn at a time. */
export function compThumbnail(comp: Composition, project: Project): Promise<string | null> {
  const thumbnail = last.then(async () => {
    const known = thumbnails.get(comp)
    if (known) return known
    const drawn = await drawThumbnail(comp, project).catch(() => null)
    if (drawn) thumbnails.set(comp, drawn)
    return drawn
  })
  last = thumbnail
  return thumbnail
}

/** On a GPU context that is released at once. */
async function drawThumbnail(comp: Composition, { assets, compositions }: Project): Promise<string | null> {
  const height = Math.max(1, Math.round((WIDTH * comp.height) / comp.width))
  const canvas = Object.assign(document.createElement('canvas'), { width: WIDTH, height })
  const gl = createGpuContext(canvas, { preserveDrawingBuffer: true })
  if (!gl) return null
  const engine = new RenderEngine(gl)
  try {
    const target = { fbo: null, width: WIDTH, height, flipY: true }
    const { signal } = new AbortController()
    await renderUntilComplete(engine, { comp, compositions, assets, time: 0, target, signal }, MEDIA_MS)
    return canvas.toDataURL('image/jpeg', 0.7)
  } finally {
    engine.destroy()
    gl.getExtension('WEBGL_lose_context')?.loseContext()
  }
}
