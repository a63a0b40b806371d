/*
 * Turns settings, the host's answers and the browser's hints into byte limits for the frames
 * cached on the GPU and on disk. `getFrameCacheBudget` starts from the cap, which is a share of
 * the known or assumed GPU memory, and limits it by RAM while the GPU's size is unknown. Detection
 * runs in the background, so early calls return an estimate and later ones may differ; an event
 * announces the change. The detected size and the learned cap are module state shared by all
 * callers.
 */
import { settingsStorage } from '../base/settings-storage.ts'
import {
  announce,
  getDiskCacheGb,
  getGpuCachePercent,
  getManualVramGb,
  GPU_MEMORY_DETECTED_EVENT,
  isDiskCacheEnabled,
  readPositive,
  readReservedRamGb,
  storeManualVramGb,
} from './performance-settings.ts'

const MIB = 2 ** 20
const GIB = 2 ** 30
const SOFTWARE_BUDGET = 128 * MIB
const LEAST_LEARNED_CAP = 64 * MIB
/** Stored by earlier versions and never read. */
const OBSOLETE_CAP_KEY = 'quorvel-learned-cache-cap-bytes'

/** What GPU failures taught; until the page reloads. */
let learnedCap = Infinity
let detectedVramGb: number | null = null
let hasAskedForVram = false

const bridge = () => globalThis.quorvel

function hintedRamGb(): number | undefined {
  // Without a bridge this is NaN, which fails the comparison below and gives undefined, as does a
  // value that rounds to 0.
  const fromBridge = Math.round(Number(bridge()?.systemRamGb))
  return fromBridge > 0 ? fromBridge : undefined
}

function getSystemRamGb(): number {
  const stored = readPositive('quorvel-system-ram-gb')
  if (stored !== undefined) return Math.round(stored)
  const deviceHint = Math.round(Number((globalThis.navigator as { deviceMemory?: number } | undefined)?.deviceMemory))
  return hintedRamGb() ?? (deviceHint > 0 ? deviceHint : 8)
}

async function detectVramOnce() {
  const desktop = bridge()
  if (hasAskedForVram || !desktop) return
  // Set before the await, so that calls made meanwhile don't ask again. A failed or useless answer
  // isn't asked for again either.
  hasAskedForVram = true
  const gb = await desktop.getGpuVramGb().catch(() => null)
  if (typeof gb !== 'number' || !Number.isFinite(gb) || gb <= 0) return
  detectedVramGb = gb
  announce(GPU_MEMORY_DETECTED_EVENT, gb)
}

/** Null until the host has answered, which this asks for. */
export function getDetectedVramGb(): number | null {
  void detectVramOnce()
  return detectedVramGb
}

function getEffectiveVramGb(): number | null {
  return readPositive('quorvel-gpu-vram-gb') ?? getManualVramGb() ?? getDetectedVramGb()
}

/** Null goes back to the detected memory. */
export function setManualVramGb(gb: number | null): void {
  storeManualVramGb(gb)
  if (gb === null) return
  learnedCap = Infinity
  settingsStorage.remove(OBSOLETE_CAP_KEY)
}

function assumedVramGb(): number {
  // Asked first because `getEffectiveVramGb` would prefer the other stored size to it.
  const manual = getManualVramGb()
  if (manual !== null) return manual
  const known = getEffectiveVramGb()
  const ram = getSystemRamGb()
  // Less than 1 GB is raised to a quarter of the RAM, up to 2: 0.5 GB beside 16 GB of RAM counts
  // as 2.
  if (known !== null) return known >= 1 ? known : Math.max(known, Math.min(2, ram / 4))
  if (bridge()?.platform === 'darwin') return Math.max(2, 0.6 * ram)
  return hintedRamGb() === undefined ? 4 : Math.min(8, Math.max(2, ram / 2))
}

/** The most bytes of GPU memory that cached frames may take on this machine. */
export function getFrameCacheCapBytes(): number {
  settingsStorage.remove(OBSOLETE_CAP_KEY)
  const stored = readPositive('quorvel-cache-cap-gb')
  const cap = stored === undefined ? (assumedVramGb() * getGpuCachePercent()) / 100 : stored
  return Math.min(cap * GIB, learnedCap)
}

function reservedRamGb(ram: number): number {
  const wanted = readReservedRamGb() ?? Math.round(ram / 4)
  // At least 3 GB stay reserved, even on small machines: 16 GB of RAM reserve 4 by default, 4 GB
  // reserve 3.
  return Math.max(3, Math.min(Math.max(3, ram - 1), Math.round(wanted)))
}

export function getFrameCacheBudget(): number {
  if (bridge()?.softwareRendering) return SOFTWARE_BUDGET
  const cap = getFrameCacheCapBytes()
  if (getEffectiveVramGb() !== null) return cap
  const ram = getSystemRamGb()
  // Half of the unreserved RAM, but no less than 768 MiB: 16 GB give (16 - 4) / 2 = 6 GiB, which
  // the cap may still lower.
  return Math.min(cap, Math.max(768 * MIB, ((ram - reservedRamGb(ram)) / 2) * GIB))
}

/** To be told how many bytes of frames were cached when the GPU ran out of memory or was lost. */
export function learnFrameCacheCap(cachedBytes: number): void {
  // A failure while the cache held under 80% of its budget says little about the cache, so it
  // teaches nothing.
  if (!Number.isFinite(cachedBytes) || cachedBytes <= 0 || cachedBytes < 0.8 * getFrameCacheBudget()) return
  // The cap can only fall here: a failure at 1.8 GiB leaves 1.35 GiB.
  learnedCap = Math.min(learnedCap, Math.max(LEAST_LEARNED_CAP, Math.floor(0.75 * cachedBytes)))
}

export function getDiskCacheBytes(): number {
  return isDiskCacheEnabled() ? getDiskCacheGb() * GIB : 0
}
