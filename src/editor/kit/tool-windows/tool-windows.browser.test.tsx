import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../../base/settings-storage.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { FrameRangeSlider } from './frame-range-slider.tsx'
import { usePersistedPanelSizes } from './use-persisted-panel-sizes.ts'

afterEach(unmount)

const defaults = { side: 300, details: 0.4 }
const limits = { side: { min: 224, max: 460 }, details: { min: 0.2, max: 0.8 } }

it('remembers the sizes of panes within their limits', () => {
  const restore = replaceSettingsStorage(
    createMemorySettings({ broken: '{', panes: JSON.stringify({ side: 9999, details: '0.5', old: 1 }) }),
  )
  let panes!: ReturnType<typeof usePersistedPanelSizes<'side' | 'details'>>
  function Panes({ name }: { name: string }) {
    const current = usePersistedPanelSizes(name, defaults, limits)
    return <div ref={() => void (panes = current)} />
  }
  mount(<Panes name="broken" />)
  expect(panes.sizes).toEqual(defaults)
  mount(<Panes name="panes" />)
  expect(panes.sizes).toEqual({ side: 460, details: 0.4 })
  panes.setSize('details', 0.1)
  panes.setSize('side', 250)
  expect(JSON.parse(settingsStorage.get('panes')!)).toEqual({ side: 250, details: 0.2 })
  panes.reset()
  expect(JSON.parse(settingsStorage.get('panes')!)).toEqual(defaults)
  restore()
})

it('scrubs through frames, also beyond the ends', async () => {
  const onScrub = vi.fn<(frame: number) => void>()
  const slider = (disabled = false) => (
    <div style={{ width: 200, marginLeft: 50 }}>
      <FrameRangeSlider
        frame={10}
        start={10}
        end={110}
        segments={[{ from: 20, to: 20, ok: true }]}
        onScrub={onScrub}
        ariaLabel="Frame"
        disabled={disabled}
      />
    </div>
  )
  mount(slider())
  await mouse.moveTo({ x: 150, y: 10 })
  await mouse.press()
  await mouse.moveTo({ x: 40, y: 10 })
  await mouse.release()
  await mouse.moveBy(20, 0)
  await userEvent.keyboard('{PageUp}{Shift>}{PageDown}{/Shift}')
  expect(onScrub.mock.calls.flat()).toEqual([60, 5, 9, 20])
  mount(slider(true))
  await userEvent.keyboard('{PageUp}')
  await mouse.click({ x: 150, y: 10 })
  expect(onScrub).toHaveBeenCalledTimes(4)
})
