import { expect, it } from 'vitest'
import { createMaskEffect, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { pathBounds } from '../../state/layers/layer-paths.ts'
import { actions, activeComp, layerNames, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { layerHasActiveMasks, masksToPath } from './masks-to-path.ts'

const corner = (x: number, y: number) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })

/** Masked by a square of 200 pixels, whose middle is a corner of the layer. */
function masked(type: 'solid' | 'shape', name: string, mode: number): Layer {
  const layer = testLayer(type, name, {}, type === 'shape' ? { shapeKind: 'rectangle' } : {})
  const size = staticProperty({ x: 400, y: 400 })
  if (layer.props.type === 'solid') layer.props.solid.size = { x: 400, y: 400 }
  if (layer.props.type === 'shape') layer.props.shape.size = size
  const mask = createMaskEffect()
  mask.params['path'] = staticProperty({
    closed: true,
    vertices: [corner(100, 100), corner(300, 100), corner(300, 300), corner(100, 300)],
  })
  mask.params['mode'] = staticProperty(mode)
  return { ...layer, effects: [mask] }
}

it('replaces layers by what their masks leave of them, as one undo step', async () => {
  openTestComp([masked('solid', 'a', 0), masked('shape', 'b', 0), masked('shape', 'c', 1)])
  expect(await masksToPath(['a', 'b', 'c'])).toBe(3)
  expect(layerNames()).toEqual(['a Masks', 'b Masks', 'c Masks'])
  const widths = activeComp().layers.map(({ props }) => {
    const { min, max } = pathBounds((props as Extract<Layer['props'], { type: 'shape' }>).shape.path!.value)!
    return Math.round(max.x - min.x)
  })
  expect(widths).toEqual([100, 100, 400])
  actions.undo()
  expect(layerNames()).toEqual(['a', 'b', 'c'])
})

it('leaves out masks that are switched off', () => {
  openTestComp([masked('solid', 'a', 2), masked('solid', 'b', 0)])
  const comp = activeComp()
  expect(comp.layers.map((layer) => layerHasActiveMasks(layer, comp, 0))).toEqual([false, true])
})
