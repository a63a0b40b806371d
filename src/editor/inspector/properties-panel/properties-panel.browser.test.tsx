import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getSelectionScope, installScopeTracker, setSelectionScope } from '../../state/selection-scope.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PropertiesPanel } from './properties-panel.tsx'

beforeAll(installEffectCatalogue)
beforeEach(() => {
  openTestComp([testLayer('shape', 'box'), testLayer('solid', 'plain')])
  for (const id of ['glow', 'exposure', 'gaussian-blur']) {
    actions.addEffect('box', id, defaultEffectParams(EffectRegistry.get(id)!))
  }
  actions.selectLayers(['box'])
})
afterEach(unmount)

function show() {
  mount(
    <div style={{ width: 320, height: 700 }}>
      <PropertiesPanel />
      <ContextMenu />
    </div>,
  )
}

const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent)
const sections = () => texts('[data-props-panel] header')
const labels = () => texts('button[data-property-label]')
const effects = () => layerNamed('box').effects
const order = () => effects().map(({ effectId }) => effectId)
const header = (index: number) => document.querySelectorAll('[data-fx-row] header')[index]!
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
/** Beside the buttons of a header. */
const grip = (index: number) => {
  const { left, top } = header(index).getBoundingClientRect()
  return { x: left + 160, y: top + 14 }
}

it('shows the layer that was selected last', () => {
  actions.selectLayers(['box', 'plain'])
  show()
  expect(sections()).toEqual(['Transform', 'Solid'])
  actions.selectLayers(['plain', 'box'])
  show()
  expect(sections()).toEqual(['Transform', 'Rectangle', 'Glow', 'Exposure', 'Gaussian Blur'])
})

it('leaves it to the effects alone to take the keys from the selected layers', async () => {
  installScopeTracker()
  setSelectionScope('layers')
  show()
  await userEvent.click(named('Enable animation for Opacity'))
  expect(getSelectionScope()).toBe('layers')
  await userEvent.click(header(0))
  expect(getSelectionScope()).toBe('effects')
})

it('brings a new effect into view', async () => {
  show()
  document.querySelector<HTMLElement>('[data-props-panel]')!.parentElement!.style.height = '160px'
  actions.addEffect('box', 'invert', defaultEffectParams(EffectRegistry.get('invert')!))
  await vi.waitFor(() => {
    const card = [...document.querySelectorAll('[data-fx-row]')].at(-1)!.getBoundingClientRect()
    const panel = document.querySelector('[data-props-panel]')!.getBoundingClientRect()
    expect(card.top).toBeGreaterThanOrEqual(panel.top - 1)
    expect(card.top).toBeLessThan(panel.bottom)
  })
})

it('narrows down to what is searched for, and forgets nothing of what was open', async () => {
  show()
  await mouse.click(named('Collapse Transform'))
  await mouse.click(named('Search layer properties'))
  await userEvent.keyboard('opa')
  expect(labels()).toEqual(['Opacity'])
  expect(sections()).toEqual(['Transform', 'Glow', 'Exposure', 'Gaussian Blur'])
  await userEvent.keyboard('{Escape}')
  expect(labels()).not.toContain('Opacity')
  expect(labels()).toContain('Stroke Width')
  await mouse.click(named('Expand Transform'))
})

it('redraws the row whose value changes, and nothing else', async () => {
  show()
  const changed = new Set<string | null | undefined>()
  const observer = new MutationObserver((records) => {
    for (const { target } of records) {
      changed.add(
        target.parentElement?.closest('[data-property-source-path]')?.getAttribute('data-property-source-path'),
      )
    }
  })
  observer.observe(document.querySelector('[data-props-panel]')!, {
    subtree: true,
    childList: true,
    characterData: true,
  })
  actions.setPropertyValue('box', `effects.${effects()[0]!.id}.threshold`, 31)
  actions.setPropertyValue('box', 'transform.opacity', 31)
  await vi.waitFor(() => expect(changed.size).toBeGreaterThan(1))
  expect(new Set([...changed].map((path) => path?.replace(/.*\./, '')))).toEqual(new Set(['opacity', 'threshold']))
  observer.disconnect()
})

