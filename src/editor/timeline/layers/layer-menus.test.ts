import { beforeEach, describe, expect, it } from 'vitest'
import { assignShortcut, resetShortcut } from '../../commands/shortcuts.ts'
import type { ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { createLayerAbove } from './creation-menu.ts'
import { layerMenuItems } from './layer-menu.tsx'
import { propertyPickItems } from './property-pick-menu.tsx'

const store = () => editorStore.getState()
const layerOf = (id: string) => findActiveLayer(store().project, id)!
const names = () => getActiveComp(store().project)!.layers.map(({ name }) => name)

/** Labels, those of disabled entries in brackets. */
function labels(items: readonly ContextMenuItem[]): string[] {
  return items.flatMap((item) =>
    'label' in item ? ('disabled' in item && item.disabled ? `(${item.label})` : item.label) : [],
  )
}

let ids: string[]
beforeEach(() => {
  store().newProject()
  ids = ['D', 'C', 'B', 'A'].map((name) => store().addLayer('shape', { name })).toReversed()
  store().selectLayers([])
})

describe('the menu of a layer', () => {
  it('has the commands for all selected layers only on one of them', () => {
    store().selectLayers([ids[1]!, ids[2]!])
    const several = labels(layerMenuItems(layerOf(ids[1]!)))
    expect(several).toContain('Rename Layers')
    expect(several).toContain('Reverse Layer Order')
    expect(several).not.toContain('Masking')
    expect(labels(layerMenuItems(layerOf(ids[0]!)))).toContain('Masking')
    store().selectLayers([ids[0]!, ids[2]!])
    expect(labels(layerMenuItems(layerOf(ids[0]!)))).not.toContain('Reverse Layer Order')
  })

  it('shows the keys that the user has chosen', () => {
    assignShortcut('edit.cut', 'KeyQ')
    const keys = layerMenuItems(layerOf(ids[0]!)).flatMap((item) => ('shortcut' in item ? item.shortcut : []))
    expect(keys).toEqual(['Enter', 'Q', 'Ctrl+C', 'Ctrl+V', 'Ctrl+D', 'Ctrl+⇧+C'])
    resetShortcut('edit.cut')
  })

  it('refuses what would change a locked layer', () => {
    store().updateLayer(ids[0]!, (layer) => (layer.locked = true))
    expect(labels(layerMenuItems(layerOf(ids[0]!)))).toEqual([
      '(Rename)',
      '(Cut)',
      'Copy',
      '(Paste)',
      'Duplicate',
      'Create',
      '(Transform)',
      '(Convert to Paths)',
      'Pre-compose',
      '(Delete)',
    ])
  })

  it('creates layers above the topmost of its own, as one undo step', () => {
    createLayerAbove('adjustment', [ids[3]!, ids[2]!])
    expect(names().toSpliced(2, 1)).toEqual(['A', 'B', 'C', 'D'])
    expect(getActiveComp(store().project)!.layers[2]!.adjustment).toBe(true)
    store().undo()
    expect(names()).toEqual(['A', 'B', 'C', 'D'])
  })
})

it('a second camera is the first one, which the status bar says', () => {
  createLayerAbove('camera')
  expect(StatusMessageStore.get().message).toBeNull()
  const cameras = () => getActiveComp(store().project)!.layers.filter(({ type }) => type === 'camera')
  store().selectLayers([ids[0]!])
  createLayerAbove('camera')
  expect(store().selectedLayerIds).toEqual(cameras().map(({ id }) => id))
  expect(StatusMessageStore.get().message).toMatchObject({ text: 'A composition has one camera.' })
})

describe('the menu of properties to pick', () => {
  function startPick(kind?: 'formula') {
    const [owner] = ids
    store().addModifier(owner!, 'transform.rotation', kind ?? 'parent')
    const modifierId = layerOf(owner!).transform.rotation.modifiers![0]!.id
    store().startPropPick(owner!, 'transform.rotation', modifierId, kind && { kind })
    return store().propPickTarget!
  }

  it('has what fits a link, and says when there is nothing', () => {
    const pick = startPick()
    expect(labels(propertyPickItems(pick, layerOf(ids[1]!)))).toEqual(['Transform', 'Shape'])
    store().addModifier(ids[0]!, 'props.shape.fill', 'parent')
    const modifierId = (layerOf(ids[0]!).props as { shape: { fill: { modifiers: { id: string }[] } } }).shape.fill
      .modifiers[0]!.id
    const nullId = store().addLayer('shape', { nullLayer: true })
    const colorPick = { layerId: ids[0]!, path: 'props.shape.fill', modifierId }
    expect(labels(propertyPickItems(colorPick, layerOf(nullId)))).toEqual(['(No compatible properties)'])
  })

  it('names a layer in a formula by its id when others have its name', () => {
    const pick = startPick('formula')
    store().renameLayer(ids[1]!, 'C')
    const [layer] = propertyPickItems(pick, layerOf(ids[2]!))
    if (layer && 'onSelect' in layer) layer.onSelect()
    const [modifier] = layerOf(ids[0]!).transform.rotation.modifiers!
    expect(modifier).toMatchObject({ expression: expect.stringContaining(`thisComp.layer("${ids[2]}")`) })
  })
})
