import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { TextProps } from '../../../document/records/layer-types.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PropertiesPanel } from '../properties-panel/properties-panel.tsx'

const FONTS = ['Regular', 'Bold', 'Bold Italic'].map((style) => ({ family: 'Corvina', style }))

beforeAll(() => {
  const blob = () => Promise.reject(new Error('No access'))
  vi.stubGlobal('queryLocalFonts', async () => FONTS.map((font) => ({ ...font, blob })))
})
afterAll(() => void vi.unstubAllGlobals())
beforeEach(() => {
  openTestComp([testLayer('text', 'title'), testLayer('text', 'subtitle')])
  for (const id of ['title', 'subtitle']) actions.setPropertyValue(id, 'props.text.content', 'Six words of text')
  actions.updateLayer('subtitle', ({ props }) => {
    if (props.type === 'text') Object.assign(props.text, { fontWeight: 300, fontFamily: 'Georgia' })
  })
  actions.selectLayers(['title'])
})
afterEach(unmount)

function show() {
  mount(
    <div style={{ width: 320, height: 900 }}>
      <PropertiesPanel />
    </div>,
  )
}

const textOf = (id: string) => (layerNamed(id).props as { text: TextProps }).text
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label^="${name}"]`)!
const click = (name: string) => mouse.click(named(name))
const option = (name: string) =>
  [...document.querySelectorAll('[role="option"]')].find(({ textContent }) => textContent === name)!

async function type(field: string, value: string) {
  await click(field)
  await userEvent.keyboard(`${value}{Enter}`)
}

describe('fonts', () => {
  it('are marked where they are missing', async () => {
    actions.updateLayer('title', ({ props }) => {
      if (props.type === 'text') props.text.fontFamily = 'Nowhere Sans'
    })
    show()
    await vi.waitFor(() => expect(named('Font family').textContent).toBe('Nowhere Sans (missing)'))
    actions.selectLayers(['subtitle'])
    actions.updateLayer('subtitle', ({ props }) => {
      if (props.type === 'text') props.text.fontFamily = 'Corvina'
    })
    await vi.waitFor(() => expect(named('Font family').textContent).toBe('Corvina'))
  })

  it('are tried out under the pointer, and chosen in one undo step for all texts that are selected', async () => {
    actions.selectLayers(['subtitle', 'title'])
    show()
    await click('Font family')
    await userEvent.keyboard('corv')
    await vi.waitFor(() => expect(option('Corvina')).toBeDefined())
    await mouse.moveTo(option('Corvina'))
    await vi.waitFor(() => expect(textOf('subtitle').fontFamily).toBe('Corvina'))
    await userEvent.keyboard('{Escape}')
    expect([textOf('title').fontFamily, textOf('subtitle').fontFamily]).toEqual(['Inter', 'Georgia'])

    await click('Font family')
    await userEvent.keyboard('corv')
    await mouse.click(option('Corvina'))
    expect(textOf('title')).toMatchObject({ fontFamily: 'Corvina', fontWeight: 600 })
    expect(textOf('subtitle')).toMatchObject({ fontFamily: 'Corvina', fontWeight: 300 })
    await click('Font style')
    expect([...document.querySelectorAll('[role="option"]')]).toHaveLength(3)
    await mouse.click(option('Bold Italic'))
    expect(textOf('subtitle')).toMatchObject({ fontWeight: 700, italic: true })
    actions.undo()
    actions.undo()
    expect([textOf('title').fontFamily, textOf('subtitle').fontFamily]).toEqual(['Inter', 'Georgia'])
  })

  it('have their variable axes; their weight is that of the text', async () => {
    show()
    await type('Weight', '850')
    expect(textOf('title')).toMatchObject({ fontWeight: 850, fontAxes: { wght: 850 } })
    await type('Weight', '400')
    expect(textOf('title')).toMatchObject({ fontWeight: 400 })
    expect(textOf('title').fontAxes).toBeUndefined()
  })
})

describe('selected characters', () => {
  it('are styled alone; a style of the whole text takes them in again', async () => {
    actions.enterTextEdit('title', { start: 4, end: 9 })
    show()
    await type('Font size', '40')
    await click('All caps')
    await click('Small caps')
    expect(textOf('title')).toMatchObject({ fontSize: { value: 96 } })
    expect(textOf('title').styleRuns).toEqual([{ start: 4, end: 9, fontSize: 40, caps: 'small' }])
    actions.setTextEditSelection({ start: 2, end: 2 })
    await vi.waitFor(() => expect(named('Font size').textContent).toContain('96'))
    await type('Font size', '50')
    expect(textOf('title')).toMatchObject({ fontSize: { value: 50 } })
    expect(textOf('title').styleRuns).toEqual([{ start: 4, end: 9, caps: 'small' }])
  })

  it('keep their style for the text that replaces them', async () => {
    actions.enterTextEdit('title', { start: 4, end: 9 })
    actions.setTextRangeStyle('title', { bold: true }, { start: 4, end: 9 })
    show()
    named('Text content').focus()
    await userEvent.keyboard('lines')
    expect(textOf('title').content.value).toBe('Six lines of text')
    expect(textOf('title').styleRuns).toEqual([{ start: 4, end: 9, bold: true }])
    actions.undo()
    expect(textOf('title').content.value).toBe('Six words of text')
  })
})

it('redraws one field while its value is dragged, which is one undo step', async () => {
  show()
  const changed = new Set<Element | null | undefined>()
  await mouse.moveTo(named('Leading'))
  await mouse.press()
  await mouse.moveBy(10, 0)
  const observer = new MutationObserver((records) => {
    for (const { target } of records) changed.add(target.parentElement?.closest('[data-scrub-field]'))
  })
  observer.observe(document.querySelector('[data-props-panel]')!, {
    subtree: true,
    childList: true,
    characterData: true,
  })
  await mouse.moveBy(20, 0)
  await mouse.moveBy(20, 0)
  await vi.waitFor(() => expect(changed.size).toBeGreaterThan(0))
  await mouse.release()
  expect([...changed]).toEqual([named('Leading')])
  expect(textOf('title').lineHeight).toBeCloseTo(1.7)
  observer.disconnect()
  actions.undo()
  expect(textOf('title').lineHeight).toBe(1.2)
})

it('aligns texts; only a box can place its text higher or lower', async () => {
  show()
  await click('Expand Paragraph')
  await click('Align right')
  expect(textOf('title').align).toBe('right')
  expect(named('Align bottom')).toHaveProperty('disabled', true)
})

it('shows and changes the style of the text that shows at the playhead', async () => {
  actions.setTime(0)
  actions.toggleStopwatch('title', 'props.text.content', 0)
  actions.setTime(2)
  actions.setPropertyValue('title', 'props.text.content', 'Later', 2)
  show()
  await click('Underline')
  await type('Font size', '30')
  expect(named('Underline').getAttribute('aria-pressed')).toBe('true')
  actions.setTime(1)
  await vi.waitFor(() => expect(named('Font size').textContent).toContain('96'))
  expect(named('Underline').getAttribute('aria-pressed')).toBe('false')
})
