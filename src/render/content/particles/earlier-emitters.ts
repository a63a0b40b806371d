import { picturePiecesOf } from '../../../document/evaluation/cut-pieces.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../effects/catalogue/particle-emitter.ts'
import { dependencyRecord } from './dependency-records.ts'

interface Emitter {
  layer: Layer
  instanceId: string
}

const emittersOf = ({ effects }: Layer) => effects.filter(({ effectId }) => effectId === PARTICLE_EMITTER_EFFECT_ID)

const birthIn = (layer: Layer, instanceId: string) => dependencyRecord(layer, 'birth', instanceId).text

/**
 * An emitter on the pieces that come before a cut. Their particles go on living after it, where they were born, however
 * the later piece moves. Pieces that nothing was changed at since the cut are left out: the later one stands for them.
 */
export function earlierEmitters(comp: Composition, layer: Layer, instanceId: string): Emitter[] {
  const place = emittersOf(layer).findIndex(({ id }) => id === instanceId)
  return picturePiecesOf(layer, comp.layers).flatMap((piece) => {
    const emitter = piece.inPoint < layer.inPoint ? emittersOf(piece)[place] : undefined
    const isOther = emitter?.enabled && birthIn(piece, emitter.id) !== birthIn(layer, instanceId)
    return isOther ? [{ layer: piece, instanceId: emitter.id }] : []
  })
}
