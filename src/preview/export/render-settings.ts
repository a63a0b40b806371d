/*
 * Decides which render settings are acceptable, both when they come back from storage and when a
 * render is about to start. Reading is lenient: each stored member is tested alone, and a bad one
 * is left out without harm to the rest. The check before a render is strict and returns the first
 * obstacle as a message for the user. Both use the same test for time ranges. The remaining
 * functions derive sizes, frame rates and frame counts from a composition.
 */
import { readJsonSetting, settingsStorage } from '../../base/settings-storage.ts'
import type { Composition, WorkArea } from '../../document/records/document-types.ts'
import {
  defaultFormatOf,
  isVideoFormat,
  OUTPUT_FORMAT_LABELS,
  OUTPUT_FORMATS_BY_MODE,
  type ExportMode,
  type OutputFormat,
  type QualityValues,
} from './output-formats.ts'

type RangeMode = 'full' | 'work-area' | 'custom'
type GuideScope = 'all' | 'selected'

/** What is remembered of the render dialog. */
export interface RenderSettings extends QualityValues {
  mode: ExportMode
  format: OutputFormat
  resIdx: number
  outputFps: number
  outputFpsCustom: boolean
  rangeMode: RangeMode
  customWidth: number
  customHeight: number
  /** The shorter side of the composition that had them. */
  customFor: number
  aspectLocked: boolean
  customRange: { compId: string; start: number; end: number }
  location: string
  dirPath: string | null
  showBoundingBoxes: boolean
  showMotionPaths: boolean
  disableEffects: boolean
  guideScope: GuideScope
  guideColor: string | null
  guideSize: number
  metadataArtist: string
}

export const RENDER_SETTINGS_KEY = 'quorvel-render-settings'
export const MAX_OUTPUT_SIDE = 8192
/**
 * This equals 8192 x 4096, so a picture with the longest allowed side can be at most 4096 pixels
 * the other way.
 */
const MAX_OUTPUT_PIXELS = 33_554_432
export const MIN_OUTPUT_FPS = 0.001

export const RESOLUTION_PRESETS = [
  { label: 'Full', scale: 1 },
  { label: 'Half', scale: 0.5 },
  { label: 'Quarter', scale: 0.25 },
] as const
/** The choice after the presets. */
export const CUSTOM_RESOLUTION = RESOLUTION_PRESETS.length

const OFFERED_FRAME_RATES = [120, 60, 59.94, 50, 48, 30, 29.97, 25, 24, 23.976, 15, 12, 10]

/**
 * Returns the value to keep, perhaps altered, or undefined to refuse it. Null can't serve as the
 * refusal, since some settings hold it as a real value.
 */
type Accept = (value: unknown) => unknown
/**
 * NaN fails both comparisons and is refused; a numeric string fails the type test.
 */
const number =
  (min: number, max: number): Accept =>
  (value) =>
    typeof value === 'number' && value >= min && value <= max ? value : undefined
const whole =
  (min: number, max: number): Accept =>
  (value) =>
    Number.isInteger(value) ? number(min, max)(value) : undefined
const oneOf =
  (...choices: readonly unknown[]): Accept =>
  (value) =>
    choices.includes(value) ? value : undefined
const boolean = oneOf(true, false)
const text: Accept = (value) => (typeof value === 'string' ? value : undefined)

function customRange(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return undefined
  const { compId, start, end } = value as Record<string, unknown>
  if (typeof compId !== 'string' || typeof start !== 'number' || typeof end !== 'number') return undefined
  // No composition is known at this point, so the largest number stands in for its duration. What
  // remains is that both times are finite, the start isn't negative and the end comes later. Other
  // members of the stored object are not carried over.
  return rangeError({ start, end }, Number.MAX_VALUE) ? undefined : { compId, start, end }
}

/**
 * The Record type makes the compiler demand a rule for every setting, so a new one can't be added
 * without deciding what is valid. Stored members without a rule here are dropped on reading.
 */
