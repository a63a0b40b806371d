import { picturePiecesOf } from '../../../document/evaluation/cut-pieces.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../effects/catalogue/particle-emitter.ts'

interface Emitter {
  layer: Layer
  instanceId: string
}

const emittersOf = ({ effects }: Layer) => effects.filter(({ effectId }) => effectId === PARTICLE_EMITTER_EFFECT_ID)

/**
 * An emitter on the pieces that come before a cut. Their particles go on living after it, where they were born, however
 * the later piece moves.
 */
export function earlierEmitters(comp: Composition, layer: Layer, instanceId: string): Emitter[] {
  const place = emittersOf(layer).findIndex(({ id }) => id === instanceId)
  return picturePiecesOf(layer, comp.layers).flatMap((piece) => {
    const emitter = piece.inPoint < layer.inPoint ? emittersOf(piece)[place] : undefined
    return emitter?.enabled ? [{ layer: piece, instanceId: emitter.id }] : []
  })
}
