import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { getMarkerList } from '../../state/document-lookups.ts'
import type { MarkerTarget } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { MarkerEditorHost } from './marker-editor.tsx'
import { MarkerGlyph } from './marker-glyph.tsx'
import { MarkerLockStore } from './marker-stores.ts'

const store = () => editorStore.getState()
const target = (): MarkerTarget => ({ kind: 'comp', compId: store().project.activeCompId })
const marker = () => getMarkerList(store().project, target())?.[0]
const pin = () => document.querySelector('[aria-label^="Composition marker at"]')!

function Markers() {
  const markers = useEditor(({ project }) => getMarkerList(project, target()))
  return (
    <div style={{ position: 'relative', height: 28, top: 40 }}>
      {markers?.map((each) => (
        <MarkerGlyph
          key={each.id}
          marker={each}
          target={target()}
          pxPerSec={60}
          trackPad={20}
          fps={30}
          minTime={0}
          maxTime={10}
          variant="comp"
        />
      ))}
      <MarkerEditorHost />
    </div>
  )
}

beforeEach(() => {
  store().newProject()
  store().addMarker(target(), 2)
  mount(<Markers />)
})
afterEach(() => {
  if (MarkerLockStore.get().markersLocked) MarkerLockStore.toggleMarkersLocked()
  unmount()
})

async function drag(pixels: number, ...keys: 'Alt'[]) {
  await mouse.moveTo(pin(), ...keys)
  await mouse.press('left', 1, ...keys)
  await mouse.moveBy(pixels, 0, ...keys)
  await mouse.release(1, ...keys)
}

it('has the pins of a range at the top, where its handles are', async () => {
  store().updateMarker(target(), marker()!.id, { duration: 2 })
  await expect.poll(() => pin().clientHeight).toBe(28)
  expect(pin().querySelector('svg')!.getBoundingClientRect().top).toBe(pin().getBoundingClientRect().top)
})

it('moves from the third pixel on, as one undo step', async () => {
  await drag(2)
  expect(marker()).toMatchObject({ time: 2 })
  await drag(60)
  expect(marker()).toMatchObject({ time: 3 })
  store().undo()
  expect(marker()).toMatchObject({ time: 2 })
})

it('is pulled apart with Alt, joined again, and deleted with Ctrl', async () => {
  await drag(0, 'Alt')
  expect(marker()).toMatchObject({ time: 2, duration: expect.closeTo(0.2) })
  await mouse.moveTo(document.querySelector('[aria-label$="end handle"]')!)
  await mouse.press()
  await mouse.moveBy(60, 0)
  expect(marker()).toMatchObject({ time: 2, duration: expect.closeTo(1.2) })
  await mouse.moveBy(-71, 0)
  await mouse.release()
  expect(marker()).not.toHaveProperty('duration')
  await mouse.moveTo(pin(), 'Control')
  await mouse.press('left', 1, 'Control')
  await mouse.release(1, 'Control')
  expect(marker()).toBeUndefined()
})

it('takes the keys that a button in time promises', async () => {
  await userEvent.keyboard('{Tab}{ArrowRight}{Shift>}{ArrowRight}{/Shift}')
  expect(marker()!.time).toBeCloseTo(2 + 11 / 30)
  await userEvent.keyboard('{Enter}')
  expect(document.querySelector('[role="dialog"]')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await mouse.click(pin())
  await userEvent.keyboard('{ArrowRight}')
  expect(marker()!.time).toBeCloseTo(2 + 11 / 30)
  await userEvent.keyboard('{Delete}')
  expect(marker()).toBeUndefined()
})

it('has an editor for its colour and length, which goes when markers are locked', async () => {
  await mouse.click(pin())
  await mouse.press('left', 2)
  await mouse.release(2)
  await mouse.click(document.querySelector('[aria-label="Marker color Red"]')!)
  expect(marker()).toHaveProperty('color')
  await mouse.click(document.querySelector('[aria-label="Marker color Slate"]')!)
  expect(marker()).not.toHaveProperty('color')
  await mouse.click(document.querySelector('[aria-label^="Marker duration"]')!)
  await userEvent.keyboard('1:00{Enter}')
  expect(marker()).toMatchObject({ duration: 1 })
  MarkerLockStore.toggleMarkersLocked()
  await vi.waitFor(() => expect(document.querySelector('[role="dialog"]')).toBeNull())
  await drag(60)
  expect(marker()).toMatchObject({ time: 2 })
})
