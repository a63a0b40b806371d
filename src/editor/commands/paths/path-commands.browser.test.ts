import { beforeEach, expect, it } from 'vitest'
import { TaskList } from '../../../base/task-list.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { listContours } from '../../../document/paths/path-model.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { pathBounds } from '../../state/layers/layer-paths.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { convertToPaths } from './convert-to-paths.ts'

const RED = { r: 1, g: 0, b: 0, a: 1 }

function textLayer(content: string): Layer {
  const layer = testLayer('text', 'title')
  const { text } = layer.props as Extract<Layer['props'], { type: 'text' }>
  Object.assign(text, { content: staticProperty(content), fontSize: staticProperty(100), fill: staticProperty(RED) })
  return layer
}

const pathOf = (layer: Layer) => (layer.props as Extract<Layer['props'], { type: 'shape' }>).shape.path!.value
const message = () => JSON.stringify(StatusMessageStore.get())

beforeEach(() => openTestComp([]))

it('turns a text into the path of its letters, where it stood, as one undo step', async () => {
  openTestComp([textLayer('oi')])
  const before = activeComp().layers[0]!
  expect(await convertToPaths(before.id)).toBe(true)
  const [path, ...others] = activeComp().layers
  expect(others).toEqual([])
  expect(path).toMatchObject({ type: 'shape', name: before.name, props: { shape: { fill: { value: RED } } } })
  // The ring of the "o", the dot and the stem.
  expect(listContours(pathOf(path!))).toHaveLength(4)
  const { min, max } = pathBounds(pathOf(path!))!
  expect(max.y - min.y).toBeGreaterThan(65)
  expect(max.y - min.y).toBeLessThan(85)
  expect(message()).toMatch(/Traced .* points at 4x/)
  // Sounds of earlier tests may still be analysed, which blocks nothing.
  expect(TaskList.get().tasks.filter(({ blocking }) => blocking)).toEqual([])
  actions.undo()
  expect(activeComp().layers[0]).toMatchObject({ type: 'text', id: before.id })
})

it('says so when a text shows nothing', async () => {
  openTestComp([textLayer('')])
  expect(await convertToPaths(activeComp().layers[0]!.id)).toBe(false)
  expect(message()).toMatch(/is empty at the current frame/)
  expect(activeComp().layers[0]!.type).toBe('text')
})

it('turns a shape into the path of its outline', async () => {
  openTestComp([testLayer('shape', 'box')])
  expect(await convertToPaths(activeComp().layers[0]!.id)).toBe(true)
  expect(activeComp().layers[0]!.props).toMatchObject({ shape: { kind: 'path' } })
  expect(listContours(pathOf(activeComp().layers[0]!))).toHaveLength(1)
})
