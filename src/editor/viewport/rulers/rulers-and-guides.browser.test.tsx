import { createRef } from 'react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, openTestComp } from '../../state/testing/test-store.ts'
import { RulersAndGuides } from './rulers-and-guides.tsx'

// The view begins at (50, 40), and the composition 30 pixels to the right and below of that.
const view = { position: 'absolute', left: 50, top: 40, width: 400, height: 300 } as const
const frame = { position: 'absolute', left: 30, top: 30, width: 500, height: 500 } as const

beforeEach(async () => {
  await mouse.moveTo({ x: 5, y: 5 })
  openTestComp([])
  editorStore.setState({ showRulers: true, guides: {}, guidesLocked: false })
  const containerRef = createRef<HTMLDivElement>()
  const props = { scale: 0.5, suspended: false, compId: 'comp', compWidth: 1000, compHeight: 1000 }
  const content = (
    <div style={view}>
      <div ref={containerRef} style={{ position: 'absolute', inset: 0, overflow: 'hidden' }}>
        <div className="checkerboard" style={frame} />
      </div>
      <RulersAndGuides {...props} containerRef={containerRef} />
    </div>
  )
  mount(content)
})
afterEach(unmount)

const guides = () => (editorStore.getState().guides['comp'] ?? []).map(({ axis, pos }) => [axis, Math.round(pos)])

async function drag(...[start, ...steps]: [number, number][]) {
  await mouse.moveTo({ x: start![0], y: start![1] })
  await mouse.press()
  for (const [x, y] of steps) await mouse.moveTo({ x, y })
  await mouse.release()
}

it('pulls guides out of the rulers, moves them, and drops them outside', async () => {
  await drag([200, 50], [200, 120])
  await drag([55, 200], [180, 200])
  expect(guides()).toEqual([
    ['y', 100],
    ['x', 200],
  ])
  await drag([200, 50], [200, 55])
  expect(guides()).toHaveLength(2)
  await drag([180, 200], [280, 260])
  expect(guides()[1]).toEqual(['x', 400])
  actions.toggleGuidesLocked()
  await drag([280, 200], [180, 200])
  expect(guides()[1]).toEqual(['x', 400])
  actions.toggleGuidesLocked()
  // Shapes begin at guides.
  actions.setActiveTool('shape')
  await drag([280, 200], [180, 200])
  expect(guides()[1]).toEqual(['x', 400])
  actions.setActiveTool('select')
  // Under the ruler and on out of the view.
  await drag([280, 200], [60, 200], [20, 200])
  expect(guides()).toEqual([['y', 100]])
  await drag([300, 120], [300, 45])
  expect([guides(), document.querySelector('[role="separator"]:not([aria-hidden="true"])')]).toEqual([
    [['y', -50]],
    null,
  ])
})

it('takes back a guide that was just pulled out or pressed with Delete, which goes no further', async () => {
  const keys: string[] = []
  const watch = ({ key }: KeyboardEvent) => void keys.push(key)
  window.addEventListener('keydown', watch)
  await drag([200, 50], [200, 120])
  await drag([55, 200], [180, 200])
  await expect.poll(() => document.activeElement?.ariaLabel).toBe('Vertical guide at 200')
  await userEvent.keyboard('{Delete}')
  expect(guides()).toEqual([['y', 100]])
  await drag([300, 120], [300, 120])
  await userEvent.keyboard('{Backspace}')
  expect([guides(), keys]).toEqual([[], []])
  // What was selected by keys since, as with Ctrl+A, is what the next one means.
  await drag([200, 50], [200, 120])
  await expect.poll(() => document.activeElement?.ariaLabel).toBe('Horizontal guide at 100')
  actions.selectLayers([actions.addLayer('shape')])
  await userEvent.keyboard('{Delete}')
  expect([guides(), keys]).toEqual([[['y', 100]], ['Delete']])
  window.removeEventListener('keydown', watch)
})
