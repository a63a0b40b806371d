import { isRecord } from '../../../base/is-record.ts'
import { settingsStorage } from '../../../base/settings-storage.ts'
import {
  BUILTIN_EASING_PRESETS,
  clampCubicEase,
  EASE_COORDINATES,
  sameCubicEase,
  type CubicBezierEase,
  type EasingCurvePreset,
} from './cubic-ease.ts'

const STORAGE_KEY = 'quorvel.easing.customPresets'

function readEase(stored: unknown): CubicBezierEase | null {
  if (!isRecord(stored) || !EASE_COORDINATES.every((key) => Number.isFinite(stored[key]))) return null
  const { x1, y1, x2, y2 } = stored as unknown as CubicBezierEase
  return { x1, y1, x2, y2 }
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value !== '' ? value : fallback)

function parsePresets(text: string | null): EasingCurvePreset[] {
  let stored: unknown
  try {
    stored = JSON.parse(text ?? '')
  } catch {
    return []
  }
  if (!Array.isArray(stored)) return []
  return stored.flatMap((entry: unknown) => {
    const ease = isRecord(entry) ? readEase(entry['ease']) : null
    if (!isRecord(entry) || !ease) return []
    const legacyId = `legacy:${EASE_COORDINATES.map((key) => ease[key]).join(',')}`
    return [{ id: textOr(entry['id'], legacyId), name: textOr(entry['name'], 'Custom'), ease }]
  })
}

let snapshot: { text: string | null; presets: readonly EasingCurvePreset[] } = { text: null, presets: [] }

/** The user's own curves: the same list until the stored text changes. */
export function getCustomEasingPresetsSnapshot(): readonly EasingCurvePreset[] {
  const text = settingsStorage.get(STORAGE_KEY)
  if (text !== snapshot.text) snapshot = { text, presets: parsePresets(text) }
  return snapshot.presets
}

const listeners = new Set<() => void>()

function write(presets: readonly EasingCurvePreset[]) {
  settingsStorage.set(STORAGE_KEY, JSON.stringify(presets))
  for (const listener of listeners) listener()
}

/** Also hears of changes that other windows make. */
export function subscribeCustomEasingPresets(listener: () => void): () => void {
  const followOthers = ({ key }: StorageEvent) => {
    if (key === null || key === STORAGE_KEY) listener()
  }
  listeners.add(listener)
  window.addEventListener('storage', followOthers)
  return () => {
    listeners.delete(listener)
    window.removeEventListener('storage', followOthers)
  }
}

/** A curve that is a preset already isn't saved again. */
export function saveEasingPreset(curve: CubicBezierEase): void {
  const ease = clampCubicEase(curve)
  const presets = getCustomEasingPresetsSnapshot()
  if ([...BUILTIN_EASING_PRESETS, ...presets].some((preset) => sameCubicEase(preset.ease, ease))) return
  write([...presets, { id: crypto.randomUUID(), name: `Custom ${presets.length + 1}`, ease }])
}

export function deleteEasingPreset(id: string): void {
  write(getCustomEasingPresetsSnapshot().filter((preset) => preset.id !== id))
}
