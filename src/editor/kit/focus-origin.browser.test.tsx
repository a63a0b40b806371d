import { useLayoutEffect, useRef } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { useChoiceKeys } from './choice-keys.ts'
import { followFocusOrigin } from './focus-origin.ts'
import { useFocusReturn } from './focus-return.ts'
import { mount, mouse, unmount } from './testing/browser-input.ts'

const watchers = new AbortController()
const choose = vi.fn<(tab: string) => void>()

afterEach(() => {
  watchers.abort()
  unmount()
})

function Search() {
  const fieldRef = useRef<HTMLInputElement>(null)
  useFocusReturn(fieldRef)
  useLayoutEffect(() => fieldRef.current!.focus(), [])
  return <input ref={fieldRef} />
}

function Page({ isSearching = false }) {
  return (
    <>
      <div {...useChoiceKeys()}>
        {['Intro', 'Logo', 'End'].map((tab) => (
          <button key={tab} role="tab" onClick={() => choose(tab)}>
            {tab}
          </button>
        ))}
      </div>
      {isSearching && <Search />}
    </>
  )
}

it('leaves arrow keys to the panels after presses on two tabs, also when a search by key has given the focus back', async () => {
  followFocusOrigin(watchers.signal)
  mount(<Page />)
  const [intro, logo] = document.querySelectorAll('button')
  await mouse.click(intro!)
  await mouse.click(logo!)
  await userEvent.keyboard('{ArrowRight}')
  mount(<Page isSearching />)
  await userEvent.keyboard('glow')
  mount(<Page />)
  expect(document.activeElement).toBe(logo)
  await userEvent.keyboard('{ArrowRight}')
  expect(choose.mock.calls).toEqual([['Intro'], ['Logo']])
  await userEvent.keyboard('{Tab}{ArrowLeft}')
  expect(choose.mock.lastCall).toEqual(['Logo'])
  expect(choose).toHaveBeenCalledTimes(3)
})
