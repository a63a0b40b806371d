import { bench } from 'vitest'
import type { PathValue } from '../records/value-types.ts'
import { applyPathEffect } from './path-effects.ts'
import { primitiveShapePath } from './primitive-shapes.ts'
import { fillRegions } from './regions.ts'

const oval = (x: number, y: number, width: number, height: number) =>
  primitiveShapePath('ellipse', { x, y }, { x: width, y: height })

/** Forty letters O, as text turned into a path gives them. */
const [first, ...others] = Array.from({ length: 40 }, (_, i) => [
  oval(i * 40, 0, 30, 36),
  oval(i * 40, 0, 12, 16),
]).flat()
const lettering: PathValue = { ...first!, subpaths: others, fillRule: 'evenodd' }

let frame = 0
/** Another amount each time, as in an animation: what stays the same is not computed again. */
const animate = (effectId: string, params = {}) =>
  void applyPathEffect(lettering, effectId, { ...params, amount: 3 + (++frame % 100) / 100, radius: 3 + frame / 1e6 })

bench('offset the outline of lettering', () => animate('offset-path'))
bench('wave', () => animate('wave-path', { wavelength: 10 }))
bench('swiggle', () => animate('swiggle'))
bench('round corners', () => animate('round-corners'))
bench('fill as polygons', () => void fillRegions(lettering))
