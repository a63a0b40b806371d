import { useState, useSyncExternalStore } from 'react'
import { isDiskCacheAvailable } from '../../preview/cache/disk-frame-store.ts'
import { FrameCacheVersionStore, getFrameCache } from '../../preview/cache/frame-cache-access.ts'
import {
  PreviewRendererStore,
  setRenderThread,
  type RenderThread,
} from '../../preview/client/preview-renderer-store.ts'
import { getDetectedVramGb, setManualVramGb } from '../../preview/memory-budgets.ts'
import * as settings from '../../preview/performance-settings.ts'
import { ScrubField } from '../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../kit/select-menu/select-menu.tsx'
import type { SelectOption } from '../kit/select-menu/select-options.ts'
import { SettingsPage, SettingsRow, SettingsSection, SettingsSlider } from '../kit/settings/settings-form.tsx'
import { useStore } from '../kit/use-store.ts'
import { editorStore } from '../state/editor-store.ts'
import { CheckboxRow } from './checkbox-row.tsx'
import styles from './pages.module.css'

const RENDERERS: readonly SelectOption<RenderThread>[] = [
  { value: 'worker', label: 'Multithreaded' },
  { value: 'main', label: 'Legacy' },
]
const PACINGS: readonly SelectOption<settings.EditFramePacing>[] = [
  { value: 'latest', label: 'Drop frames' },
  { value: 'every', label: 'Every frame' },
]
const FLOORS = settings.PREVIEW_FLOOR_SCALES.map(({ name, scale }): SelectOption<number> => ({
  value: scale,
  label: name,
}))
const GIGABYTES = { integer: true, step: 1, perPixel: 0.25, unit: ' GB' }

export function PerformancePreferencesPage() {
  return (
    <SettingsPage>
      <SettingsSection title="Preview">
        <RendererRows />
        <AdaptiveRows />
      </SettingsSection>
      <GpuMemorySection />
      <DiskCacheSection />
    </SettingsPage>
  )
}

/** Shows what was stored, which the setter has brought within its limits. */
function useSetting<Value>(read: () => Value, write: (value: Value) => void) {
  const [value, setValue] = useState(read)
  function change(changed: Value) {
    write(changed)
    setValue(read())
  }
  return [value, change] as const
}

function changeRenderer(thread: RenderThread) {
  editorStore.getState().setPlaying(false)
  setRenderThread(thread)
}

function RendererRows() {
  const thread = useStore(PreviewRendererStore, (state) => state.thread)
  const [pacing, setPacing] = useSetting(settings.getEditFramePacing, settings.setEditFramePacing)
  const isLegacy = thread === 'main'
  const pacingNote = isLegacy
    ? 'Drop frames feels snappier. Every frame is smoother but can lag.'
    : 'Only available with the Legacy renderer.'
  return (
    <>
      <SettingsRow label="Renderer" description="Multithreaded keeps the editor responsive while rendering.">
        <SelectMenu
          className={styles.select}
          ariaLabel="Preview renderer"
          value={thread}
          options={RENDERERS}
          onChange={changeRenderer}
        />
      </SettingsRow>
      <SettingsRow label="While editing" description={pacingNote} disabled={!isLegacy}>
        <SelectMenu
          className={styles.select}
          ariaLabel="Frame pacing while editing"
          value={isLegacy ? pacing : 'latest'}
          options={PACINGS}
          onChange={setPacing}
        />
      </SettingsRow>
    </>
  )
}

function AdaptiveRows() {
  const [isOn, setOn] = useSetting(settings.isAdaptivePreviewEnabled, settings.setAdaptivePreviewEnabled)
  const [floor, setFloor] = useSetting(settings.getAdaptivePreviewFloor, settings.setAdaptivePreviewFloor)
  const [sensitivity, setSensitivity] = useSetting(
    settings.getAdaptivePreviewSensitivity,
    settings.setAdaptivePreviewSensitivity,
  )
  const { min, max } = settings.PREVIEW_SENSITIVITY
  return (
    <>
      <CheckboxRow
        label="Adaptive resolution"
        description="Lower the preview quality while dragging if it can't keep up."
        checked={isOn}
        onChange={setOn}
      />
      <SettingsRow label="Lowest resolution" description="The preview never drops below this." disabled={!isOn}>
        <SelectMenu
          className={styles.select}
          ariaLabel="Lowest adaptive preview resolution"
          value={floor}
          options={FLOORS}
          onChange={setFloor}
        />
      </SettingsRow>
      <SettingsRow label="Sensitivity" description="Lower values reduce quality sooner." disabled={!isOn}>
        <ScrubField
          integer
          label="Adaptive resolution sensitivity (milliseconds per frame)"
          value={sensitivity}
          min={min}
          max={max}
          step={5}
          perPixel={0.5}
          unit="ms"
          onChange={setSensitivity}
        />
      </SettingsRow>
    </>
  )
}

