import { afterEach, expect, it, vi } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { pathBounds } from '../../state/layers/layer-paths.ts'
import { actions, activeComp, layerNames, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { BooleanSection } from './boolean-section.tsx'

/** A square of 100 pixels. */
function square(name: string, x: number, members: Partial<Layer> = {}): Layer {
  const layer = testLayer('shape', name, members, { shapeKind: 'rectangle' })
  const { shape } = layer.props as Extract<Layer['props'], { type: 'shape' }>
  shape.size = staticProperty({ x: 100, y: 100 })
  layer.transform.position = staticProperty({ x, y: 500 })
  return layer
}

const button = (label: string) => document.querySelector<HTMLButtonElement>(`[aria-label="${label}"]`)!
const message = () => StatusMessageStore.get().message?.text

/** The new layers' widths, after a press of the button with these layers selected. */
async function press(label: string, layers: readonly Layer[]) {
  openTestComp(layers)
  actions.selectLayers(layers.map(({ id }) => id))
  mount(<BooleanSection />)
  const before = message()
  button(label).click()
  await vi.waitFor(() => expect(message()).not.toBe(before))
  unmount()
  return activeComp().layers.map(({ props }) => {
    const { min, max } = pathBounds((props as Extract<Layer['props'], { type: 'shape' }>).shape.path!.value)!
    return Math.round(max.x - min.x)
  })
}

afterEach(() => unmount())

it('combines the areas of the selected layers', async () => {
  const [a, b] = [square('a', 300), square('b', 340)]
  expect(await press('Union', [a, b])).toEqual([140])
  expect(layerNames()).toEqual(['a Union'])
  expect(await press('Intersect', [a, b])).toEqual([60])
  expect(await press('Subtract', [a, b])).toEqual([40])
  expect(layerNames()).toEqual(['b Subtract'])
  expect(await press('Exclude', [a, b])).toEqual([40, 40])
  expect(layerNames()).toEqual(['a Exclude 1', 'a Exclude 2'])
})

it('keeps the time and blend mode of the layer that is cut, and says when its motion is lost', async () => {
  const heart = square('heart', 340, { inPoint: 1, outPoint: 2, blendMode: 'multiply' })
  heart.transform.rotation.keyframes.push({ id: 'turn', time: 1, value: 0, easing: 'linear' })
  await press('Subtract', [square('cutter', 300), heart])
  expect(activeComp().layers).toMatchObject([{ inPoint: 1, outPoint: 2, blendMode: 'multiply' }])
  expect(message()).toBe('heart Subtract created, without its motion')
})

it('leaves layers as they are when nothing would be left of them', async () => {
  openTestComp([square('a', 100), square('b', 700)])
  actions.selectLayers(['a', 'b'])
  mount(<BooleanSection />)
  button('Intersect').click()
  await vi.waitFor(() => expect(message()).toMatch(/no overlap/))
  expect(layerNames()).toEqual(['a', 'b'])
})

it('takes a text apart, and offers only what the selection allows', async () => {
  const text = testLayer('text', 'title')
  const { text: props } = text.props as Extract<Layer['props'], { type: 'text' }>
  Object.assign(props, { content: staticProperty('oi'), fontSize: staticProperty(100) })
  expect(await press('Split into Objects', [text])).toHaveLength(3)
  openTestComp([square('a', 100), square('b', 700, { locked: true })])
  actions.selectLayers(['a', 'b'])
  mount(<BooleanSection />)
  const labels = ['Union', 'Subtract', 'Intersect', 'Exclude', 'Split into Objects']
  expect(labels.filter((label) => !button(label).disabled)).toEqual(['Union', 'Split into Objects'])
})
