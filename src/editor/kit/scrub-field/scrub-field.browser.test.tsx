import { useState } from 'react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { changeDocument } from '../../state/document-commit.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getState } from '../../state/store-state.ts'
import { clearHistory } from '../../state/undo-history.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { askForTyped } from '../typed-values.ts'
import { useEditor } from '../use-editor.ts'
import type { ScrubChangeSource } from './number-field.tsx'
import { ScrubField, type ScrubFieldProps } from './scrub-field.tsx'

afterEach(unmount)

let sent: [value: number, source: ScrubChangeSource][] = []

function Owner({ start, ...props }: Partial<ScrubFieldProps> & { start: number }) {
  const [value, setValue] = useState(start)
  return (
    <ScrubField
      label="Width"
      value={value}
      {...props}
      onChange={(next, source) => {
        sent.push([next, source])
        setValue(next)
      }}
    />
  )
}

function show(start: number, props: Partial<ScrubFieldProps> = {}) {
  sent = []
  mount(<Owner start={start} {...props} />)
}

const idle = (index = 0) => document.querySelectorAll<HTMLButtonElement>('[data-scrub-field]')[index]!
const box = () => document.querySelector<HTMLInputElement>('[data-numeric-edit]')
const shown = (index = 0) => idle(index).querySelector('[data-number-full]')!.textContent

async function edit(keys: string, index = 0) {
  await mouse.click(idle(index))
  await userEvent.keyboard(keys)
}

describe('dragging', () => {
  it('begins beyond two pixels and counts the whole way', async () => {
    show(10)
    await mouse.moveTo(idle())
    await mouse.press()
    await mouse.moveBy(2, 0)
    expect(sent).toEqual([])
    await mouse.moveBy(1, 0)
    await mouse.moveBy(-3, 0)
    await mouse.moveBy(10, 40, 'Control')
    expect(sent).toEqual([13, 10, 11].map((value) => [value, 'drag']))
    await mouse.release()
    expect(box()).toBeNull()
    expect(document.activeElement).toBe(document.body)
  })

  it('gives the old value back on Escape, whoever keeps it', async () => {
    show(10)
    await mouse.moveTo(idle())
    await mouse.press()
    await mouse.moveBy(5, 0)
    await vi.waitFor(() => expect(shown()).toBe('15.0'))
    await userEvent.keyboard('{Escape}')
    await mouse.moveBy(5, 0)
    await mouse.release()
    expect([shown(), box()]).toEqual(['10.0', null])
  })

  it('shows the value without modifiers while the pointer is down', async () => {
    show(10, { rawValue: 4 })
    await mouse.moveTo(idle())
    await mouse.press()
    await vi.waitFor(() => expect(shown()).toBe('4.0'))
    await mouse.moveBy(5, 0)
    await mouse.release()
    expect(shown()).toBe('9.0')
    expect(sent).toEqual([[9, 'drag']])
  })
})

describe('typing', () => {
  it.each([
    ['(1,5+2)*2{Enter}', {}, 7],
    ['2.6{Enter}', { integer: true }, 3],
    ['-3{Tab}', { min: 0 }, 0],
    ['12:00{Enter}', { timecodeFps: 24 }, 12],
  ])('sends %j once', async (keys, props, value) => {
    show(10, props)
    await edit(keys)
    expect(sent).toEqual([[value, 'typed']])
    expect(box()).toBeNull()
  })

  it('keeps the value when the text is no number, and when a timecode is left as it was or typed again', async () => {
    show(1.03, { timecodeFps: 24 })
    await edit('{Enter}')
    await edit('abc{Enter}')
    expect(sent).toEqual([])
    await edit('{ArrowUp}{ArrowDown}{Enter}')
    expect(sent.at(-1)).toEqual([1.03, 'typed'])
    sent = []
    await edit('0:00:01:01{Enter}')
    expect(sent).toEqual([[1.03, 'typed']])
  })

  it('gives back the value from before the steps on Escape', async () => {
    show(5)
    await edit('{ArrowUp}{Shift>}{ArrowUp}{/Shift}{Escape}')
    expect(sent).toEqual([6, 16, 5].map((value) => [value, 'typed']))
    sent = []
    await edit('8{Escape}')
    expect(sent).toEqual([])
  })

  it('keeps the decimals that it does not show, and leaves right clicks to menus', async () => {
    show(0.004)
    await edit('{Enter}')
    await edit('{ArrowUp}{Escape}')
    expect(sent).toEqual([0.004, 1, 0.004].map((value) => [value, 'typed']))
    await mouse.click(idle(), 'right')
    expect(box()).toBeNull()
  })

  it('sends a number that was only looked at on Enter alone', async () => {
    show(5)
    await edit('{Tab}')
    await mouse.click(idle())
    unmount()
    expect(sent).toEqual([])
    show(5)
    await edit('5{Tab}')
    await edit('{Enter}')
    expect(sent).toEqual([5, 5].map((value) => [value, 'typed']))
  })

  it('sends what was typed when the field goes', async () => {
    show(5)
    await edit('8')
    unmount()
    expect(sent).toEqual([[8, 'typed']])
  })

  it('sends a number that it was asked for no second time when it goes, and comes back to it on Escape', async () => {
    show(5)
    await edit('8')
    askForTyped(box()!)
    unmount()
    expect(sent).toEqual([[8, 'typed']])
    show(5)
    await edit('8')
    askForTyped(box()!)
    await userEvent.keyboard('{ArrowUp}{Escape}')
    expect([sent.map(([value]) => value), box()]).toEqual([[8, 9, 8], null])
  })

  it('moves on to the next field of the same window with Tab', async () => {
    mount(
      <>
        <div role="dialog">
          <ScrubField label="A" value={1} onChange={() => {}} />
          <ScrubField label="Hidden" value={2} onChange={() => {}} className="visually-hidden" />
          <input type="number" disabled />
          <input type="number" defaultValue={3} />
        </div>
        <ScrubField label="Outside" value={4} onChange={() => {}} />
      </>,
    )
    await mouse.click(idle())
    box()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true }))
    // Without any delay, as the next digit may follow at once.
    expect(document.activeElement?.ariaLabel).toMatch(/^Hidden/)
    await userEvent.keyboard('{Tab}')
    await vi.waitFor(() => expect(document.activeElement).toBe(document.querySelector('input:enabled')))
    await userEvent.keyboard('{Tab}')
    expect(document.activeElement).toBe(idle(2))
  })
})

