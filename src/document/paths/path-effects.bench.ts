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

bench('offset the outline of lettering', () => void applyPathEffect(lettering, 'offset-path', { amount: 3 }))
bench('wave', () => void applyPathEffect(lettering, 'wave-path', { amount: 3, wavelength: 10 }))
bench('swiggle', () => void applyPathEffect(lettering, 'swiggle', { amount: 3 }))
bench('round corners', () => void applyPathEffect(lettering, 'round-corners', { radius: 3 }))
bench('fill as polygons', () => void fillRegions(lettering))
