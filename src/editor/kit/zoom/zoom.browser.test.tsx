import { useRef, useState, type RefObject } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../../base/settings-storage.ts'
import { initReducedMotion, isReducedMotion, ReducedMotionStore } from '../reduced-motion.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { SmoothZoomStore } from './smooth-zoom-preference.ts'
import { useCtrlMiddleDragZoom } from './use-ctrl-middle-drag-zoom.ts'
import { useViewerWheelZoom, type ViewerZoomAnchor } from './use-viewer-wheel-zoom.ts'

afterEach(() => {
  SmoothZoomStore.setEnabled(false)
  unmount()
})

const seen: { anchor: RefObject<ViewerZoomAnchor | null> | null; scale: number } = { anchor: null, scale: 0 }

function Viewer({ compId = 'a' }: { compId?: string }) {
  const containerRef = useRef<HTMLDivElement>(null)
  const zoomAnchorRef = useRef<ViewerZoomAnchor>(null)
  const panRef = useRef(null)
  const [scale, setScale] = useState(1)
  useViewerWheelZoom({
    containerRef,
    zoomAnchorRef,
    panRef,
    compId,
    compWidth: 100,
    compHeight: 50,
    recenterTick: 0,
    onZoom(next) {
      Object.assign(seen, { anchor: zoomAnchorRef, scale: next })
      setScale(next)
    },
  })
  const { zoomDragging, onPointerDownCapture } = useCtrlMiddleDragZoom(() => ({ scale, update: setScale }))
  return (
    <div ref={containerRef} style={{ height: 400 }} data-dragging={zoomDragging} {...{ onPointerDownCapture }}>
      <div className="checkerboard" style={{ width: 100 * scale, height: 50 * scale }} />
    </div>
  )
}

const width = () => document.querySelector('.checkerboard')!.getBoundingClientRect().width

it('zooms around the point under the pointer, but not while a button is held', async () => {
  mount(<Viewer />)
  await mouse.moveTo({ x: 50, y: 20 })
  await mouse.wheel(0, -100)
  await vi.waitFor(() => expect(width()).toBeCloseTo(100 * Math.exp(0.14), 1))
  expect(seen.anchor!.current).toEqual({ compX: 50, compY: 20, clientX: 50, clientY: 20 })
  mount(<Viewer compId="b" />)
  expect(seen.anchor!.current).toBeNull()
  const before = width()
  await mouse.press()
  await mouse.wheel(0, -100)
  await mouse.release()
  expect(width()).toBe(before)
})

it('adds up quick steps when it zooms smoothly', async () => {
  mount(<Viewer />)
  SmoothZoomStore.setEnabled(true)
  await mouse.moveTo({ x: 50, y: 20 })
  for (let step = 0; step < 3; step++) await mouse.wheel(0, -100)
  await vi.waitFor(() => expect(width()).toBeCloseTo(100 * Math.exp(0.42), 1))
})

it('zooms by dragging with Ctrl and the middle button', async () => {
  mount(<Viewer />)
  const viewer = document.querySelector('[data-dragging]')!
  await mouse.moveTo({ x: 50, y: 100 })
  await mouse.press('middle', 1, 'Control')
  expect(viewer.getAttribute('data-dragging')).toBe('true')
  await mouse.moveBy(150, 40)
  await vi.waitFor(() => expect(width()).toBe(200))
  await mouse.release()
  expect(viewer.getAttribute('data-dragging')).toBe('false')
})

it('reduces motion as the user chose, else as the system says', () => {
  const restore = replaceSettingsStorage(createMemorySettings())
  const shown = () => document.documentElement.getAttribute('data-reduce-motion')
  const system = matchMedia('(prefers-reduced-motion: reduce)').matches
  const stop = initReducedMotion()
  expect([shown(), isReducedMotion(), ReducedMotionStore.get().choice]).toEqual([String(system), system, null])
  ReducedMotionStore.setReduced(!system)
  expect([shown(), isReducedMotion(), settingsStorage.get('quorvel-reduce-ui-animations')]).toEqual([
    String(!system),
    !system,
    String(!system),
  ])
  stop()
  restore()
  initReducedMotion()()
})
