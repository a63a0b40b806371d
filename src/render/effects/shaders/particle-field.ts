import { clamp } from '../../../base/clamp.ts'
import type { EffectPass, PassUniforms, PiecesPlan } from '../../../document/effects/effect-types.ts'
import {
  type Bounds,
  boundsOfRect,
  growBounds,
  intersectBounds,
  mapBounds,
  moveBounds,
} from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asNumber, asPoint } from '../catalogue/param-values.ts'
import { layerPictureGlsl, layerPicturePass } from './layer-picture-passes.ts'
import { GRAIN_FRAG, GRAIN_VERTEX_GLSL, MOST_CELLS, PARTICLE_FIELD_FRAG } from './particle-field-shader.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsOnLayer } from './pass-reach.ts'

const FLAGS_SLOT = 30
const MAP_IS_DRAWN = 8
const LAYER_SHAPE = 6

/** Switches and choices share a slot. The compositor sets the bit that tells whether there is a map. */
function flagsOf(params: EvaluatedParams): number {
  const isOn = (id: string, fallback = 0) => Number(asNumber(params[id], fallback) > 0.5)
  const choice = (id: string, most: number, fallback = 0) => clamp(Math.round(asFinite(params[id], fallback)), 0, most)
  const shape = choice('shape', LAYER_SHAPE, 1)
  const showsLayer = Number(shape === LAYER_SHAPE || asNumber(params['mode']) > 0.5)
  const switches = isOn('repeatEdge') | (isOn('sharpColors', 1) << 1) | (isOn('mapSource') << 2) | (showsLayer << 7)
  return switches | (choice('mapChannel', 4) << 4) | (Math.min(shape, 5) << 8) | (choice('distribution', 4) << 11)
}

function packParticleField(params: EvaluatedParams): PassUniforms {
  return packUniforms((slots) => {
    const center = asPoint(params['center'])
    const move = asPoint(params['randPosition'])
    slots[10] = clamp(asNumber(params['density'], 100) / 100, 0, 1)
    slots.set([asNumber(params['evolution']) / 360, Math.max(0, Math.trunc(asNumber(params['seed'])))], 12)
    slots.set([asNumber(params['_instanceIndex']), asNumber(params['_instanceCount'], 1)], 14)
    const grain = Math.max(0, asNumber(params['shapeSize'], 85)) / 100
    slots.set([Math.max(0.001, asNumber(params['size'], 16)), grain, center.x, center.y], 20)
    slots.set([move.x / 100, move.y / 100, asNumber(params['randScale']) / 100, asNumber(params['randRotation'])], 24)
    slots.set([asNumber(params['randOpacity']) / 100, Math.max(1, asFinite(params['noiseScale'], 1))], 28)
    slots[FLAGS_SLOT] = flagsOf(params)
  })
}

/** More could be asked for only where they are far smaller than pixels. */
const MOST_GRAINS = 2 ** 23
const SPIRAL_COLUMNS = 1024

/** The cells within an area, or a few more, as rows and columns that the shader knows how to read. */
interface CellRange {
  firstColumn: number
  columns: number
  lastRow: number
  rows: number
}

function cellsWithin(area: Bounds, size: number, center: Vec2, distribution: number): CellRange {
  const { minX, minY, maxX, maxY } = moveBounds(area, -center.x, -center.y)
  const nearest = Math.hypot(Math.max(minX, 0, -maxX), Math.max(minY, 0, -maxY)) / size
  const farthest = Math.hypot(Math.max(-minX, maxX), Math.max(-minY, maxY)) / size
  const range = (firstRow: number, lastRow: number, columns: number, firstColumn = 0) => {
    return { firstColumn, columns, lastRow, rows: lastRow - firstRow + 1 }
  }
  if (distribution === 3) {
    const lastRing = Math.ceil(farthest)
    return range(Math.floor(nearest), lastRing, Math.ceil(2 * Math.PI * lastRing) + 1)
  }
  if (distribution === 4) {
    const rowAt = (away: number) => Math.floor((Math.PI * away ** 2) / SPIRAL_COLUMNS)
    return range(rowAt(nearest), rowAt(farthest), SPIRAL_COLUMNS)
  }
  const pitch = size * (distribution === 2 ? Math.sqrt(0.75) : 1)
  const firstColumn = Math.floor(area.minX / size) - 1
  const columns = Math.floor(area.maxX / size) - firstColumn + 1
  return range(Math.floor(area.minY / pitch), Math.floor(area.maxY / pitch), columns, firstColumn)
}

