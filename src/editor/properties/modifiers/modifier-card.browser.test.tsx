import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { askForTyped } from '../../kit/typed-values.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PropertyRow } from '../rows/property-row.tsx'

beforeEach(() => {
  openTestComp([testLayer('shape', 'a'), testLayer('shape', 'b'), testLayer('text', 'title')])
  actions.selectLayers(['b', 'a'])
})
afterEach(unmount)

function show(path: string, kind: ModifierKind, layerId = 'a') {
  for (const id of layerId === 'a' ? ['a', 'b'] : [layerId]) actions.addModifier(id, path, kind)
  mount(
    <div style={{ width: 360 }}>
      <PropertyRow layerId={layerId} path={path} label="Value" />
      <ContextMenu />
    </div>,
  )
}

const modifierOf = (id: string, path: string): Modifier => getPropertyAtPath(layerNamed(id), path)!.modifiers![0]!
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
const button = (text: string) =>
  [...document.querySelectorAll('[role="menuitem"]')].find((item) => item.textContent === text)!
const labels = () =>
  [...document.querySelectorAll('[data-modifier-type] [data-property-label]')].map((item) => item.textContent)

it('changes the same modifier on all selected layers', async () => {
  show('transform.position', 'wiggle')
  await mouse.click(named('Wiggle axis Y'))
  await mouse.click(named('Wiggle axis: link axes'))
  await mouse.click(named('Disable Wiggle modifier'))
  for (const id of ['a', 'b']) {
    expect(modifierOf(id, 'transform.position')).toMatchObject({ axis: 'linked', axes: ['x'], enabled: false })
  }
  await mouse.click(named('Wiggle axis X'))
  expect(modifierOf('a', 'transform.position').axes).toEqual([])
  await mouse.click(named('Collapse Wiggle modifier'), 'right')
  await mouse.click(button('Delete'))
  expect(getPropertyAtPath(layerNamed('b'), 'transform.position')!.modifiers ?? []).toEqual([])
})

it('has a field for each axis once they are apart', async () => {
  show('transform.position', 'time')
  expect(document.querySelectorAll('[data-modifier-type] [data-scrub-field]')).toHaveLength(1)
  await mouse.click(named('Time drift axis: link axes'))
  await mouse.click(document.querySelector('[aria-label^="Rate Y:"]')!)
  await userEvent.keyboard('1/120{Enter}')
  expect(modifierOf('b', 'transform.position')).toMatchObject({
    multiplier: { value: 0 },
    multiplierY: { value: expect.closeTo(1 / 120, 6) },
  })
})

it('keeps the ratio of a hand that follows another at a sixtieth of its speed', async () => {
  show('transform.rotation', 'parent')
  await mouse.click(document.querySelector('[aria-label^="Multiplier:"]')!)
  await userEvent.keyboard('1/60{Enter}')
  expect(modifierOf('b', 'transform.rotation')).toMatchObject({ multiplier: { value: expect.closeTo(1 / 60, 6) } })
})

it('is renamed, and called by its kind again without a name', async () => {
  show('transform.opacity', 'wiggle')
  const name = () => modifierOf('a', 'transform.opacity').name
  for (const [typed, expected] of [
    ['Shiver', 'Shiver'],
    ['Wiggle', undefined],
  ]) {
    await mouse.click(document.querySelector('[data-modifier-type] [aria-expanded]')!, 'right')
    await mouse.click(button('Rename'))
    await vi.waitFor(() => expect(document.activeElement).toBeInstanceOf(HTMLInputElement))
    await userEvent.keyboard(`${typed}{Enter}`)
    expect(name()).toBe(expected)
  }
})

it('shows of a link what its source has use for', async () => {
  show('transform.opacity', 'parent')
  const { id } = modifierOf('a', 'transform.opacity')
  await mouse.click(named('Pick the source property by clicking one in the timeline or this panel'))
  await vi.waitFor(() => expect(named('Cancel picking the source property')).not.toBeNull())
  actions.cancelPropPick()
  expect(labels()).toEqual(['Source', 'Multiplier', 'Shift'])
  actions.updateModifier('a', 'transform.opacity', id, { source: { layerId: 'b', path: 'transform.position' } })
  await vi.waitFor(() => expect(labels()).toEqual(['Source', 'Source axis', 'Multiplier', 'Shift']))
  actions.updateModifier('a', 'transform.opacity', id, { source: { layerId: 'b', path: 'props.shape.fill' } })
  await vi.waitFor(() => expect(labels()).toEqual(['Source']))
  await mouse.click(named('Clear the source property'))
  expect(modifierOf('a', 'transform.opacity')).toMatchObject({ source: null })
})

it('names variables as the text can hold them', async () => {
  show('props.text.content', 'textvar', 'title')
  await mouse.click(named('Variable name (lowercase letters only)'))
  await userEvent.keyboard('{Control>}a{/Control}Clock 2!{Enter}')
  expect(modifierOf('title', 'props.text.content')).toMatchObject({ varName: 'clock' })
  await mouse.click(named('Variable name (lowercase letters only)'))
  await userEvent.keyboard('{Control>}a{/Control}Timer')
  askForTyped(document.activeElement as HTMLInputElement)
  await userEvent.keyboard('{Backspace}{Enter}')
  expect(modifierOf('title', 'props.text.content')).toMatchObject({ varName: 'time' })
  await mouse.click(document.querySelector('button[data-property-label]')!, 'right')
  const submenu = button('Add Modifier')
  await mouse.moveTo(submenu)
  await vi.waitFor(() => expect(button('Loop')).toBeDefined())
  expect(button('Loop').getAttribute('aria-disabled') ?? (button('Loop') as HTMLButtonElement).disabled).toBeTruthy()
  await userEvent.keyboard('{Escape}{Escape}')
})
