import { beforeEach, expect, it } from 'vitest'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isAnimatedAnywhere, listLayerProperties } from './layer-property-list.ts'

const store = () => editorStore.getState()
const layerOf = (id: string) => findActiveLayer(store().project, id)!
const rows = (id: string, filters?: string[]) =>
  listLayerProperties(layerOf(id), false, filters).flatMap(({ label, settings }) => [
    label,
    ...settings.map((setting) => `  ${setting.label}`),
  ])

beforeEach(() => store().newProject())

it('lists what is animated, with the keyed settings of its modifiers, or what the filters reveal', () => {
  const id = store().addLayer('shape')
  expect(isAnimatedAnywhere(layerOf(id))).toBe(false)
  store().addModifier(id, 'transform.opacity', 'wiggle')
  expect(isAnimatedAnywhere(layerOf(id))).toBe(true)
  expect(rows(id)).toEqual(['Opacity'])
  const modifierId = layerOf(id).transform.opacity.modifiers![0]!.id
  store().toggleStopwatch(id, `transform.opacity.mod.${modifierId}.frequency`, 0)
  store().toggleStopwatch(id, 'transform.position', 0)
  expect(rows(id)).toEqual(['Position', 'Opacity', '  Wiggle · Frequency'])
  expect(rows(id, ['transform.scale', 'transform.opacity'])).toEqual(['Scale', 'Opacity', '  Wiggle · Frequency'])
})
