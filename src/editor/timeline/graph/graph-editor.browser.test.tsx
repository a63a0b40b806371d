/*
 * Drives the graph editor in a real browser with mouse, wheel and keyboard, and checks the
 * resulting keyframes, selection and view. Before each test a composition with one solid layer is
 * opened, whose opacity has keyframes p (1 s, 20), q (3 s, 80) and r (5 s, 50), and the timeline
 * is mounted with that curve shown. Tests name places in seconds and values, which `at` turns into
 * pixels for `hold` and `drag`. The results are read back from the store through `points` and
 * `selected`. The stores outlive a test, so the setup has to put them back.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { mount, mouse, redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { changeDocumentWithoutUndo } from '../../state/document-commit.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { clearHistory } from '../../state/undo-history.ts'
import { TimelineDockPanel } from '../timeline-dock-panel.tsx'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'

const OPACITY = { layerId: 'a', path: 'transform.opacity' }
const store = () => editorStore.getState()
/**
 * Matches the beginning of the label, so 'Value keyframe at' finds the first keyframe button
 * whatever its time. The `!` only quiets the types: without a match the result is null, which some
 * tests poll for.
 */
const named = (label: string) => document.querySelector<HTMLElement>(`[aria-label^="${label}"]`)!
const keys = () => activeComp().layers[0]!.transform.opacity.keyframes
/**
 * Times are rounded to milliseconds to hide the error of going through pixels. Values stay as they
 * are, so dragged ones need `closeTo`.
 */
const points = () => keys().map(({ time, value }) => [Number(time.toFixed(3)), value])
const selected = () => store().selectedKeyframes.map(({ kfId }) => kfId)
const select = (...ids: string[]) => actions.selectKeyframes(ids.map((kfId) => ({ ...OPACITY, kfId })))

/** The range that fits the values 20 to 80. */
const [MIN, MAX] = [15.5, 84.5]
/**
 * Pixels per second, measured from the mounted timeline, so the tests don't depend on the exact
 * width of the panel.
 */
const zoom = () => (named('Timeline scrubber').offsetWidth - 68) / activeComp().duration

/**
 * MAX lies 8 px below the top of the plot and MIN 8 px above its bottom. The value 50 gives (84.5
 * - 50) / 69 = 0.5, the middle. This holds while the value range is the one of the setup; after a
 * zoom or fit the places are wrong.
 */
function at(time: number, value: number) {
  const { left, top, height } = named('Graph Editor curves').getBoundingClientRect()
  return { x: left + 48 + time * zoom(), y: top + 8 + ((MAX - value) / (MAX - MIN)) * (height - 16) }
}

type Place = ReturnType<typeof at>
type Modifier = 'Alt' | 'Control' | 'Shift'

/**
 * Leaves the button down, so a test can look at the state in the middle of a drag. The stop
 * halfway gives the drag more than one move. With equal places the pointer doesn't travel, and a
 * release afterwards makes it a click with modifiers.
 */
async function hold(from: Place, to: Place, ...modifiers: Modifier[]) {
  await mouse.moveTo(from, ...modifiers)
  await mouse.press('left', 1, ...modifiers)
  await mouse.moveTo({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }, ...modifiers)
  await mouse.moveTo(to, ...modifiers)
}

async function drag(from: Place, to: Place, ...modifiers: Modifier[]) {
  await hold(from, to, ...modifiers)
  await mouse.release(1, ...modifiers)
}

afterAll(() => {
  GraphEditorStore.close()
  unmount()
})
beforeAll(() => page.viewport(1300, 520))
// The old panel goes first, so that it doesn't react while the document and the stores are
// replaced.
beforeEach(async () => {
  unmount()
  openTestComp([testLayer('solid', 'a')])
  const key = (id: string, time: number, value: number): Keyframe<number> => ({ id, time, value, easing: 'linear' })
  changeDocumentWithoutUndo((draft) => {
    const { opacity } = draft.project.compositions[0]!.layers[0]!.transform
    opacity.keyframes = [key('p', 1, 20), key('q', 3, 80), key('r', 5, 50)]
  })
  // Leaves no undo steps from before, so `undo` in a test can reach only what the test itself did.
  clearHistory()
  GraphEditorStore.close()
  GraphEditorStore.clearFocus()
  // Snapping is switched by a toggle alone, so its state has to be read first to end up switched
  // off.
  if (GraphEditorStore.get().snapping) GraphEditorStore.toggleSnapping()
  GraphEditorStore.toggleProperty(OPACITY, 'Opacity')
  mount(
    <div style={{ height: 520 }}>
      <TimelineDockPanel />
    </div>,
  )
  // The store was closed above, so this toggle opens the editor. The label with 'Opacity' appears
  // once exactly that one property is plotted.
  GraphEditorStore.toggle()
  await vi.waitUntil(() => named('Graph editor: Opacity'))
})

