import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mouse, unmount } from '../../kit/testing/browser-input.ts'
import { controlOf, layerOf, lineOf, mountRows, nameOf, pointAt, reorder, store } from './testing/rows-fixture.tsx'

let ids: string[]
const [A, B, C] = [0, 1, 2]
const id = (index: number) => ids[index]!
const selected = () => ids.flatMap((layerId, index) => (store().selectedLayerIds.includes(layerId) ? index : []))

beforeEach(async () => {
  vi.clearAllMocks()
  store().newProject()
  // From the top down.
  const [c, b, a] = ['C', 'B', 'A'].map((name) => store().addLayer('shape', { name }))
  ids = [a!, b!, c!]
  store().selectLayers([])
  await mountRows()
})
afterEach(unmount)

async function clickWith(target: Element, key: 'Shift' | 'Control') {
  await mouse.moveTo(target, key)
  await mouse.press('left', 1, key)
  await mouse.release(1, key)
}

async function doubleClick(target: Element) {
  await mouse.click(target)
  await mouse.press('left', 2)
  await mouse.release(2)
}

describe('a layer in the timeline', () => {
  it('is selected alone, with others, or up to the last one that was', async () => {
    await clickWith(nameOf(id(B)), 'Shift')
    expect(selected()).toEqual([B])
    await mouse.click(nameOf(id(A)))
    await clickWith(nameOf(id(C)), 'Shift')
    expect(selected()).toEqual([A, B, C])
    await clickWith(nameOf(id(B)), 'Control')
    expect(selected()).toEqual([A, C])
    await mouse.click(pointAt(id(B), 3))
    expect(selected()).toEqual([B])
  })

  it('switches all selected layers to one value, in one undo step', async () => {
    store().updateLayer(id(C), (layer) => (layer.visible = false))
    store().selectLayers(ids)
    await mouse.click(controlOf(id(A), 'Hide layer'))
    expect(ids.map((each) => layerOf(each).visible)).toEqual([false, false, false])
    expect(selected()).toEqual([A, B, C])
    store().undo()
    expect(ids.map((each) => layerOf(each).visible)).toEqual([true, true, false])
  })

  it('is soloed together with the selection, which stays', async () => {
    store().selectLayers([id(A), id(B)])
    await mouse.click(controlOf(id(A), 'Solo A'))
    expect(ids.map((each) => layerOf(each).solo)).toEqual([true, true, false])
    expect(selected()).toEqual([A, B])
  })

  it('takes no clicks while it is locked or others are soloed, but can be unlocked', async () => {
    store().updateLayer(id(A), (layer) => (layer.locked = true))
    await mouse.click(nameOf(id(A)))
    await mouse.click(controlOf(id(A), 'Hide layer'))
    await doubleClick(nameOf(id(A)))
    expect(selected()).toEqual([])
    expect(layerOf(id(A)).visible).toBe(true)
    expect(lineOf(id(A)).querySelector('input')).toBeNull()
    expect(document.getAnimations().map((animation) => animation.id)).toContain('lock-blink')
    await mouse.click(controlOf(id(A), 'Unlock layer'))
    await mouse.click(controlOf(id(B), 'Solo B'))
    expect(controlOf(id(B), 'Hide layer')).toHaveProperty('disabled', true)
    await mouse.click(nameOf(id(A)))
    expect(selected()).toEqual([])
    await mouse.click(controlOf(id(A), 'Solo A'))
    await mouse.click(nameOf(id(A)))
    expect(selected()).toEqual([A])
  })

  it('is renamed in place, keeps its name for blanks, and shares one draft with others', async () => {
    await doubleClick(nameOf(id(A)))
    await userEvent.keyboard('A name of more than 25 characters{Enter}')
    expect(layerOf(id(A)).name).toBe('A name of more than 25 ch')
    await doubleClick(nameOf(id(A)))
    await userEvent.keyboard('   {Enter}')
    expect(layerOf(id(A)).name).toBe('A name of more than 25 ch')
    store().selectLayers([id(A), id(B)])
    store().startRename('layer', id(B))
    await vi.waitFor(() => expect(document.querySelectorAll('[data-layer-name] input')).toHaveLength(2))
    await mouse.click(nameOf(id(C)))
    expect(layerOf(id(B)).name).toBe('B')
    store().selectLayers([id(A), id(B)])
    store().startRename('layer', id(B))
    await vi.waitFor(() => expect(document.querySelectorAll('[data-layer-name] input')).toHaveLength(2))
    await userEvent.keyboard('Part{Enter}')
    expect(ids.map((each) => layerOf(each).name)).toEqual(['Part 1', 'Part 2', 'C'])
  })

  it('is dragged by its name from the fourth pixel on', async () => {
    await mouse.moveTo(nameOf(id(B)))
    await mouse.press()
    await mouse.moveBy(0, 3)
    expect(reorder.onReorderStart).not.toHaveBeenCalled()
    await mouse.moveBy(0, 1)
    await mouse.release()
    expect(reorder.onReorderStart).toHaveBeenCalledExactlyOnceWith(id(B))
    expect(reorder.onReorderMove).toHaveBeenCalledOnce()
    expect(reorder.onReorderEnd).toHaveBeenCalledExactlyOnceWith(true)
    expect(selected()).toEqual([B])
  })
})

describe('picking a layer', () => {
  it('gives parents to all selected layers but those that the parent follows', async () => {
    store().setLayerParent(id(C), id(B))
    store().selectLayers([id(A), id(B)])
    await mouse.click(controlOf(id(A), 'Pick a parent for A from the layer list'))
    expect(lineOf(id(A)).dataset['pickTarget']).toBeUndefined()
    await mouse.click(nameOf(id(C)))
    expect([layerOf(id(A)).parentId, layerOf(id(B)).parentId]).toEqual([id(C), null])
    expect(store().parentPickLayerId).toBeNull()
  })

  it('goes on after a layer that does not fit', async () => {
    store().setLayersMatte([id(B)], id(A))
    store().startParentPick(id(A), 'matte')
    await mouse.click(nameOf(id(B)))
    expect(store().parentPickLayerId).toBe(id(A))
    await mouse.click(nameOf(id(C)))
    expect(layerOf(id(A)).matteLayerId).toBe(id(C))
    expect(selected()).toEqual([])
  })

  it('fills slots of connectors with locked layers too, and offers their properties', async () => {
    const connector = store().addLayer('connector', { targetIds: [id(A), id(B)] })
    store().updateLayer(id(C), (layer) => (layer.locked = true))
    store().startConnectorPick(connector, 1)
    await vi.waitFor(() => expect(lineOf(id(C)).dataset['pickTarget']).toBe(''))
    await mouse.click(nameOf(id(A)))
    expect(store().connectorPick).not.toBeNull()
    await mouse.click(nameOf(id(C)))
    expect(layerOf(connector).props).toMatchObject({ shape: { layerIds: [id(A), id(C)] } })
    store().addModifier(id(A), 'transform.rotation', 'parent')
    const modifierId = layerOf(id(A)).transform.rotation.modifiers![0]!.id
    store().startPropPick(id(A), 'transform.rotation', modifierId)
    await mouse.click(nameOf(id(B)))
    expect(document.querySelector('[role="menu"]')?.textContent).toContain('Transform')
  })
})
