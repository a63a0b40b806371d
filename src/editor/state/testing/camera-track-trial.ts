import { vi } from 'vitest'
import { projectLayerPoint, unprojectToLayerPlane } from '../../../document/geometry/camera-projection.ts'
import { createProject, staticProperty } from '../../../document/layers/layer-factory.ts'
import { compCameraView, layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { CameraTrack } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { VideoSourceManager } from '../../../media/frames/video-source-manager.ts'
import { importMediaFile } from '../../../media/import/import-media.ts'
import { type ExportJob, runExport } from '../../../preview/export/export-run.ts'
import { setVideoSourceLoader } from '../../../render/compositor/engine/lazy-video-sources.ts'
import { film } from '../../../render/testing/film-bench.ts'
import { CameraAnalysisRun } from '../../../tracking/camera-solver/camera-analysis-run.ts'
import { TrackingFrameReader } from '../../../tracking/frames/tracking-frame-reader.ts'
import { fitOriginPlane } from '../../../tracking/origin/origin-plane.ts'
import { buildFilmSet, type FilmSet, type Take } from './film-set.ts'
import { activeComp, actions, layerNamed, openTestComp } from './test-store.ts'

// The whole way of a match move: render footage, import it, solve it, put a square on its floor, render again.

/** Exports the composition as H.264 and imports that file. */
export async function renderFilm(comp: Composition, assets: Asset[]): Promise<Asset> {
  setVideoSourceLoader(async () => (options) => new VideoSourceManager(options))
  const download = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const { width, height, fps, duration } = comp
  const job: ExportJob = {
    ...{ comp, fps, width, height, mode: 'video', format: 'mp4', baseName: 'film', metadata: {}, guides: null },
    project: { ...createProject(), compositions: [comp], assets },
    range: { start: 0, end: duration },
    location: { dirPath: null, pageFolder: null },
    disableEffects: false,
    cache: () => null,
    ...{ videoBitrateMbps: 8, audioBitrateKbps: 192, jpegQuality: 92 },
  }
  const report = { progress: () => {}, status: () => {}, showFrame: () => {} }
  const result = await runExport(job, report, new AbortController().signal).finally(() => download.mockRestore())
  return (await importMediaFile(new File([result.download!], 'film.mp4', { type: 'video/mp4' })))!
}

interface Footage extends FilmSet {
  take: Take
  clip: Asset
}

/** As H.264, imported. */
export async function shootFootage(take: Take): Promise<Footage> {
  const set = await buildFilmSet(take)
  return { ...set, take, clip: await renderFilm(set.comp, set.assets) }
}

async function withReader<T>(clip: Asset, read: (reader: TrackingFrameReader) => Promise<T>): Promise<T> {
  const reader = new TrackingFrameReader(clip.objectUrl!, null, clip.fps!)
  await reader.ready()
  return read(reader).finally(() => reader.destroy())
}

export function analyzeFootage({ clip, take }: Footage): Promise<CameraTrack> {
  const range = { fps: clip.fps!, startFrame: 0, endFrame: take.frames - 1 }
  return withReader(clip, (reader) =>
    new CameraAnalysisRun().run({ reader, ...range, method: 'auto', detail: 'standard', turbo: false }),
  )
}

function viewOf(comp: Composition, layer: Layer, frame: number) {
  const time = frame / comp.fps
  return [layerWorldMatrix(comp, layer, time, new Set([layer.id])), compCameraView(comp, time)] as const
}

/** The three points nearest to a place on the open floor, as a click on the first frame picks them. */
function pickFloorPoints({ points, frames, size }: CameraTrack): number[] {
  const { focal } = frames[0]!
  const distance = ({ pos: [x, y, z] }: CameraTrack['points'][number]) =>
    Math.hypot((focal * x) / z, 2 * ((focal * y) / z - 0.33 * size[1]))
  const visible = points.filter(({ first }) => first === 0)
  return visible
    .sort((a, b) => distance(a) - distance(b))
    .slice(0, 3)
    .map(({ id }) => id)
}

/** The middle of what is red in a grey picture. */
function middleOfRed(picture: OffscreenCanvas): Vec2 {
  const { width, height } = picture
  const { data } = picture.getContext('2d')!.getImageData(0, 0, width, height)
  let [x, y, sum] = [0, 0, 0]
  for (let at = 0; at < width * height; at++) {
    const red = data[4 * at]! - data[4 * at + 1]!
    if (red < 40) continue
    x += red * ((at % width) + 0.5)
    y += red * (Math.floor(at / width) + 0.5)
    sum += red
  }
  return { x: x / sum, y: y / sum }
}

function middleOfPolygon(corners: readonly Vec2[]): Vec2 {
  let [x, y, area] = [0, 0, 0]
  corners.forEach((from, index) => {
    const to = corners[(index + 1) % corners.length]!
    const cross = from.x * to.y - to.x * from.y
    x += (from.x + to.x) * cross
    y += (from.y + to.y) * cross
    area += 3 * cross
  })
  return { x: x / area, y: y / area }
}

/** How the footage lies in a composition of its own size. */
interface Framing {
  fps: number
  offset: Vec2
}

function buildSceneWithRedSquare({ comp, clip }: Footage, solve: CameraTrack, { fps, offset }: Framing) {
  const { width, height, duration } = comp
  const footage = film(comp, clip.id, { id: 'footage', outPoint: duration })
  footage.transform.position = staticProperty({ x: width / 2 + offset.x, y: height / 2 + offset.y })
  openTestComp([footage], { width, height, fps, duration })
  actions.setCameraTrack('footage', { ...solve, origin: fitOriginPlane(solve, pickFloorPoints(solve), 0)! })
  const built = actions.buildCameraTrackScene('footage')
  if (!built.ok) throw new Error(built.error)
  const square = structuredClone(layerNamed('Track Square'))
  if (square.props.type !== 'shape') throw new TypeError(square.type)
  const side = width / 10
  square.props.shape.size = staticProperty({ x: side, y: side })
  square.props.shape.fill = staticProperty({ r: 1, g: 0, b: 0, a: 1 })
  square.props.shape.strokeWidth = staticProperty(0)
  return { square, half: side / 2 }
}

/**
 * Pixels: how far a square on the solved floor strays from the piece of the true floor that it covers on the first
 * frame, at its corners by the solved camera, and at its middle in the rendered film.
 */
export async function measureSlip(footage: Footage, solve: CameraTrack, framing: Framing) {
  const { square, half } = buildSceneWithRedSquare(footage, solve, framing)
  const { fps, offset } = framing
  const { take } = footage
  const comp = {
    ...activeComp(),
    layers: activeComp().layers.map((layer) => (layer.id === square.id ? square : layer)),
  }
  const corners = [0, 1, 2, 3].map((index) => ({ x: index % 3 ? half : -half, y: index < 2 ? -half : half }))
  const drawnAt = (frame: number) => corners.map((corner) => projectLayerPoint(...viewOf(comp, square, frame), corner)!)
  const onFloor = drawnAt(0).map(({ x, y }) =>
    unprojectToLayerPlane(...viewOf(footage.comp, footage.floor, 0), { x: x - offset.x, y: y - offset.y })!,
  )
  const filmed = (corner: Vec2, frame: number) => {
    const seen = projectLayerPoint(...viewOf(footage.comp, footage.floor, frame), corner)
    return seen && { x: seen.x + offset.x, y: seen.y + offset.y }
  }
  const distance = (a: Vec2, b: Vec2) => Math.hypot(a.x - b.x, a.y - b.y)
  const isInside = ({ x, y }: Vec2) => x > 0 && y > 0 && x < comp.width && y < comp.height

  return withReader(await renderFilm(comp, [footage.clip]), async (reader) => {
    const slip = { corners: 0, rendered: 0, framesSeen: 0 }
    for (let frame = 0; frame < Math.floor(comp.duration * fps + 1e-6); frame++) {
      const shown = Math.floor((frame * take.fps) / fps + 1e-6)
      const truth = onFloor.map((corner) => filmed(corner, shown))
      if (!truth.every((corner) => corner !== null) || !truth.every(isInside)) continue
      const seen = middleOfRed(await reader.seekFrame(frame, reader.fps))
      slip.corners = Math.max(slip.corners, ...drawnAt(frame).map((corner, index) => distance(corner, truth[index]!)))
      slip.rendered = Math.max(slip.rendered, distance(seen, middleOfPolygon(truth)))
      slip.framesSeen++
    }
    return slip
  })
}
