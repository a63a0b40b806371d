import { beforeEach, describe, expect, it } from 'vitest'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { addNamed, changeOfPicture, installEvaluation, modify } from '../testing/picture-trial.ts'
import { actions, activeComp, layerNamed, openTestComp } from '../testing/test-store.ts'

installEvaluation()

const SPEED: PseudoControl = { id: 'p1', name: 'Speed', type: 'number', defaultNumber: 40 }
const formulas = (name: string) =>
  [...animatedPropertiesOf(layerNamed(name))].flatMap(({ property }) =>
    (property.modifiers ?? []).flatMap((modifier) => (modifier.type === 'formula' ? modifier.expression : [])),
  )

let leader = ''
let rig = ''

/** A layer turns by what another one holds, and is read itself. */
beforeEach(() => {
  openTestComp([])
  leader = addNamed('Leader')
  actions.addEffect(leader, 'pseudo-effect', {})
  rig = layerNamed(leader).effects[0]!.id
  actions.setPseudoParams(leader, rig, [SPEED], 'Rig')
  actions.setPropertyValue(leader, 'transform.rotation', 20)
  const reader = addNamed('Reader')
  modify(reader, 'transform.rotation', 'formula', {
    expression: `var lead = thisComp.layer("Leader"); // "Leader"\nlead.effect("Rig")("Speed") + lead.rotation`,
  })
  modify(reader, 'transform.opacity', 'formula', {
    expression: `thisComp.layer('Leader').prop("effects.${rig}.p1")`,
  })
})

describe('formulas', () => {
  it.each<[string, () => void, string]>([
    ['a layer', () => actions.renameLayer(leader, 'The "Boss"'), String.raw`layer("The \"Boss\""); // "Leader"`],
    ['an effect', () => actions.renameEffect(leader, rig, 'Engine'), 'lead.effect("Engine")("Speed")'],
    ['a control', () => actions.setPseudoParams(leader, rig, [{ ...SPEED, name: 'Pace' }]), '("Rig")("Pace")'],
    [
      'several layers at once, in a circle',
      () => {
        actions.selectLayers([leader, layerNamed('Reader').id])
        actions.startRename('layer', leader, 'Reader')
        actions.commitBatchRename()
      },
      'layer("Reader 2")',
    ],
  ])('follow %s when names change', (_what, rename, expected) => {
    const reader = layerNamed('Reader').id
    expect(changeOfPicture([2], rename)).toBeNull()
    expect(formulas(reader)[0]).toContain(expected)
  })

  it('follow a layer that has the name of its file when it shows another file', () => {
    for (const id of ['day', 'night']) actions.addAsset({ id, name: id, type: 'image', width: 64, height: 64 })
    const picture = actions.addLayer('image', { assetId: 'day', name: 'day', targetIds: [] })
    modify(leader, 'transform.rotation', 'formula', { expression: 'thisComp.layer("day").rotation + 5' })
    actions.replaceLayerSource(picture, { kind: 'asset', id: 'night' })
    expect(formulas('Leader')).toEqual(['thisComp.layer("night").rotation + 5'])
  })

  it('go on reading what another one takes the name of, also when layers and effects come and go', () => {
    const others = ['Other', 'Above'].map((name) => addNamed(name))
    actions.addEffect(leader, 'pseudo-effect', {})
    const added = layerNamed(leader).effects.find(({ id }) => id !== rig)!.id
    actions.reorderEffect(leader, added, 0)
    const edits = () => {
      actions.renameLayer(others[0]!, 'Leader')
      actions.renameEffect(leader, added, 'Rig')
      actions.removeLayers([others[1]!])
      actions.removeEffect(leader, added)
      addNamed('On top')
    }
    expect(changeOfPicture([2], edits)).toBeNull()
    actions.openComp(actions.duplicateComp('comp'))
    const [copy] = activeComp().layers.filter(({ name }) => name === 'Reader')
    const { id, effects } = activeComp().layers.at(-1)!
    expect(formulas(copy!.id)).toEqual([
      expect.stringContaining(`layer("${id}")`),
      expect.stringContaining(`prop("effects.${effects[0]!.id}.p1")`),
    ])
  })

  it('on copies read the copies of what they read, wherever those go', () => {
    actions.duplicateLayers([leader, layerNamed('Reader').id])
    const effectId = layerNamed('Leader 2').effects[0]!.id
    expect(formulas('Reader 2')).toEqual([
      expect.stringContaining('thisComp.layer("Leader 2")'),
      `thisComp.layer('Leader 2').prop("effects.${effectId}.p1")`,
    ])
    actions.copyLayers([leader, layerNamed('Reader').id])
    actions.precompose(activeComp().layers.map(({ id }) => id))
    addNamed('Leader')
    actions.pasteLayers()
    expect(formulas('Reader')[0]).toContain('thisComp.layer("Leader 2")')
  })
})