describe('keyframes', () => {
  it('are dragged in time and value, all selected ones together, as one undo step', async () => {
    select('p', 'q')
    // The pointer goes 0.4 s later and 10 lower, and p follows q by the same amounts: from (1, 20)
    // to (1.4, 10).
    await drag(at(3, 80), at(3.4, 70))
    const [first, second] = points()
    expect(first).toEqual([1.4, expect.closeTo(10, 0)])
    expect(second).toEqual([3.4, expect.closeTo(70, 0)])
    // Of the same way, to the last digit.
    expect(second![1]! - first![1]!).toBeCloseTo(60, 4)
    actions.undo()
    expect(points()).toEqual([
      [1, 20],
      [3, 80],
      [5, 50],
    ])
    // The first undo has already restored everything, so a second one must find nothing more to
    // take back.
    actions.undo()
    expect(points()).toHaveLength(3)
  })

  it('go back with Escape, and so does the selection', async () => {
    await hold(at(3, 80), at(2, 40))
    expect(points()[1]![0]).toBe(2)
    // The button is still down here. The move and the release that follow check that a cancelled
    // drag doesn't start again.
    await userEvent.keyboard('{Escape}')
    await mouse.moveBy(50, 0)
    await mouse.release()
    expect([points(), selected()]).toEqual([
      [
        [1, 20],
        [3, 80],
        [5, 50],
      ],
      ['q'],
    ])
  })

  it('keep to one axis with Shift, and snap when that is switched on', async () => {
    await mouse.click(at(1, 20))
    // Shift on the press adds q to the selected p, and during the drag it holds one axis. Both
    // move by 0.6 s, while the 5 units downwards are dropped.
    await hold(at(3, 80), at(3.6, 75), 'Shift')
    await mouse.release(1, 'Shift')
    expect(points().slice(0, 2)).toEqual([
      [1.6, 20],
      [3.6, 80],
    ])
    GraphEditorStore.toggleSnapping()
    // The playhead at 4 s is what the drag snaps to: the pointer stops at 3.8 s, yet the keyframe
    // lands on 4.
    actions.setTime(4)
    await mouse.click(at(3.6, 80))
    await drag(at(3.6, 80), at(3.8, 80))
    expect(points()[1]![0]).toBe(4)
  })

  it('replace what they are dropped on, which is said before', async () => {
    await hold(at(3, 80), at(5, 80))
    await expect.poll(() => document.body.textContent).toContain('replaces keyframe')
    // Still three while the button is down: r is replaced on release, not when q passes over it.
    expect(keys()).toHaveLength(3)
    await mouse.release()
    expect(points()).toEqual([
      [1, 20],
      [5, expect.closeTo(80, 0)],
    ])
  })

  it('are copied with Alt and stretched in time with Ctrl', async () => {
    // The copy takes the new time 4 but keeps the value 80, although the pointer goes down to 60.
    // The original stays at 3 s.
    await drag(at(3, 80), at(4, 60), 'Alt')
    expect(points()).toEqual([
      [1, 20],
      [3, 80],
      [4, 80],
      [5, 50],
    ])
    select('p', 'q', 'r')
    // Stretches about the first selected keyframe at 1 s. The span grows from 4 s to 8 s, so q
    // goes from 3 to 1 + 2 * 2 = 5 and r from 5 to 9. The copy at 4 isn't selected and stays.
    await drag(at(5, 50), at(9, 50), 'Control')
    expect(points().map(([time]) => time)).toEqual([1, 4, 5, 9].toSorted((a, b) => a! - b!))
  })

  it('are added to a curve and removed from it by a click with Ctrl', async () => {
    // Halfway between p and q the straight line has the value 50, so this press hits the curve and
    // inserts a keyframe. The same gesture on an existing keyframe, below, removes it.
    await hold(at(2, 50), at(2, 50), 'Control')
    await mouse.release(1, 'Control')
    expect(points()).toEqual([
      [1, 20],
      [2, 50],
      [3, 80],
      [5, 50],
    ])
    expect(selected()).toEqual([keys()[1]!.id])
    await hold(at(3, 80), at(3, 80), 'Control')
    await mouse.release(1, 'Control')
    expect(points()).toEqual([
      [1, 20],
      [2, 50],
      [5, 50],
    ])
  })

  it('are selected with a rectangle, and let go with a click beside them', async () => {
    await drag(at(2, 84), at(5.5, 40))
    expect(selected()).toEqual(['q', 'r'])
    // Shift adds to the selection instead of replacing it, and p comes last although it is the
    // earliest in time.
    await drag(at(0.5, 30), at(1.5, 16), 'Shift')
    expect(selected()).toEqual(['q', 'r', 'p'])
    await mouse.click(at(7, 20))
    expect(selected()).toEqual([])
  })
})

it('shapes curves by the handles of selected keyframes', async () => {
  await mouse.click(at(3, 80))
  // The arriving handle of q lies a third of the segment before it, near (2.33, 60). Dropped at
  // (2.4, 80) it becomes x = (2.4 - 1) / 2 = 0.7 and y = (80 - 20) / 60 = 1.
  await drag(at(3 - 2 * 0.333, 80 - 60 * 0.333), at(2.4, 80))
  const [, key] = keys()
  expect(key).toMatchObject({ easing: 'bezier', inHandle: { x: expect.closeTo(0.7, 1), y: expect.closeTo(1, 1) } })
  actions.undo()
  expect(keys()[1]!.easing).toBe('linear')
})

