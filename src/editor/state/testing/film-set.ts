/*
 * Builds a composition of mottled image planes in 3D and films it with a camera whose path is
 * known beforehand. buildFilmSet makes the empty composition first, then imports two textures,
 * since the layers need both the composition and the ids of the assets. The shot of the take is
 * asked for a pose at each frame, which becomes a key of the camera. Planes and camera go from
 * units to pixels by the same factor, so they keep their proportions.
 */
import { mat4ToEulerXYZ } from '../../../document/geometry/matrix-math.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Triple } from '../../../document/records/tracking-types.ts'
import type { Vec3 } from '../../../document/records/value-types.ts'
import { importMediaFile } from '../../../media/import/import-media.ts'
import { scene } from '../../../render/testing/scene-bench.ts'
import type { Pose } from '../../../tracking/camera-solver/math/poses.ts'
import {
  FOCAL_IN_WIDTHS,
  lumaToImage,
  mottle,
  type Shot,
} from '../../../tracking/camera-solver/testing/synthetic-shots.ts'

// A composition to shoot footage in: a floor, walls and boards, all mottled, under an animated camera, with grain.

export interface Take {
  /**
   * Called with the share of the take that has passed, 0 at the first frame and 1 at the last, not
   * with a frame number or a time.
   */
  shot: Shot
  /**
   * At least 2, as the share of a frame is frame / (frames - 1).
   */
  frames: number
  fps: number
  width: number
  height: number
}

export interface FilmSet {
  comp: Composition
  assets: Asset[]
  floor: Layer
}

/** Pixels of the composition in a unit of a shot. */
const UNIT = 100
const TEXTURE_SIDE = 512

async function importTexture(fineness: number): Promise<Asset> {
  // Pixels run row by row: index 1030 is column 6 of row 2.
  const luma = new Float32Array(TEXTURE_SIDE ** 2).map((_, at) =>
    mottle(at % TEXTURE_SIDE, Math.floor(at / TEXTURE_SIDE), fineness),
  )
  const canvas = new OffscreenCanvas(TEXTURE_SIDE, TEXTURE_SIDE)
  canvas.getContext('2d')!.putImageData(lumaToImage(luma, TEXTURE_SIDE), 0, 0)
  return (await importMediaFile(new File([await canvas.convertToBlob()], 'mottle.png', { type: 'image/png' })))!
}

const inPixels = ([x, y, z]: Triple): Vec3 => ({ x: UNIT * x, y: UNIT * y, z: UNIT * z })

function surface(comp: Composition, texture: Asset, middle: Triple, size: [number, number], turn: Partial<Vec3> = {}) {
  const layer = createLayer('image', comp, { assetId: texture.id })
  setLayer3D(layer, true)
  // Scale counts in percent of the texture's 512 pixels. A side of 2 units is 200 pixels, so it
  // needs 100 * 100 * 2 / 512 = 39.0625 percent.
  const percent = (side: number) => (100 * UNIT * side) / TEXTURE_SIDE
  layer.transform.position = staticProperty(inPixels(middle))
  layer.transform.scale = staticProperty({ x: percent(size[0]), y: percent(size[1]), z: 100 })
  layer.transform.orientation = staticProperty({ x: 0, y: 0, z: 0, ...turn })
  return layer
}

function movingCamera(comp: Composition, { shot, frames }: Take): Layer {
  const camera = createLayer('camera', comp)
  if (camera.props.type !== 'camera') throw new TypeError(camera.type)
  const keyed = (read: (pose: Pose) => Vec3) => ({
    value: read(shot(0)),
    keyframes: Array.from({ length: frames }, (_, frame) => {
      return {
        id: `${frame}`,
        time: frame / comp.fps,
        value: read(shot(frame / (frames - 1))),
        easing: 'linear' as const,
      }
    }),
  })
  camera.transform.position = keyed(({ center }) => inPixels(center))
  // The nine numbers of the rotation fill the 4 x 4 matrix without a translation, because the
  // position has keys of its own.
  camera.transform.orientation = keyed(({ rotation: r }) =>
    mat4ToEulerXYZ([r[0], r[1], r[2], 0, r[3], r[4], r[5], 0, r[6], r[7], r[8], 0, 0, 0, 0, 1]),
  )
  camera.props.camera.zoom = staticProperty(FOCAL_IN_WIDTHS * comp.width)
  return camera
}

function grain(comp: Composition): Layer {
  const layer = createLayer('shape', comp, {
    shapeKind: 'rectangle',
    adjustment: true,
    shapeSize: { x: comp.width, y: comp.height },
  })
  layer.effects = [
    {
      id: 'grain',
      effectId: 'grain',
      enabled: true,
      params: { intensity: staticProperty(0.3), monochromatic: staticProperty(1) },
    },
  ]
  return layer
}

export async function buildFilmSet(take: Take): Promise<FilmSet> {
  const bgColor = { r: 0.5, g: 0.5, b: 0.5, a: 1 }
  const comp = scene(take.width, take.height, [], { bgColor, fps: take.fps, duration: take.frames / take.fps })
  const [fine, coarse] = [await importTexture(0.3), await importTexture(0.07)]
  // Turned to lie flat, its 17 units run in depth from -4 to 13, where the back wall stands. The
  // side walls span the same depth at x = -8 and 8, the floor's edges, and reach down to 1.5, the
  // floor's height. Moving one of them opens a gap.
  const floor = surface(comp, fine, [0, 1.5, 4.5], [16, 17], { x: 90 })
  const layers = [
    grain(comp),
    movingCamera(comp, take),
    surface(comp, coarse, [-2.4, 0, 8], [2, 3]),
    surface(comp, coarse, [2.6, -0.25, 10], [2.4, 3.5]),
    floor,
    surface(comp, fine, [0, -3.5, 13], [16, 10]),
    surface(comp, fine, [-8, -3.5, 4.5], [17, 10], { y: 90 }),
    surface(comp, fine, [8, -3.5, 4.5], [17, 10], { y: 90 }),
  ]
  return { comp: { ...comp, layers }, assets: [fine, coarse], floor }
}
