/*
 * Checks how the view's zoom range, anchors and scroll position work together, without a browser.
 * A plain object stands in for the track area, and `layout` plays the panel's part: a zoom only
 * leaves an anchor behind, and the scroll position follows once `applyAnchor` runs. Expected
 * places are counted from the end of the label column.
 */
import { beforeEach, expect, it } from 'vitest'
import { timeToPixel } from '../kit/time-mapping.ts'
import { actions, openTestComp } from '../state/testing/test-store.ts'
import { TimelineView } from './timeline-view.ts'

const PAD = 20
let view: TimelineView
/**
 * Keeps whatever `scrollLeft` it is given, with none of the limits a browser would set.
 */
let tracks: { scrollLeft: number; scrollWidth: number; clientWidth: number; getBoundingClientRect: () => DOMRect }

/** As the panel does when the browser has laid out the new zoom. */
const layout = () => view.applyAnchor()
const zoom = () => view.store.get().pxPerSec
const range = () => [view.store.get().minZoom, view.store.get().maxZoom] as const
const screenXOf = (time: number) => timeToPixel(time, zoom(), PAD) - tracks.scrollLeft

beforeEach(() => {
  openTestComp([], { duration: 10, fps: 30 })
  tracks = {
    scrollLeft: 0,
    scrollWidth: 10_000,
    clientWidth: 1500,
    // With 500 of labels, `clientX` 600 is therefore place 0 in the time area, which is 1000 wide.
    getBoundingClientRect: () => ({ left: 100 }) as DOMRect,
  }
  view = new TimelineView()
  view.attach(tracks)
  view.setGeometry({ duration: 10, fps: 30, trackPad: PAD, labelWidth: 500 })
})

it('shows from the whole composition to 40 pixels a frame', () => {
  // The whole composition fits at (1000 - 20 - 20) / 10 = 96, and 40 pixels at 30 fps make 1200.
  expect([zoom(), ...range()]).toEqual([96, 96, 1200])
  view.setGeometry({ duration: 10, fps: 30, trackPad: 48, labelWidth: 500 })
  expect(range()[0]).toBeCloseTo(93.2)
  view.setGeometry({ duration: 36_000, fps: 60, trackPad: PAD, labelWidth: 500 })
  expect(range()[1] * 36_000).toBeLessThanOrEqual(30_000_000)
})

it('goes on showing the whole composition when the panel becomes narrower, but keeps a zoom of the user', () => {
  tracks.clientWidth = 1400
  view.measure()
  // The zoom still equals the minimum, so it follows it to (900 - 40) / 10. At 100 it no longer
  // does, and only the minimum falls to 76.
  expect(zoom()).toBe(86)
  view.zoomAtPlayhead(100)
  tracks.clientWidth = 1300
  view.measure()
  expect([zoom(), range()[0]]).toEqual([100, 76])
})

it('keeps the playhead in its place, also with several steps before one layout', () => {
  actions.setTime(5)
  const before = screenXOf(5)
  view.zoomAtPlayhead(zoom() * 1.4)
  // The first anchor is still waiting here, so the second step has to count from the scroll
  // position it asks for, not from the old one in `tracks`.
  view.zoomAtPlayhead(zoom() * 1.4)
  layout()
  expect(screenXOf(5)).toBeCloseTo(before)
  expect(zoom()).toBeCloseTo(96 * 1.96)
})

it('keeps what is seen when the playhead is out of sight', () => {
  actions.setTime(9)
  view.zoomAtPointer(4, 600)
  layout()
  const atMiddle = (tracks.scrollLeft + 500 - PAD) / zoom()
  view.zoomAtPlayhead(zoom() * 1.4)
  layout()
  expect(screenXOf(atMiddle)).toBeCloseTo(500)
  const atPointer = (tracks.scrollLeft + 100 - PAD) / zoom()
  view.zoomAtPlayhead(zoom() * 1.4, 700)
  layout()
  expect(screenXOf(atPointer)).toBeCloseTo(100)
})

it('scrolls just as far as it takes to show the playhead', () => {
  view.zoomAtPointer(4, 600)
  layout()
  const reveal = (time: number) => {
    actions.setTime(time)
    view.revealPlayhead()
    return screenXOf(time)
  }
  // At 384 pixels a second the playhead lies right of the view and comes to rest 20 before its
  // end. Time 8 is then in view already, while 5 lies left of it and stops at the pad.
  expect(reveal(9)).toBeCloseTo(980)
  const before = tracks.scrollLeft
  reveal(8)
  expect(tracks.scrollLeft).toBe(before)
  expect(reveal(5)).toBeCloseTo(PAD)
  expect(reveal(0)).toBeCloseTo(PAD)
})

it('keeps the time under the pointer', () => {
  view.zoomAtPointer(4, 900)
  layout()
  view.zoomAtPointer(1.5, 900)
  layout()
  expect(screenXOf((300 - PAD) / 96)).toBeCloseTo(300)
})

it('stays where it is at the end of its range', () => {
  actions.setTime(5)
  view.zoomAtPlayhead(5000)
  layout()
  tracks.scrollLeft = 7
  // Both values are clamped to 1200. The second call changes nothing and must leave no anchor, or
  // the layout would overwrite the 7.
  view.zoomAtPlayhead(6000)
  layout()
  expect([zoom(), tracks.scrollLeft]).toEqual([1200, 7])
})

it('fits a stretch of time beside the ruler of values', () => {
  view.fitTimeRange(2, 4)
  layout()
  expect(screenXOf(2)).toBeCloseTo(28 + 24)
  expect(screenXOf(4)).toBeCloseTo(1000 - 24)
  // A reversed or non-numeric range is ignored.
  view.fitTimeRange(5, 4)
  view.fitTimeRange(NaN, 4)
  expect(screenXOf(2)).toBeCloseTo(52)
})
