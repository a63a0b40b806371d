import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import type { Layer, VideoProps } from '../../document/records/layer-types.ts'
import { setVideoSourceLoader } from '../compositor/engine/lazy-video-sources.ts'
import type { DrawableSource, VideoSources } from '../compositor/engine/video-source-types.ts'

// Films for tests of the compositor: 25 frames a second, and the red of each frame is its number.

export function filmAsset(id: string, changes: Partial<Asset> = {}): Asset {
  return { id, name: id, type: 'video', objectUrl: `blob:${id}`, width: 8, height: 8, fps: 25, ...changes }
}

/** A layer with a film in the middle of the composition. */
export function film(
  comp: Pick<Composition, 'width' | 'height'>,
  assetId: string,
  { video, ...changes }: Partial<Layer> & { video?: Partial<VideoProps> } = {},
): Layer {
  const layer = createLayer('video', { ...createComposition(), ...comp }, { assetId })
  if (layer.props.type !== 'video') throw new TypeError(layer.type)
  const position = staticProperty({ x: comp.width / 2, y: comp.height / 2 })
  return {
    ...layer,
    inPoint: 0,
    outPoint: 10,
    transform: { ...layer.transform, position },
    props: { type: 'video', video: { ...layer.props.video, ...video } },
    ...changes,
  }
}

export interface FakeFilms {
  /** "asset frame" for each decoded frame. */
  decoded: string[]
  /** Assets whose frames can't be had yet. */
  missing: Set<string>
  /** Damaged assets, which have none. */
  damaged: Set<string>
}

/** Decoders for the engines made from now on. */
export function installFakeFilms(pictureOf: (frame: number) => DrawableSource = redCanvas): FakeFilms {
  const films: FakeFilms = { decoded: [], missing: new Set(), damaged: new Set() }
  setVideoSourceLoader(async () => () => fakeSources(films, pictureOf))
  return films
}

function fakeSources(
  { decoded, missing, damaged }: FakeFilms,
  pictureOf: (frame: number) => DrawableSource,
): VideoSources {
  const shown = new Map<string, { frame: number; stamp: number; canvas: DrawableSource }>()
  let stamp = 0
  return {
    async seekExact(key, _url, time, _sequence, flow) {
      await new Promise((resolve) => setTimeout(resolve))
      if (flow?.enabled && flow.resolution! > 1) throw new RangeError('Films have no more than their own pixels.')
      if (missing.has(key) || damaged.has(key)) return null
      const frame = Math.floor(time * 25 + 1e-6)
      if (shown.get(key)?.frame !== frame) {
        decoded.push(`${key} ${frame}`)
        shown.set(key, { frame, stamp: ++stamp, canvas: pictureOf(frame) })
      }
      return shown.get(key)!.canvas
    },
    get: (key) => shown.get(key)?.canvas ?? null,
    isFrameIncomplete: () => false,
    frameStampOf: (key) => shown.get(key)?.stamp ?? (damaged.has(key) ? 0 : null),
    hdrFrameOf: () => null,
    assetIds: () => [...shown.keys()],
    evict: (key) => void shown.delete(key),
    destroy: () => shown.clear(),
  }
}

function redCanvas(red: number): OffscreenCanvas {
  const canvas = new OffscreenCanvas(8, 8)
  const context = canvas.getContext('2d')!
  context.fillStyle = `rgb(${red},0,0)`
  context.fillRect(0, 0, 8, 8)
  return canvas
}
