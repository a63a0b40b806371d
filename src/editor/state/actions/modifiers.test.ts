import { beforeEach, expect, it } from 'vitest'
import type { ModifierKind } from '../../../document/records/property-types.ts'
import { editorStore } from '../editor-store.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const POSITION = 'transform.position'
const CONTENT = 'props.text.content'
const modifiersOf = (path: string, id = 'a') => getPropertyAtPath(layerNamed(id), path)?.modifiers ?? []
const kindsOf = (path: string, id = 'a') => modifiersOf(path, id).map(({ type }) => type)

beforeEach(() => openTestComp([testLayer('shape', 'a'), testLayer('camera', '3d'), testLayer('text', 't')]))

it.each<[ModifierKind[], ModifierKind[]]>([
  [
    ['wiggle', 'time', 'parent', 'formula', 'wiggle'],
    ['wiggle', 'time', 'parent', 'formula'],
  ],
  [
    ['loop', 'bounce', 'overshoot', 'audio', 'wiggle'],
    ['loop', 'wiggle'],
  ],
  [
    ['framedrop', 'wiggle', 'framedrop'],
    ['wiggle', 'framedrop'],
  ],
  [['textvar'], []],
])('keeps of %j what goes together: %j', (added, kept) => {
  for (const kind of added) actions.addModifier('a', POSITION, kind)
  expect(kindsOf(POSITION)).toEqual(kept)
})

it('gives text variables names of their own and no loop beside them', () => {
  for (const kind of ['textvar', 'textvar', 'textvar', 'loop'] as const) actions.addModifier('t', CONTENT, kind)
  const names = () => modifiersOf(CONTENT, 't').map((modifier) => modifier.type === 'textvar' && modifier.varName)
  expect(names()).toEqual(['time', 'counter', 'frame'])
  const [first, second] = modifiersOf(CONTENT, 't')
  actions.updateModifier('t', CONTENT, first!.id, { varName: 'Counter 1', decimals: 2 })
  expect(modifiersOf(CONTENT, 't')[0]).toMatchObject({ varName: 'time', decimals: 2 })
  actions.updateModifier('t', CONTENT, first!.id, { varName: 'My Name' })
  editorStore.setState({ modifierClipboard: second! })
  actions.pasteModifier('t', CONTENT)
  expect(names()).toEqual(['myname', 'counter', 'frame', 'vara'])
  for (let pasted = 0; pasted < 27; pasted++) actions.pasteModifier('t', CONTENT)
  expect(names().slice(-3)).toEqual(['varz', 'varaa', 'varab'])
})

it('gives modifiers a z on 3D properties, and axes of their own when these are separated', () => {
  actions.addModifier('3d', POSITION, 'audio')
  expect(modifiersOf(POSITION, '3d')[0]).toMatchObject({ multiplierZ: { value: 100 } })
  const [audio] = modifiersOf(POSITION, '3d')
  const { multiplierZ: _, ...flat } = audio as Extract<typeof audio, { type: 'audio' }>
  editorStore.setState({ modifierClipboard: flat })
  actions.pasteModifier('a', POSITION)
  expect(modifiersOf(POSITION)).toEqual([{ ...flat, id: expect.not.stringMatching(flat.id) }])
  actions.updateModifier('3d', POSITION, audio!.id, { axis: 'unlinked', multiplierZ: undefined })
  expect(modifiersOf(POSITION, '3d')[0]).toMatchObject({ axis: 'unlinked', multiplierZ: { value: 100 } })
})

it('puts no modifiers on settings of modifiers', () => {
  actions.addModifier('a', POSITION, 'wiggle')
  const { project } = editorStore.getState()
  actions.addModifier('a', `${POSITION}.mod.${modifiersOf(POSITION)[0]!.id}.amplitude`, 'wiggle')
  expect(editorStore.getState().project).toBe(project)
})
