import { readJsonSetting, writeJsonSetting } from '../../base/settings-storage.ts'
import type { Color } from './value-types.ts'

export type LayerColorSlot = 'shapeFill' | 'shapeStroke' | 'solidColor' | 'textFill'

export interface NewDocumentDefaults {
  layerColors: Partial<Record<LayerColorSlot, Color>>
}

const STORAGE_KEY = 'quorvel-new-document-defaults-v1'

export const DEFAULT_LAYER_COLORS: Readonly<Record<LayerColorSlot, Color>> = {
  shapeFill: { r: 0.55, g: 0.36, b: 1, a: 1 },
  shapeStroke: { r: 1, g: 1, b: 1, a: 1 },
  solidColor: { r: 0.1, g: 0.1, b: 0.12, a: 1 },
  textFill: { r: 1, g: 1, b: 1, a: 1 },
}
const SLOTS = Object.keys(DEFAULT_LAYER_COLORS) as LayerColorSlot[]

export const DEFAULT_NEW_COMPOSITION = { name: 'Comp 1', width: 1920, height: 1080, fps: 30, duration: 10 }

function channel(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : null
}

function sanitizeColor(stored: unknown): Color | null {
  const { r, g, b } = (stored ?? {}) as Record<string, unknown>
  const [red, green, blue] = [channel(r), channel(g), channel(b)]
  return red === null || green === null || blue === null ? null : { r: red, g: green, b: blue, a: 1 }
}

function sanitizeDefaults(stored: unknown): NewDocumentDefaults {
  const colors = ((stored ?? {}) as { layerColors?: unknown }).layerColors ?? {}
  const layerColors: NewDocumentDefaults['layerColors'] = {}
  for (const slot of SLOTS) {
    const color = Object.hasOwn(colors, slot) ? sanitizeColor((colors as Record<string, unknown>)[slot]) : null
    if (color) layerColors[slot] = color
  }
  return { layerColors }
}

export function readNewDocumentDefaults(): NewDocumentDefaults {
  return readJsonSetting(STORAGE_KEY, sanitizeDefaults)
}

/** Returns what was stored. */
export function saveNewDocumentDefaults(value: unknown): NewDocumentDefaults {
  const defaults = sanitizeDefaults(value)
  writeJsonSetting(STORAGE_KEY, defaults)
  return defaults
}

/** The colour that a new layer takes when nothing else gives one. */
export function newDocumentLayerColor(slot: LayerColorSlot): Color {
  return { ...(readNewDocumentDefaults().layerColors[slot] ?? DEFAULT_LAYER_COLORS[slot]) }
}
