import type { PassUniforms } from '../../document/effects/effect-types.ts'

/** A fresh uniform block with some values in a row from each given slot on. */
export function packSlots(slots: Record<number, number | readonly number[]>): PassUniforms {
  const uniforms = new Float32Array(32)
  for (const slot in slots) {
    const value = slots[slot]!
    if (typeof value === 'number') uniforms[Number(slot)] = value
    else uniforms.set(value, Number(slot))
  }
  return uniforms
}
