import { beforeEach, describe, expect, it } from 'vitest'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { PropertyCatalog } from '../property-catalog.ts'
import { applyPropertyPick, canPickProperty, formulaReferenceFor, pendingFormulaCaret } from './property-picks.ts'

const store = () => editorStore.getState()
const comp = () => getActiveComp(store().project)!

/** A layer with a formula on its opacity, and a pick for it that runs. */
function startFormulaPick(expression: string, component?: 'y') {
  const id = store().addLayer('shape', { name: 'Owner' })
  store().addModifier(id, 'transform.opacity', 'formula')
  const modifier = findActiveLayer(store().project, id)!.transform.opacity.modifiers![0]!
  store().updateModifier(id, 'transform.opacity', modifier.id, { expression })
  store().startPropPick(id, 'transform.opacity', modifier.id, {
    kind: 'formula',
    insertAt: { start: 0, end: 0 },
    ...(component && { component }),
  })
  return id
}

const expressionOn = (layerId: string) => {
  const modifier = findActiveLayer(store().project, layerId)!.transform.opacity.modifiers![0]!
  return modifier.type === 'formula' ? modifier.expression : null
}

beforeEach(() => store().newProject())

describe('picked properties', () => {
  it('are named by the layer, or by its id where two layers have one name', () => {
    const logo = store().addLayer('shape', { name: 'Logo' })
    const owner = store().addLayer('shape', { name: 'Owner' })
    const reference = (path: string, from = owner) => formulaReferenceFor(comp(), from, { layerId: logo, path })
    expect(reference('transform.position')).toBe('thisComp.layer("Logo").transform.position')
    expect(reference('transform.anchor', logo)).toBe('transform.anchorPoint')
    expect(reference('props.shape.size', logo)).toBe('thisLayer.prop("props.shape.size")')
    store().updateLayer(owner, (layer) => (layer.name = 'Logo'))
    expect(reference('transform.opacity')).toBe(`thisComp.layer("${logo}").transform.opacity`)
  })

  it('replace a formula that is just the value, and else stand at the caret', () => {
    const logo = store().addLayer('shape', { name: 'Logo' })
    const picked = { layerId: logo, path: 'transform.position' }
    const first = startFormulaPick(' value ', 'y')
    applyPropertyPick(store().propPickTarget!, picked)
    expect(expressionOn(first)).toBe('thisComp.layer("Logo").transform.position.y')
    expect(store().propPickTarget).toBeNull()
    const second = startFormulaPick(' + 1')
    applyPropertyPick(store().propPickTarget!, { layerId: logo, path: 'transform.rotation' })
    expect(expressionOn(second)).toBe('thisComp.layer("Logo").transform.rotation + 1')
    expect(pendingFormulaCaret.get().caret?.pos).toBe('thisComp.layer("Logo").transform.rotation'.length)
  })

  it('never are the one that asks', () => {
    const owner = startFormulaPick('value')
    const pick = store().propPickTarget!
    expect(canPickProperty(comp().layers, pick, { layerId: owner, path: 'transform.opacity' })).toBe(false)
    expect(canPickProperty(comp().layers, pick, { layerId: owner, path: 'transform.rotation' })).toBe(true)
    applyPropertyPick(pick, { layerId: owner, path: 'transform.opacity' })
    expect(store().propPickTarget).toBe(pick)
  })
})

it('lists what a layer can animate, with masks numbered from the second on', () => {
  const id = store().addLayer('shape')
  const sections = () => PropertyCatalog(findActiveLayer(store().project, id)!, { producesAudio: false })
  const rowLabels = () => sections().flatMap(({ items }) => items.map(({ rowLabel }) => rowLabel))
  store().addMaskEffect(id)
  expect(rowLabels()).toContain('Mask Feather')
  store().addMaskEffect(id)
  expect(rowLabels()).toContain('Mask 2 Feather')
  expect(sections()[0]!.items.map(({ label }) => label)).toEqual([
    'Anchor Point',
    'Position',
    'Scale',
    'Rotation',
    'Opacity',
    'Blend Mode',
  ])
})