/** These settings announce nothing, so the cache is told. */
function changingBudget<Value>(write: (value: Value) => void) {
  return (value: Value) => {
    write(value)
    getFrameCache()?.enforceBudget()
  }
}

function onGpuMemoryDetected(listener: () => void) {
  window.addEventListener(settings.GPU_MEMORY_DETECTED_EVENT, listener)
  return () => window.removeEventListener(settings.GPU_MEMORY_DETECTED_EVENT, listener)
}

function GpuMemorySection() {
  const [percent, setPercent] = useSetting(settings.getGpuCachePercent, changingBudget(settings.setGpuCachePercent))
  const [manualGb, setManualGb] = useSetting(settings.getManualVramGb, changingBudget(setManualVramGb))
  const detectedGb = useSyncExternalStore(onGpuMemoryDetected, getDetectedVramGb)
  const { min, max, default: usual } = settings.GPU_CACHE_PERCENT
  const detection =
    detectedGb === null
      ? "Couldn't detect your GPU memory. Enter it for a more accurate cache."
      : `Detected ${detectedGb} GB. Only change this if it's wrong.`
  return (
    <SettingsSection title="GPU Memory">
      <SettingsRow label="Cache size" description="How much GPU memory the preview can use to cache frames." stacked>
        <SettingsSlider
          hideLabel
          label="Cache size"
          ariaLabel="GPU memory percentage for caching"
          value={percent}
          min={min}
          max={max}
          step={5}
          perPixel={0.25}
          unit="%"
          resetValue={usual}
          onChange={setPercent}
        />
      </SettingsRow>
      <CheckboxRow
        label="Set GPU memory manually"
        description={detection}
        checked={manualGb !== null}
        onChange={(isManual) => setManualGb(isManual ? (detectedGb ?? settings.DEFAULT_MANUAL_VRAM_GB) : null)}
      />
      {manualGb !== null && (
        <SettingsRow label="Graphics card memory" description="Total memory on your GPU.">
          <ScrubField
            {...GIGABYTES}
            {...settings.MANUAL_VRAM_GB}
            label="GPU memory (gigabytes)"
            value={manualGb}
            onChange={setManualGb}
          />
        </SettingsRow>
      )}
    </SettingsSection>
  )
}

function DiskCacheSection() {
  const [isAvailable] = useState(isDiskCacheAvailable)
  const [isEnabled, setEnabled] = useSetting(settings.isDiskCacheEnabled, settings.setDiskCacheEnabled)
  const [sizeGb, setSizeGb] = useSetting(settings.getDiskCacheGb, settings.setDiskCacheGb)
  const usedGb = useStore(FrameCacheVersionStore, () => (getFrameCache()?.diskUsedBytes ?? 0) / 2 ** 30)
  const isOn = isAvailable && isEnabled
  const { min, max } = settings.DISK_CACHE_GB
  const purpose = isAvailable
    ? "Save frames that don't fit in GPU memory to disk instead of discarding them. Cleared when the app closes."
    : "Disk caching isn't available in this environment."
  const usage = isOn
    ? `Using ${usedGb.toFixed(usedGb < 10 ? 1 : 0)} GB of disk space.`
    : 'How much disk space cached frames can use.'
  return (
    <SettingsSection title="Disk Cache">
      <CheckboxRow
        label="Disk cache"
        description={purpose}
        checked={isOn}
        disabled={!isAvailable}
        onChange={setEnabled}
      />
      <SettingsRow label="Maximum size" description={usage} disabled={!isOn}>
        <ScrubField
          {...GIGABYTES}
          label="Disk cache size (gigabytes)"
          value={sizeGb}
          min={min}
          max={max}
          onChange={setSizeGb}
        />
      </SettingsRow>
    </SettingsSection>
  )
}