const ACCEPTED: Record<keyof RenderSettings, Accept> = {
  mode: oneOf('video', 'audio', 'video-audio'),
  format: oneOf(...Object.keys(OUTPUT_FORMAT_LABELS)),
  videoBitrateMbps: number(1, 200),
  audioBitrateKbps: number(32, 512),
  jpegQuality: number(1, 100),
  resIdx: whole(0, CUSTOM_RESOLUTION),
  outputFps: number(MIN_OUTPUT_FPS, 240),
  outputFpsCustom: boolean,
  rangeMode: oneOf('full', 'work-area', 'custom'),
  customWidth: whole(1, MAX_OUTPUT_SIDE),
  customHeight: whole(1, MAX_OUTPUT_SIDE),
  customFor: number(1, Infinity),
  aspectLocked: boolean,
  customRange,
  location: text,
  dirPath: (value) => (value === null ? null : text(value)),
  showBoundingBoxes: boolean,
  showMotionPaths: boolean,
  disableEffects: boolean,
  guideScope: oneOf('all', 'selected'),
  // The color is either # with six hex digits or oklch() holding digits, dots and spaces. The
  // short form #abc is refused, as is any other text that only contains a color.
  guideColor: (value) =>
    value === null || (typeof value === 'string' && /^(#[0-9a-f]{6}|oklch\([\d. ]+\))$/i.test(value))
      ? value
      : undefined,
  guideSize: number(25, 400),
  // A text that is too long is cut instead of refused.
  metadataArtist: (value) => (typeof value === 'string' ? value.slice(0, 500) : undefined),
}

/** The members of the stored record that are still valid. */
export function readRenderSettings(): Partial<RenderSettings> {
  return readJsonSetting(RENDER_SETTINGS_KEY, acceptSettings)
}

function acceptSettings(stored: unknown): Partial<RenderSettings> {
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {}
  const record = stored as Record<string, unknown>
  const accepted = Object.entries(ACCEPTED).map(([name, accept]) => [name, accept(record[name])] as const)
  return Object.fromEntries(accepted.filter(([, value]) => value !== undefined)) as Partial<RenderSettings>
}

export function writeRenderSettings(settings: RenderSettings): void {
  // Nothing is checked on the way out, as the rules are applied on reading. A NaN, for instance,
  // is written as null by JSON and then refused by the number rules.
  settingsStorage.set(RENDER_SETTINGS_KEY, JSON.stringify(settings))
}

/** The mode and format to open with; a format of another mode gives way. */
export function openingFormat({ mode = 'video-audio', format }: Partial<RenderSettings>) {
  // A stored mp4 with the mode audio isn't among that mode's formats, so the mode stays and its
  // default format is used.
  const isOffered = format !== undefined && OUTPUT_FORMATS_BY_MODE[mode].includes(format)
  return { mode, format: isOffered ? format : defaultFormatOf(mode) }
}

export function offeredFrameRates(compositionFps: number): number[] {
  // The composition's own rate is left out, as are faster ones: for 30 fps the list starts at
  // 29.97.
  return OFFERED_FRAME_RATES.filter((rate) => rate < compositionFps)
}

export function presetSize(
  { width, height }: Pick<Composition, 'width' | 'height'>,
  presetIndex: number,
  format: OutputFormat,
) {
  // An index outside the presets, such as that of the custom choice, counts as full size.
  const { scale } = RESOLUTION_PRESETS[presetIndex] ?? RESOLUTION_PRESETS[0]
  // Only stills at full size keep odd sides. For a video, 1921 becomes round(960.5) * 2 = 1922,
  // and half of 1081 becomes round(270.25) * 2 = 540.
  if (scale === 1 && !isVideoFormat(format)) return { width, height }
  // Videos need even sides, and a sequence of the same size is no loss.
  const scaled = (side: number) => Math.max(2, Math.round((side * scale) / 2) * 2)
  return { width: scaled(width), height: scaled(height) }
}

/** The other side of a picture with this aspect ratio. */
export function linkedSide(side: number, ratio: number, mustBeEven: boolean): number {
  // The ratio is the wanted side divided by the given one. A side of 1000 with 9/16 gives 562.5:
  // 562 if it must be even, otherwise 563.
  const linked = side * ratio
  return mustBeEven ? Math.max(2, Math.round(linked / 2) * 2) : Math.max(1, Math.round(linked))
}

/** Why a range can't be rendered, or null. */
export function rangeError({ start, end }: WorkArea, duration: number): string | null {
  // This comes first because NaN makes the comparisons below false. The small allowance after it
  // lets an end pass that exceeds the duration only by a rounding error.
  if (!Number.isFinite(start) || !Number.isFinite(end)) return 'Enter a start and an end time in seconds.'
  if (start < 0 || end > duration + 1e-9) return 'The range must lie within the composition.'
  return end > start ? null : 'The end time must be after the start time.'
}

export function outputFrameCount({ start, end }: WorkArea, fps: number): number {
  const length = end - start
  if (!Number.isFinite(length * fps) || length <= 0 || fps <= 0) return 0
  // A begun frame counts as a whole one, but the subtraction keeps a product like 30.0000000001 at
  // 30. A range far shorter than a frame still gives one.
  return Math.max(1, Math.ceil(length * fps - 1e-9))
}

export interface CheckedOutput {
  mode: ExportMode
  format: OutputFormat
  width: number
  height: number
  fps: number
  range: WorkArea
}

/** The first reason why a render can't start, or null. */
export function renderSettingsError(
  output: CheckedOutput,
  { fps, duration }: Pick<Composition, 'fps' | 'duration'>,
): string | null {
  // Sound alone has no picture, so its size and frame rate are ignored, while its range is still
  // checked.
  const pictureError = output.mode === 'audio' ? null : (sizeError(output) ?? frameRateError(output.fps, fps))
  return pictureError ?? rangeError(output.range, duration)
}

export function sizeError({ width, height, format }: Pick<CheckedOutput, 'width' | 'height' | 'format'>) {
  const isWhole = [width, height].every((side) => Number.isInteger(side) && side >= 1 && side <= MAX_OUTPUT_SIDE)
  if (!isWhole) return 'Width and height must be whole numbers from 1 to 8,192 pixels.'
  if (width * height > MAX_OUTPUT_PIXELS) return 'Use dimensions totaling no more than 33.5 megapixels.'
  if (isVideoFormat(format) && (width % 2 || height % 2)) {
    return 'Video requires even width and height. Enter an even number or use a resolution preset.'
  }
  return null
}

function frameRateError(outputFps: number, compositionFps: number): string | null {
  // The composition's rate is the upper limit. The test is put positively, so that NaN fails it
  // and gets the message too.
  if (outputFps >= MIN_OUTPUT_FPS && outputFps <= compositionFps) return null
  return `Frame rate must be between 0.001 and ${compositionFps} fps.`
}
