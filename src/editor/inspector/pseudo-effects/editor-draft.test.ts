import { expect, it } from 'vitest'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import {
  addControl,
  addSubpanel,
  assignToSubpanel,
  changeControlType,
  deleteSelection,
  duplicateControl,
  moveItem,
  openDraft,
  selectItem,
  type PseudoDraft,
} from './editor-draft.ts'
import { pseudoControlsFromItems, stepMoveTarget, type PseudoItemRef } from './editor-items.ts'
import { validatePseudoItems } from './editor-validation.ts'

const control = (id: string, more: Partial<PseudoControl> = {}): PseudoControl => ({
  id,
  name: id,
  type: 'number',
  ...more,
})
const ref = (id: string): PseudoItemRef => ({ kind: id.startsWith('subpanel') ? 'group' : 'param', id })
const outline = ({ items }: PseudoDraft) =>
  items
    .map((item) =>
      item.kind === 'param' ? item.param.name : `${item.name}(${item.params.map(({ name }) => name).join()})`,
    )
    .join(' ')

const START = openDraft([control('a'), control('b', { group: 'g' }), control('c', { group: 'g' }), control('d')])
const at = (id: string) => selectItem(START, ref(id))
function step(id: string, direction: 'up' | 'down') {
  const target = stepMoveTarget(START.items, ref(id), direction)
  return target ? moveItem(START, ref(id), target) : START
}

it.each([
  ['a G(b,c) d', step('a', 'up')],
  ['G(b,c) a d', step('a', 'down')],
  ['a b G(c) d', step('b', 'up')],
  ['a G(c,b) d', step('b', 'down')],
  ['a G(b) c d', step('c', 'down')],
  ['a d G(b,c)', step('subpanel-1', 'down')],
  ['a G(b,c) d', moveItem(START, ref('subpanel-1'), { container: 'subpanel-1', index: 0 })],
  ['a G(b,c,Angle) d', addControl(at('subpanel-1'), 'angle')],
  ['a G(b,b 2,c) d', duplicateControl(at('b'))],
  ['a G(b,c) SUBPANEL() d', addSubpanel(at('b'))],
  ['a b c d', deleteSelection(at('subpanel-1'))],
  ['G(b,c,a) d', assignToSubpanel(START, 'a', 'subpanel-1')],
  ['a G(c) b d', assignToSubpanel(START, 'b', null)],
  ['a Color G(b,c) d', changeControlType(addControl(START, 'number'), 'p5', 'color')],
  ['G(a) G 2(b) c G 3(d)', openDraft(['g', 'G', '', 'g'].map((group, index) => control('abcd'[index]!, { group })))],
])('arranges the list as %s', (expected, draft) => expect(outline(draft)).toBe(expected))

it.each<[string | undefined, Partial<PseudoControl>]>([
  ['Name is required.', { name: ' ' }],
  ['Another property already uses this name.', { name: 'tint ' }],
  ["This name is used by a color property's type or gradient.", { name: 'tint gradient' }],
  ['Minimum must not exceed maximum.', { name: '', min: 10, max: 5 }],
  [undefined, { type: 'angle', min: 10, max: 5 }],
  ['Add at least one item.', { type: 'popup', options: [' '] }],
])('finds the issue: %s', (message, fields) => {
  const { items } = openDraft([control('Tint', { type: 'color', colorKinds: ['linear'] }), control('x', fields)])
  expect([...validatePseudoItems(items)]).toEqual(message ? [['x', message]] : [])
})

it('keeps the keyframes of controls that stay, and gives those of a deleted one to no other', () => {
  openTestComp([
    testLayer('solid', 'a', { effects: [{ id: 'fx', effectId: 'pseudo-effect', enabled: true, params: {} }] }),
  ])
  const stored = [control('p1'), control('p2')]
  actions.setPseudoParams('a', 'fx', stored)
  for (const { id } of stored) actions.toggleStopwatch('a', `effects.fx.${id}`, 0)
  const replaced = addControl(deleteSelection(selectItem(openDraft(stored), ref('p2'))), 'number')
  const { items } = addSubpanel(changeControlType(replaced, 'p1', 'angle'))
  actions.setPseudoParams('a', 'fx', pseudoControlsFromItems(items))
  const { params, pseudoParams } = layerNamed('a').effects[0]!
  expect(pseudoParams!.map(({ id, type }) => [type, params[id]!.keyframes.length])).toEqual([
    ['angle', 1],
    ['number', 0],
  ])
})