it('moves a selected keyframe by its middle, however short its handles are', async () => {
  // Puts the keyframes 16 px apart, so that the handles of q crowd around its middle and compete
  // for the press.
  const spacing = 16 / zoom()
  changeDocumentWithoutUndo((draft) => {
    const { keyframes } = draft.project.compositions[0]!.layers[0]!.transform.opacity
    keyframes.forEach((key, index) => Object.assign(key, { time: 3 + index * spacing, easing: 'bezier' }))
  })
  select('q')
  await drag(at(3 + spacing, 80), at(3 + spacing, 60))
  expect(keys()[1]).toMatchObject({ value: expect.closeTo(60, 0) as number })
  // A stored handle would mean that the press had caught the handle and not the keyframe.
  expect(keys()[1]).not.toHaveProperty('outHandle')
})

it('stretches the selection by its box', async () => {
  select('p', 'q', 'r')
  named('Show selection bounding box').click()
  await expect.poll(() => document.querySelector('[data-graph-selection-control="e"]')).not.toBeNull()
  const edge = at(5, 65)
  // The right edge is grabbed 12 px beyond r and pulled by 4 s. The left edge at 1 s stays, so the
  // distances from it double: 3 becomes 5 and 5 becomes 9, with the values unchanged.
  await drag({ x: edge.x + 12, y: edge.y }, { x: edge.x + 12 + 4 * zoom(), y: edge.y })
  expect(points()).toEqual([
    [1, 20],
    [5, 80],
    [9, 50],
  ])
})

describe('the view', () => {
  it('zooms with the wheel about the pointer', async () => {
    const place = at(3, 80)
    await mouse.moveTo(place)
    await mouse.wheel(0, -300)
    const shown = () => named('Value keyframe at').getBoundingClientRect()
    // Waits until p has left its first height, for otherwise the click below could come before the
    // zoom and prove nothing.
    await expect.poll(() => shown().y).not.toBeCloseTo(at(1, 20).y - 8, 0)
    // Still under the pointer.
    await mouse.click(place)
    expect(selected()).toEqual(['q'])
  })

  it('fits the selected keyframes, and follows the curves when asked to', async () => {
    select('q', 'r')
    // The button bears this label only while a plotted keyframe is selected, so finding it shows
    // that the selection has reached the view.
    await expect.poll(() => named('Fit selection to view')).not.toBeNull()
    named('Fit selection to view').click()
    const ticks = () => [...named('Value ruler').children].map(({ textContent }) => Number(textContent))
    await expect.poll(() => Math.max(...ticks())).toBeLessThan(110)
    named('Auto-fit vertically').click()
    // Puts p at 0, below the range that was just fitted to q and r. The ruler reaches 0 only if
    // the view follows the change by itself.
    actions.setKeyframeValues([{ ...OPACITY, kfId: 'p', value: 0 }])
    await expect.poll(() => Math.min(...ticks())).toBeLessThanOrEqual(0)
  })

  it('is led by the keyboard from keyframe to keyframe', async () => {
    named('Value keyframe at 1.00s: 20').focus()
    // The arrow moves the focus from p to q without a click, and Enter selects what has the focus.
    // The focus must stay there afterwards.
    await userEvent.keyboard('{ArrowRight}{Enter}')
    expect(selected()).toEqual(['q'])
    await expect.element(page.getByRole('button', { name: 'Value keyframe at 3.00s: 80' })).toHaveFocus()
  })
})

it('keeps the readout of a value at the bottom within the plot', async () => {
  // Just beside p, near the lower edge, where a readout placed below the pointer would stick out.
  await mouse.moveTo(at(1.1, 23))
  const readout = await vi.waitUntil(() => document.querySelector('[data-graph-editor] [role="status"] div'))
  expect(readout.getBoundingClientRect().bottom).toBeLessThanOrEqual(
    named('Graph Editor curves').getBoundingClientRect().bottom,
  )
})

it('leaves the like of a deleted keyframe selected in a duplicate', async () => {
  actions.duplicateLayers(['a'])
  // The duplicate's keyframe has the same id 'r', so an id alone doesn't identify a keyframe: the
  // layer and path are needed too.
  const like = { ...OPACITY, layerId: store().selectedLayerIds[0]!, kfId: 'r' }
  // Out of the pointer's way, within the same range.
  actions.setKeyframeTimes([{ ...like, time: 8 }])
  actions.selectKeyframes([{ ...OPACITY, kfId: 'r' }, like])
  await redrawn()
  // Removes r from layer a alone. Its entry must leave the selection, while the one with the same
  // id in the duplicate stays.
  await drag(at(5, 50), at(5, 50), 'Control')
  expect([layerNamed('a').transform.opacity.keyframes.length, store().selectedKeyframes]).toEqual([2, [like]])
})
