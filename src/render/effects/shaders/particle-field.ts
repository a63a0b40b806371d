import { clamp } from '../../../base/clamp.ts'
import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { asFinite, asNumber, asPoint } from '../catalogue/param-values.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { PARTICLE_FIELD_FRAG } from './particle-field-shader.ts'
import { type EffectPassTable, packUniforms } from './pass-conventions.ts'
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

/** Looking at a cell is as much work as some reads; each way in which its grain varies is as much as many more. */
function readsOfCells(slots: PassUniforms): number {
  const grain = slots[21]! * 1.5 * (1 + Math.abs(slots[26]!))
  const cells = (move: number) => Math.min(81, 2 * Math.abs(move) + grain + 1)
  const variations = slots.subarray(24, 29).filter((amount) => amount !== 0).length
  const noisesOfCell = slots[29]! > 1 ? 4 : 1
  return 16 + (8 + 8 * variations * noisesOfCell) * cells(slots[24]!) * cells(slots[25]!)
}

/** Grains look for their colour where their cell is, and may have moved up to 40 cells from there. */
function grainReach(params: EvaluatedParams): number {
  const move = asPoint(params['randPosition'])
  const grain =
    (Math.max(0, asFinite(params['shapeSize'], 85)) / 100) * (1 + Math.abs(asFinite(params['randScale'])) / 100)
  const cells = Math.max(Math.abs(move.x), Math.abs(move.y)) / 100 + grain
  return asFinite(params['size'], 16) * (Math.min(40, cells) + 1)
}

export const PARTICLE_FIELD_PASSES: EffectPassTable = {
  sand: [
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
      readsPerPixel: readsOfCells,
    }),
  ],
}
