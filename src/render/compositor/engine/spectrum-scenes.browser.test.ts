import { expect, it } from 'vitest'
import { createMaskEffect, staticProperty } from '../../../document/layers/layer-factory.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { box, inSpace, nested, renderScene, scene, transformed } from '../../testing/scene-bench.ts'

installEffectCatalogue()
const frame = { width: 200, height: 120 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

/** A small shape with a row of five silent dots across the frame's middle, 160 pixels long. */
function dotted(color = WHITE, top = 50): Layer {
  const mask = createMaskEffect()
  const line = primitiveShapePath('rectangle', { x: 0, y: 50 - top }, { x: 160, y: 0 }).vertices.slice(0, 2)
  mask.params['path'] = staticProperty({ closed: false, vertices: line })
  const dots = { path: mask.id, displayStyle: 2, thickness: 8, frequencyBands: 5, maximumHeight: 10 }
  const effects = [mask, effect('audio-spectrum', dots)]
  return box(frame, { at: { x: 90, y: top }, size: { x: 20, y: 20 }, color, effects })
}

function countDots(picture: Picture): number {
  const row = Array.from({ length: frame.width }, (_unused, x) => (pixelAt(picture, x, 60)[3]! > 0.5 ? '#' : '.'))
  return row.join('').match(/#+/g)?.length ?? 0
}

it.each([
  ['on a turned 3D layer', inSpace(dotted(), { yRotation: 15 })],
  ['on a far 3D layer', inSpace(dotted(), { z: 200 })],
  ['on a shape without fill', dotted({ ...WHITE, a: 0 })],
  ['on a shape outside the frame', dotted(WHITE, -300)],
])('shows all of a spectrum %s', async (_name, layer) => {
  expect(countDots(await renderScene(scene(frame.width, frame.height, [layer])))).toBe(5)
})

it('shrinks a spectrum with its collapsed composition', async () => {
  const child = scene(frame.width, frame.height, [dotted()])
  const layer = transformed(nested(frame, child, { continuousRaster: true }), {
    scale: staticProperty({ x: 30, y: 30 }),
  })
  const comp = scene(frame.width, frame.height, [layer])
  expect(countDots(await renderScene(comp, { compositions: [comp, child] }))).toBe(5)
})
