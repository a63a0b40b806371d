import { beforeEach, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { editorStore } from '../editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const effectOf = (id: string) => layerNamed(id).effects[0]!
const key = (time: number, x: number) => ({ id: `k${time}`, time, value: { x, y: 0 }, easing: 'linear' as const })

beforeEach(() => {
  registerEffectDefinitions([
    {
      id: 'puppet',
      name: 'Puppet',
      category: 'Distort',
      passes: [],
      params: [{ id: 'meshData', name: 'Mesh', type: 'path', static: true, default: { pins: [] } }],
    },
  ])
  const pin = { value: { x: 0, y: 0 }, keyframes: [key(0, 0), key(2, 20)] }
  const puppet = {
    id: 'fx',
    effectId: 'puppet',
    enabled: true,
    params: { pin_1: pin, pin_4: staticProperty({ x: 0, y: 0 }) },
  }
  openTestComp([
    testLayer('shape', 'bare'),
    testLayer('shape', 'pinned', { effects: [puppet] }),
    testLayer('camera', 'cam'),
  ])
})

it('adds pins with numbers of their own, and the effect with the first one', () => {
  expect(actions.addPuppetPin('bare', { x: 1, y: 2 }, 3, { x: 5, y: 6 })).toBe('pin_1')
  expect(effectOf('bare').params).toMatchObject({
    meshData: { value: { pins: [{ id: 'pin_1', restX: 1, restY: 2 }] } },
    pin_1: { value: { x: 5, y: 6 }, keyframes: [{ time: 3, value: { x: 5, y: 6 } }] },
  })
  expect(actions.addPuppetPin('pinned', { x: 0, y: 0 }, 0)).toBe('pin_5')
  expect(actions.addPuppetPin('cam', { x: 0, y: 0 }, 0)).toBeNull()
  actions.undo()
  actions.undo()
  expect(layerNamed('bare').effects).toEqual([])
})

it('moves pins at the time, with all selected keyframes of a pin, which keep its motion', () => {
  const move = (x: number, time: number) =>
    actions.setPuppetPinPositions('pinned', 'fx', [{ id: 'pin_1', pos: { x, y: 0 } }], time)
  const positions = () => effectOf('pinned').params['pin_1']!.keyframes.map(({ value }) => (value as { x: number }).x)
  move(9, 1)
  expect(positions()).toEqual([0, 9, 20])
  const selection = ['k0', 'k2'].map((kfId) => ({ layerId: 'pinned', path: 'effects.fx.pin_1', kfId }))
  editorStore.setState({ selectedKeyframes: selection })
  move(30, 2)
  expect(positions()).toEqual([10, 9, 30])
  const { project } = editorStore.getState()
  move(30, 2)
  move(Number.NaN, 2)
  expect(editorStore.getState().project).toBe(project)
})

it('keeps the values of pseudo controls whose kind stays, within the new limits', () => {
  const number: PseudoControl = { id: 'p1', name: 'Amount', type: 'number', max: 500 }
  const pseudo = { id: 'px', effectId: 'pseudo-effect', enabled: true, pseudoParams: [number] }
  const params = { p1: { value: 400, keyframes: [{ ...key(0, 0), value: 300 }] }, p2: staticProperty(1) }
  openTestComp([testLayer('shape', 'a', { effects: [{ ...pseudo, params }] })])
  const set = (controls: PseudoControl[], name?: string) => actions.setPseudoParams('a', 'px', controls, name)
  set(
    [
      { ...number, max: 350 },
      { id: 'p3', name: 'Colour', type: 'color' },
    ],
    ' Rig ',
  )
  expect(effectOf('a')).toMatchObject({ name: 'Rig', params: { p1: { value: 350, keyframes: [{ value: 300 }] } } })
  expect(Object.keys(effectOf('a').params)).toEqual(['p1', 'p3'])
  set([{ ...number, type: 'angle' }], ' Pseudo Effect ')
  expect(effectOf('a').params['p1']?.value).toBe(350)
  expect(effectOf('a')).not.toHaveProperty('name')
  set([{ ...number, type: 'checkbox' }])
  expect(effectOf('a').params['p1']).toMatchObject({ value: 0, keyframes: [] })
})