it('is typed into and left by keys alone, and keeps the focus', async () => {
  show(12)
  idle().focus()
  await userEvent.keyboard('{Enter}34{Enter}')
  expect([sent.at(-1), document.activeElement]).toEqual([[34, 'typed'], idle()])
  await userEvent.keyboard('{Enter}5{Escape}')
  expect([shown(), document.activeElement]).toEqual(['34.0', idle()])
})

describe('arrow keys at rest', () => {
  it('step the value when the field was reached by keyboard, else they stay with the panel', async () => {
    show(12, { snapDrag: 10, step: 2 })
    idle().focus()
    await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowUp}{ArrowDown}{/Shift}{Control>}{ArrowDown}{/Control}')
    expect(sent).toEqual([14, 20, 10, 9.8].map((value) => [value, 'arrow']))
    idle().blur()
    await mouse.moveTo(idle())
    await mouse.press()
    await userEvent.keyboard('{ArrowUp}')
    expect(sent).toHaveLength(4)
    await mouse.release()
  })
})

describe('angles', () => {
  it('show and take revolutions and degrees', async () => {
    show(725, { rotation: true })
    expect([shown(0), shown(1)]).toEqual(['2', '5'])
    await edit('1{Enter}', 0)
    await edit('370{Enter}', 1)
    expect(sent).toEqual([365, 730].map((value) => [value, 'typed']))
  })

  it('pass a full turn by steps and come back on Escape', async () => {
    show(359.123, { rotation: true })
    await edit('{ArrowUp}', 1)
    expect(box()!.value).toMatch(/^0\.12/)
    await userEvent.keyboard('{Escape}')
    expect(sent.at(-1)).toEqual([359.123, 'typed'])
  })

  it('take a typed number with the sign that they have now, or with its own', async () => {
    const cases = [
      { before: -25, angle: 25, typed: '30', result: 30 },
      { before: 25, angle: -25, typed: '30', result: -30 },
      { before: -140, angle: -140, typed: '-110', result: -110 },
      { before: 0, angle: 365, typed: '-10', result: -370 },
      { before: 0, angle: -30, typed: '0', result: 0 },
      { before: 0, angle: -25, typed: '+10', result: 10 },
      { before: 0, angle: -385, typed: '+10', result: 370 },
    ]
    const results = []
    for (const { before, angle, typed } of cases) {
      const onChange = vi.fn<(value: number) => void>()
      const draw = (value: number) => mount(<ScrubField rotation label="Rotation" value={value} onChange={onChange} />)
      draw(before)
      draw(angle)
      expect(shown(0)).toBe(Object.is(Math.trunc(angle / 360), -0) ? '-0' : String(Math.trunc(angle / 360)))
      await edit(`${typed}{Enter}`, 1)
      results.push(onChange.mock.lastCall![0])
      unmount()
    }
    expect(results).toEqual(cases.map(({ result }) => result))
  })

  it('go on through zero by steps', async () => {
    show(1, { rotation: true })
    await edit('{ArrowDown}{ArrowDown}{ArrowDown}', 1)
    expect(sent.map(([value]) => value)).toEqual([0, -1, -2])
    expect(box()!.value).toBe('2')
    await userEvent.keyboard('{Enter}')
    expect(sent.at(-1)).toEqual([-2, 'typed'])
  })

  it('keep their sign when the revolutions hardly move', async () => {
    show(45, { rotation: true })
    await mouse.moveTo(idle(0))
    await mouse.press()
    await mouse.moveBy(-4, 0)
    await mouse.moveBy(-16, 0)
    await mouse.release()
    expect(sent).toEqual([45, -405].map((value) => [value, 'drag']))
  })
})

it('makes one undo step of a drag and of each run of a held key', async () => {
  const end = () => getState().workAreas['comp']?.end ?? 0
  function Width() {
    return (
      <ScrubField
        label="Width"
        value={useEditor(end)}
        onChange={(value) => changeDocument((draft) => void (draft.workAreas['comp'] = { start: 0, end: value }))}
      />
    )
  }
  clearHistory()
  mount(<Width />)
  await mouse.moveTo(idle())
  await mouse.press()
  await mouse.moveBy(5, 0)
  await mouse.moveBy(5, 0)
  await mouse.release()
  idle().focus()
  await userEvent.keyboard('{ArrowUp>3/}')
  await userEvent.keyboard('{ArrowUp}')
  const ends = [end()]
  for (let step = 0; step < 3; step++) {
    editorStore.getState().undo()
    ends.push(end())
  }
  expect(ends).toEqual([14, 13, 10, 0])
})
