/*
 * Checks how stored settings are repaired and how the memory budgets follow from them, with
 * settings in memory and a fake desktop bridge. The budgets module keeps its detected size and
 * learned cap between tests, so the order of the tests and the cleanup after each matter.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createFakeDesktopBridge } from '../bridge/testing/fake-desktop-bridge.ts'
import { createMemorySettings, replaceSettingsStorage } from '../base/settings-storage.ts'
import {
  getDetectedVramGb,
  getDiskCacheBytes,
  getFrameCacheBudget,
  getFrameCacheCapBytes,
  learnFrameCacheCap,
  setManualVramGb,
} from './memory-budgets.ts'
import {
  getAdaptivePreviewFloor,
  getAdaptivePreviewSensitivity,
  getDiskCacheGb,
  getEditFramePacing,
  getGpuCachePercent,
  getManualVramGb,
  isAdaptivePreviewEnabled,
} from './performance-settings.ts'

const GIB = 2 ** 30
let restore: () => void

function withSettings(settings: Record<string, string>) {
  // Undoes the replacement made before, so that the one `restore` after the test is enough.
  restore()
  restore = replaceSettingsStorage(createMemorySettings(settings))
}

beforeEach(() => {
  restore = replaceSettingsStorage(createMemorySettings())
})

afterEach(() => {
  // Lifts any learned cap. It runs before `restore`, so the 4 is written to the test's own
  // settings.
  setManualVramGb(4)
  restore()
  delete globalThis.quorvel
})

it('reads damaged and excessive settings as usable ones', () => {
  withSettings({
    'quorvel-adaptive-preview-floor': '0.4',
    'quorvel-adaptive-preview-sensitivity': '9000',
    'quorvel-gpu-cache-percent': 'many',
    'quorvel-gpu-vram-manual-gb': '-2',
    'quorvel-disk-cache-gb': '',
    'quorvel-edit-frame-pacing': 'sometimes',
  })
  // 0.4 is nearer to a third than to a half, 9000 is cut to the maximum, and a word becomes the
  // default.
  expect([getAdaptivePreviewFloor(), getAdaptivePreviewSensitivity(), getGpuCachePercent()]).toEqual([1 / 3, 400, 25])
  expect([getManualVramGb(), getDiskCacheGb(), getEditFramePacing(), isAdaptivePreviewEnabled()]).toEqual([
    null,
    20,
    'latest',
    true,
  ])
  withSettings({ 'quorvel-disk-cache-enabled': '0' })
  expect(getDiskCacheBytes()).toBe(0)
})

it('gives cached frames a share of the GPU memory, known or assumed', async () => {
  globalThis.quorvel = createFakeDesktopBridge({ systemRamGb: 16, getGpuVramGb: async () => 0.5 }).bridge
  // These calls start the detection but can't wait for it, so half of 16 GB is assumed: 25% of 8
  // is 2 GiB.
  expect([getFrameCacheCapBytes(), getFrameCacheBudget()]).toEqual([2 * GIB, 2 * GIB])
  globalThis.quorvel = createFakeDesktopBridge({ systemRamGb: 4 }).bridge
  // 25% of the assumed 2 GB is less than the 768 MiB that the RAM would allow.
  expect(getFrameCacheBudget()).toBe(0.5 * GIB)
  globalThis.quorvel = createFakeDesktopBridge({ systemRamGb: 16, platform: 'darwin' }).bridge
  // 60% of 16 GB is 9.6, and a quarter of that 2.4. The precision of -2 forgives a rounding
  // difference of under 50 bytes.
  expect(getFrameCacheCapBytes()).toBeCloseTo(2.4 * GIB, -2)
  // The host's answer has arrived: half a gigabyte counts as two.
  await vi.waitFor(() => expect(getDetectedVramGb()).toBe(0.5))
  expect(getFrameCacheCapBytes()).toBe(0.5 * GIB)
  globalThis.quorvel = createFakeDesktopBridge({ softwareRendering: true }).bridge
  expect(getFrameCacheBudget()).toBe(128 * 2 ** 20)
})

it('learns from a GPU that ran full, until its memory is given by hand', () => {
  setManualVramGb(8)
  // Below 80% of the 2 GiB budget, so it is ignored; 1.8 GiB is above that and leaves three
  // quarters of itself.
  learnFrameCacheCap(GIB)
  expect(getFrameCacheBudget()).toBe(2 * GIB)
  learnFrameCacheCap(1.8 * GIB)
  expect(getFrameCacheBudget()).toBe(Math.floor(1.35 * GIB))
  setManualVramGb(16)
  expect(getFrameCacheBudget()).toBe(4 * GIB)
})
