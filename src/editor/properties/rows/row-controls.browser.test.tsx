import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startTask } from '../../../base/task-list.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { isInteractionLocked } from '../../services/interaction-lock.ts'
import { compactPropertyRows, initRowCompaction } from './row-compaction.ts'
import { TrackSlider } from './track-slider.tsx'

afterEach(unmount)

it('drags a slider in its steps, and moves it by key only when it was reached by key', async () => {
  const sent: [number, string][] = []
  function Owner() {
    const [value, setValue] = useState(0)
    const commit = (next: number, mode: string) => {
      sent.push([next, mode])
      setValue(next)
    }
    return <TrackSlider track="red" value={value} min={0} max={10} step={0.5} label="Gain" onCommit={commit} />
  }
  mount(
    <div style={{ width: 300 }}>
      <Owner />
    </div>,
  )
  const slider = document.querySelector<HTMLElement>('[role="slider"]')!
  await mouse.click({ x: slider.getBoundingClientRect().left + 99, y: slider.getBoundingClientRect().top + 6 })
  expect(sent).toEqual([[3.5, 'drag']])
  slider.focus()
  await userEvent.keyboard('{ArrowLeft}')
  expect(sent.at(-1)).toEqual([3, 'typed'])
})

it('is locked by tasks that need the document to stay as it is', () => {
  const harmless = startTask('Saving')
  expect(isInteractionLocked()).toBe(false)
  const blocking = startTask('Baking', null, { blocking: true })
  expect(isInteractionLocked()).toBe(true)
  blocking.done()
  harmless.done()
})

/** A panel whose rows need 200 px, and 50 px less with each stage. */
function narrowingPanel(width: number): HTMLElement {
  const panel = document.createElement('div')
  panel.style.width = `${width}px`
  panel.innerHTML = `<style>
    [data-property-compact] { overflow: hidden; height: 20px; display: flex }
    [data-property-compact] > i { flex: none; width: 150px; height: 10px }
    [data-property-compact='1'] > i { width: 100px }
    [data-property-compact='2'] > i { width: 50px }
    [data-property-compact='3'] > i { width: 0 }
  </style>`
  for (let count = 0; count < 3; count++) {
    const row = document.createElement('div')
    row.innerHTML = '<span data-property-label style="flex: none; width: 50px; height: 10px"></span><i></i>'
    panel.append(row)
    initRowCompaction(row)
  }
  document.body.append(panel)
  return panel
}

it('compacts the rows of a panel until they fit, and takes that back with some delay', async () => {
  const panel = narrowingPanel(160)
  const stop = compactPropertyRows(panel)
  const stage = () => panel.getAttribute('data-property-stage')
  expect(stage()).toBe('1')
  panel.style.width = '120px'
  await vi.waitFor(() => expect(stage()).toBe('2'))
  const added = panel.lastElementChild!.cloneNode(true) as HTMLElement
  panel.append(added)
  initRowCompaction(added)
  expect(added.getAttribute('data-property-compact')).toBe('2')
  panel.style.width = '150px'
  await vi.waitFor(() => expect(stage()).toBe('1'))
  stop()
  panel.remove()
})

async function nextFrames() {
  await document.fonts.ready
  for (let count = 0; count < 3; count++) await new Promise((resolve) => requestAnimationFrame(resolve))
}

it('keeps the stage while the panel is just a little wider', async () => {
  const panel = narrowingPanel(148)
  const stop = compactPropertyRows(panel)
  expect(panel.getAttribute('data-property-stage')).toBe('2')
  // The pass that follows the loading of fonts measures everything anew.
  await nextFrames()
  for (const [width, stage] of [
    [155, '2'],
    [156, '1'],
  ] as const) {
    panel.style.width = `${width}px`
    await nextFrames()
    expect(panel.getAttribute('data-property-stage')).toBe(stage)
  }
  stop()
  panel.remove()
})

it('measures the texts that a drag changes only once it is over', async () => {
  const panel = narrowingPanel(210)
  const label = panel.querySelector<HTMLElement>('[data-property-label]')!
  label.style.cssText = 'min-width: 50px'
  label.textContent = '1'
  const stop = compactPropertyRows(panel)
  await nextFrames()
  await mouse.moveTo({ x: 300, y: 300 })
  await mouse.press()
  label.firstChild!.nodeValue = '1234567890'.repeat(2)
  await nextFrames()
  expect(panel.dataset['propertyStage']).toBe('0')
  await mouse.release()
  expect(panel.dataset['propertyStage']).not.toBe('0')
  stop()
  panel.remove()
})