describe('effects', () => {
  it('move by their headers, several at once, as one undo step; Escape leaves them', async () => {
    show()
    await mouse.click(named('Collapse all sections'))
    actions.selectEffects([effects()[0]!.id, effects()[1]!.id])
    const drag = async (distance = 80) => {
      await mouse.moveTo(grip(0))
      await mouse.press()
      await mouse.moveBy(0, 10)
      await mouse.moveBy(0, distance)
    }
    await drag()
    await userEvent.keyboard('{Escape}')
    await mouse.release()
    expect(order()).toEqual(['glow', 'exposure', 'gaussian-blur'])
    await drag()
    await mouse.release()
    expect(order()).toEqual(['gaussian-blur', 'glow', 'exposure'])
    expect(editorStore.getState().selectedEffectIds).toHaveLength(2)
    actions.undo()
    expect(order()).toEqual(['glow', 'exposure', 'gaussian-blur'])
    actions.updateLayer('box', (layer) => {
      layer.effects.unshift({ id: 'later', effectId: 'from-a-later-version', enabled: true, params: {} })
    })
    actions.selectEffects([])
    await drag(30)
    await mouse.release()
    expect(order()).toEqual(['from-a-later-version', 'exposure', 'glow', 'gaussian-blur'])
  })

  it('are selected by a frame drawn around their headers, and no longer after a press elsewhere', async () => {
    show()
    await mouse.click(named('Collapse all sections'))
    const below = header(2).getBoundingClientRect().bottom
    await mouse.moveTo({ x: 200, y: below + 60 })
    await mouse.press()
    await mouse.moveBy(-50, -20)
    await mouse.moveTo({ x: 100, y: below - 40 })
    await mouse.release()
    expect(editorStore.getState().selectedEffectIds).toEqual([effects()[1]!.id, effects()[2]!.id])
    await mouse.click({ x: 360, y: 300 })
    expect(editorStore.getState().selectedEffectIds).toEqual([])
  })

  it('switch together only with those that were in the same state', async () => {
    const [glow, exposure, blur] = effects().map(({ id }) => id)
    actions.toggleEffect('box', exposure!)
    actions.selectEffects([glow!, exposure!, blur!])
    show()
    await mouse.click(named('Disable Glow'))
    expect(effects().map(({ enabled }) => enabled)).toEqual([false, false, false])
    await mouse.click(named('Lock Glow'))
    expect(effects().every(({ locked }) => locked)).toBe(true)
  })

  it('are renamed together, and keep their names when nothing is typed', async () => {
    show()
    await mouse.click(named('Collapse all sections'))
    await mouse.click(grip(0))
    await mouse.press('left', 2)
    await mouse.release(2)
    await vi.waitFor(() => expect(named('Rename Glow')).toBe(document.activeElement))
    await userEvent.keyboard('  {Enter}')
    expect(header(0).textContent).toBe('Glow')
    actions.selectEffects([effects()[0]!.id, effects()[1]!.id])
    await mouse.click(grip(1), 'right')
    await mouse.click([...document.querySelectorAll('[role="menuitem"]')][0]!)
    await userEvent.keyboard('Look{Enter}')
    expect(effects().map(({ name }) => name)).toEqual(['Look 1', 'Look 2', undefined])
  })
})

it('rests while the composition plays', async () => {
  show()
  actions.toggleStopwatch('box', 'transform.opacity', 0)
  actions.setPropertyValue('box', 'transform.opacity', 0, 5)
  actions.setTime(1)
  const opacity = () => document.querySelector('[aria-label^="Opacity:"] [data-number-full]')!.textContent
  await vi.waitFor(() => expect(opacity()).toBe('80.0'))
  actions.setPlaying(true)
  actions.setTime(4)
  await vi.waitFor(() => expect(document.querySelector('[data-props-panel] > [aria-disabled="true"]')).not.toBeNull())
  expect(opacity()).toBe('80.0')
  actions.setPlaying(false)
  await vi.waitFor(() => expect(opacity()).toBe('20.0'))
})
