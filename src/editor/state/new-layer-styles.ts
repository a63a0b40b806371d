import { interpolateKeyframes } from '../../document/evaluation/keyframe-interpolation.ts'
import type { NewLayerTextStyle } from '../../document/layers/layer-factory.ts'
import type { CharacterStyle, Layer, TextProps } from '../../document/records/layer-types.ts'
import { isShapeLike, shapePropsOf } from '../../document/records/value-predicates.ts'
import type { Color, Paint } from '../../document/records/value-types.ts'
import type { StylePatch } from '../../document/text/style-runs.ts'
import { isClientEditing, isRecordingSuppressed } from './undo-history.ts'
import { copyRecord } from './working-copy.ts'

// A new layer starts with the colours and the text style that the user chose last. They are remembered while the editor
// runs, beside the document: undo and AI clients leave them alone, and only a new project forgets them.

export type PaintKind = 'shape' | 'text' | 'solid'
export type PaintSide = 'fill' | 'stroke'

interface RememberedLayerPaints {
  fillColor?: Color
  strokeColor?: Color
  fillPaint?: Paint
  strokePaint?: Paint
  strokeWidth?: number
}

interface RememberedTextStyle {
  base: NewLayerTextStyle
  chars: CharacterStyle
}

export const TEXT_BASE_STYLE_KEYS = [
  'fontFamily',
  'fontWeight',
  'fontAxes',
  'italic',
  'fontSize',
  'letterSpacing',
  'lineHeight',
  'align',
  'verticalAlign',
  'strokeOverFill',
] as const satisfies (keyof NewLayerTextStyle)[]

type BaseStyleKey = (typeof TEXT_BASE_STYLE_KEYS)[number]

function nothingRemembered() {
  const paints: Record<PaintKind, RememberedLayerPaints> = { shape: {}, text: {}, solid: {} }
  const text: RememberedTextStyle = { base: {}, chars: {} }
  return { paints, text }
}

let memory = nothingRemembered()

export function forgetNewLayerStyles(): void {
  memory = nothingRemembered()
}

export function rememberedPaints(kind: PaintKind): RememberedLayerPaints {
  return copyRecord(memory.paints[kind])
}

export function rememberedTextStyle(): RememberedTextStyle {
  return copyRecord(memory.text)
}

/** Null for layers whose colours say nothing about the next new layer. */
export function paintMemoryKind(layer: Layer): PaintKind | null {
  if (isShapeLike(layer)) return layer.adjustment || layer.isNull ? null : 'shape'
  return layer.type === 'text' || layer.type === 'solid' ? layer.type : null
}

function remember<Memory extends object, Key extends keyof Memory>(
  record: Memory,
  key: Key,
  value: Memory[Key] | null,
) {
  if (isClientEditing()) return
  if (value === null || value === undefined) delete record[key]
  else record[key] = copyRecord(value)
}

export function rememberPaintColor(kind: PaintKind, side: PaintSide, color: Color): void {
  remember(memory.paints[kind], `${side}Color`, color)
}

/** Null forgets the paint. */
export function rememberPaint(kind: PaintKind, side: PaintSide, paint: Paint | null | undefined): void {
  remember(memory.paints[kind], `${side}Paint`, paint ?? null)
}

export function rememberStrokeWidth(kind: PaintKind, width: unknown): void {
  if (typeof width === 'number' && Number.isFinite(width) && width >= 0) {
    remember(memory.paints[kind], 'strokeWidth', width)
  }
}

/** By its keyframes, without modifiers; null for layers without an outline. */
export function layerStrokeWidthAt(layer: Layer, time: number): number | null {
  const shape = shapePropsOf(layer)
  return shape && interpolateKeyframes(shape.strokeWidth, time)
}

export function rememberTextBaseStyle<Key extends BaseStyleKey>(key: Key, value: NewLayerTextStyle[Key] | null): void {
  remember(memory.text.base, key, value)
}

/** The style that the next text layer would take over from this one. */
export function textBaseStyleOf(text: TextProps): NewLayerTextStyle {
  const { fontSize, letterSpacing, ...others } = text
  const stored = { ...others, fontSize: fontSize.value, letterSpacing: letterSpacing.value } as NewLayerTextStyle
  return Object.fromEntries(
    TEXT_BASE_STYLE_KEYS.flatMap((key) => (stored[key] === undefined ? [] : [[key, stored[key]]])),
  )
}

const BASE_KEY_OF_CHOICE = new Map<string, BaseStyleKey>([
  ['fontFamily', 'fontFamily'],
  ['fontWeight', 'fontWeight'],
  ['fontAxes', 'fontAxes'],
  ['italic', 'italic'],
  ['fontSize', 'fontSize'],
  ['leading', 'lineHeight'],
  ['tracking', 'letterSpacing'],
])
/** Not whether it's raised or lowered: that is chosen for single letters, as in m² or 1/2, and no title begins so. */
const CHARACTER_KEYS = ['bold', 'underline', 'strokePosition', 'charWidth', 'caps', 'direction'] as const

/** Remembers a style that the user chose for a range of text. What a preview shows isn't chosen yet. */
export function rememberTextStyleChoice(choice: StylePatch): void {
  if (isRecordingSuppressed()) return
  for (const [key, value] of Object.entries(choice)) {
    const baseKey = BASE_KEY_OF_CHOICE.get(key)
    if (baseKey) remember(memory.text.base as Record<string, unknown>, baseKey, value)
  }
  for (const key of CHARACTER_KEYS) {
    const value = choice[key]
    if (value !== undefined) remember(memory.text.chars as Record<string, unknown>, key, value)
  }
}