function planGrains(slots: PassUniforms, region: Rect, input: Rect | null): PiecesPlan | null {
  const toLayer = [...slots.subarray(0, 6)] as unknown as Affine2D
  const flags = slots[FLAGS_SLOT]!
  // In cells; the corners of a triangle are twice as far out as its sides.
  const radius = slots[21]! * (1 + Math.abs(slots[26]!))
  const [right, down] = [slots[24]!, slots[25]!].map((move) => Math.min(MOST_CELLS, Math.abs(move)) + radius)
  const planFor = (size: number): PiecesPlan | null => {
    const reached = (rect: Rect, x: number, y: number) =>
      growBounds(mapBounds(toLayer, boundsOfRect(rect)), x * size, y * size)
    const around = reached(region, right!, down!)
    const repeatsEdge = (flags & 1) === 1
    const within = repeatsEdge ? around : input && intersectBounds(around, reached(input, 1, 1))
    if (!within) return null
    const center = { x: slots[22]!, y: slots[23]! }
    const { firstColumn, columns, lastRow, rows } = cellsWithin(within, size, center, (flags >> 11) & 7)
    if (rows * columns > MOST_GRAINS) return planFor(2 * size)
    const pixelsOfCell = size ** 2 / Math.abs(toLayer[0] * toLayer[3] - toLayer[1] * toLayer[2])
    const uniformsFrom = (row: number) => {
      const own = slots.slice()
      own.set([firstColumn, columns], 8)
      own[20] = size
      own[31] = lastRow - row
      return own
    }
    return { rows, columns, readsPerPiece: readsOfGrain(slots) + 3 * radius ** 2 * pixelsOfCell, uniformsFrom }
  }
  return planFor(slots[20]!)
}

/** Each way in which grains vary is as much work as many reads. */
function readsOfGrain(slots: PassUniforms): number {
  const variations = slots.subarray(24, 29).filter((amount) => amount !== 0).length
  const noisesOfCell = slots[29]! > 1 ? 4 : 1
  return 24 + 24 * variations * noisesOfCell
}

/** Grains look for their colour where their cell is, and may have moved up to 40 cells from there. */
function grainReach(params: EvaluatedParams): number {
  const move = asPoint(params['randPosition'])
  const grain =
    (Math.max(0, asFinite(params['shapeSize'], 85)) / 100) * (1 + Math.abs(asFinite(params['randScale'])) / 100)
  const cells = Math.max(Math.abs(move.x), Math.abs(move.y)) / 100 + grain
  return asFinite(params['size'], 16) * (Math.min(MOST_CELLS, cells) + 1)
}

export const PARTICLE_FIELD_PASSES: readonly EffectPass[] = [
  layerPicturePass('sand', PARTICLE_FIELD_FRAG, {
    contentSpace: true,
    reads: readsOnLayer(grainReach),
    staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
    mapLayerParam: 'instanceLayer',
    mapLayerOptional: true,
    mapLayerGate: { param: 'shape', equals: LAYER_SHAPE },
    mapLayerRectSlot: 16,
    mapLayerPositionIndependent: true,
    mapLayerTightRect: true,
    secondaryMapLayer: {
      param: 'randomMapLayer',
      gate: { param: 'mapSource', equals: 1 },
      flagsSlot: FLAGS_SLOT,
      availableBit: MAP_IS_DRAWN,
    },
    uniforms: packParticleField,
    pieces: {
      key: 'sand-grains',
      vertexGlsl: GRAIN_VERTEX_GLSL,
      glsl: layerPictureGlsl(GRAIN_FRAG),
      plan: planGrains,
    },
  }),
]
