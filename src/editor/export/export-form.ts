import type { MetadataTags } from 'mediabunny'
import { frameCountOf } from '../../document/evaluation/frame-index.ts'
import type { Composition, WorkArea } from '../../document/records/document-types.ts'
import { outputNameOf, sanitizeOutputName } from '../../preview/export/output-names.ts'
import {
  defaultFormatOf,
  isSequenceFormat,
  isVideoFormat,
  type ExportMode,
} from '../../preview/export/output-formats.ts'
import type { OutputLocation } from '../../preview/export/output-destinations.ts'
import {
  CUSTOM_RESOLUTION,
  linkedSide,
  MIN_OUTPUT_FPS,
  offeredFrameRates,
  openingFormat,
  presetSize,
  rangeError,
  renderSettingsError,
  type CheckedOutput,
  type RenderSettings,
} from '../../preview/export/render-settings.ts'

export type MetadataField = 'title' | 'artist' | 'genre' | 'date' | 'description' | 'comment'
export type FrameRateChoice = 'match' | 'custom' | `${number}`

/** Everything that the dialog asks for. */
export interface ExportForm extends Omit<
  RenderSettings,
  'outputFpsCustom' | 'customRange' | 'customFor' | 'location' | 'dirPath' | 'metadataArtist'
> {
  fileName: string
  fpsChoice: FrameRateChoice
  rangeStart: number
  rangeEnd: number
  /** Where files go, and how that is called. */
  location: OutputLocation
  locationLabel: string
  metadata: Record<MetadataField, string>
}

export interface ExportSubject {
  comp: Composition
  workArea: WorkArea | null
}

/** The dialog as it opens: with what was chosen last, as far as it fits the composition. */
export function openingForm(
  { comp, workArea }: ExportSubject,
  stored: Partial<RenderSettings>,
  renderDir: string,
): ExportForm {
  const { customRange } = stored
  const isOwnRange = customRange?.compId === comp.id && !rangeError(customRange, comp.duration)
  const range = isOwnRange ? customRange : (workArea ?? { start: 0, end: comp.duration })
  const dirPath = stored.dirPath ?? (renderDir || null)
  return {
    ...openingFormat(stored),
    ...openingFrameRate(comp, stored),
    videoBitrateMbps: stored.videoBitrateMbps ?? 32,
    audioBitrateKbps: stored.audioBitrateKbps ?? 192,
    jpegQuality: stored.jpegQuality ?? 92,
    ...openingDimensions(comp, stored),
    rangeMode: stored.rangeMode === 'custom' && isOwnRange ? 'custom' : workArea ? 'work-area' : 'full',
    rangeStart: range.start,
    rangeEnd: range.end,
    fileName: comp.name,
    location: { dirPath, pageFolder: null },
    // The host has no place of its own for films; the user chooses one.
    locationLabel: (stored.dirPath ? stored.location : renderDir) || (globalThis.quorvel ? '' : 'Downloads'),
    metadata: {
      title: comp.name,
      artist: stored.metadataArtist ?? '',
      genre: '',
      date: '',
      description: '',
      comment: '',
    },
    showBoundingBoxes: false,
    showMotionPaths: false,
    disableEffects: false,
    guideScope: stored.guideScope ?? 'all',
    guideColor: null,
    guideSize: stored.guideSize ?? 100,
  }
}

const shorterSide = ({ width, height }: Composition) => Math.min(width, height)

/**
 * Linked ones keep the shorter side, as 1920 × 1080, 1080 × 1920 and 1080 × 1080 have in common. A picture of neither
 * these proportions nor that side, as for an LED wall, gets its own size.
 */
function openingDimensions(comp: Composition, stored: Partial<RenderSettings>) {
  const { resIdx = 0, customWidth, customHeight, aspectLocked = true } = stored
  const own = { customWidth: comp.width, customHeight: comp.height, aspectLocked }
  if (!customWidth || !customHeight) return { resIdx, ...own }
  const mustBeEven = isVideoFormat(openingFormat(stored).format)
  const ratio = comp.width / comp.height
  const widthFor = (height: number) => linkedSide(height, ratio, mustBeEven)
  const heightFor = (width: number) => linkedSide(width, 1 / ratio, mustBeEven)
  const isLinked = widthFor(customHeight) === customWidth || heightFor(customWidth) === customHeight
  if (!aspectLocked || isLinked) return { resIdx, customWidth, customHeight, aspectLocked }
  if ((stored.customFor ?? shorterSide(comp)) !== shorterSide(comp)) {
    return { resIdx: resIdx === CUSTOM_RESOLUTION ? 0 : resIdx, ...own }
  }
  const side = Math.min(customWidth, customHeight)
  return ratio < 1
    ? { resIdx, customWidth: side, customHeight: heightFor(side), aspectLocked }
    : { resIdx, customWidth: widthFor(side), customHeight: side, aspectLocked }
}

function openingFrameRate(comp: Composition, { outputFps, outputFpsCustom }: Partial<RenderSettings>) {
  if (!outputFpsCustom || outputFps === undefined) return { fpsChoice: 'match' as const, outputFps: comp.fps }
  const isOffered = offeredFrameRates(comp.fps).includes(outputFps)
  const fpsChoice: FrameRateChoice = isOffered ? `${outputFps}` : 'custom'
  return { fpsChoice, outputFps: Math.min(outputFps, comp.fps) }
}

export function storedSettings(form: ExportForm, { comp }: ExportSubject): RenderSettings {
  const { fileName: _name, fpsChoice, rangeStart, rangeEnd, location, locationLabel, metadata, ...rest } = form
  return {
    ...rest,
    outputFpsCustom: fpsChoice !== 'match',
    customRange: { compId: comp.id, start: rangeStart, end: rangeEnd },
    customFor: shorterSide(comp),
    location: locationLabel,
    dirPath: location.dirPath,
    metadataArtist: metadata.artist.slice(0, 500),
  }
}

export function outputSize(form: ExportForm, comp: Composition): { width: number; height: number } {
  if (form.resIdx === CUSTOM_RESOLUTION) return { width: form.customWidth, height: form.customHeight }
  return presetSize(comp, form.resIdx, form.format)
}

/** The fields hold six decimals, which few frames' times have. */
function onFrame(time: number, { fps, duration }: Composition): number {
  const nearest = [duration, Math.round(time * fps) / fps].find((exact) => Math.abs(exact - time) <= 1e-6)
  return nearest ?? time
}

function chosenRange(form: ExportForm, { comp, workArea }: ExportSubject): WorkArea {
  if (form.rangeMode === 'custom') return { start: onFrame(form.rangeStart, comp), end: onFrame(form.rangeEnd, comp) }
  return form.rangeMode === 'work-area' && workArea ? workArea : { start: 0, end: comp.duration }
}

/** Films have the frames that the timeline has, also when less than half of another one would follow. */
export function effectiveRange(form: ExportForm, subject: ExportSubject): WorkArea {
  const { duration, fps } = subject.comp
  const range = chosenRange(form, subject)
  if (form.mode === 'audio' || range.end !== duration) return range
  return { start: range.start, end: Math.min(duration, frameCountOf(subject.comp) / fps) }
}

export function checkedOutput(form: ExportForm, subject: ExportSubject): CheckedOutput {
  const { mode, format, outputFps: fps } = form
  return { mode, format, fps, ...outputSize(form, subject.comp), range: effectiveRange(form, subject) }
}

export function settingsErrorOf(form: ExportForm, subject: ExportSubject): string | null {
  return renderSettingsError(checkedOutput(form, subject), subject.comp)
}

/** Without the ending, which some type and which comes by itself. */
export function baseNameOf({ fileName, format }: ExportForm): string {
  const name = fileName.trim()
  return sanitizeOutputName(name.toLowerCase().endsWith(`.${format}`) ? name.slice(0, -format.length - 1) : name)
}
export const shownOutputName = (form: ExportForm): string => outputNameOf(baseNameOf(form), form.format)

/** What the file is told of itself; empty fields are left out. */
export function metadataTags({ metadata, format }: ExportForm): MetadataTags {
  if (isSequenceFormat(format)) return {}
  const { date, ...texts } = metadata
  const filled = Object.fromEntries(Object.entries(texts).filter(([, text]) => text.trim() !== ''))
  const day = new Date(date)
  return { ...filled, ...(date && !Number.isNaN(day.getTime()) && { date: day }) }
}

// What choosing something else changes along with it.

export const withMode = (mode: ExportMode): Partial<ExportForm> => ({ mode, format: defaultFormatOf(mode) })

export function withResolution(form: ExportForm, comp: Composition, resIdx: number): Partial<ExportForm> {
  if (resIdx !== CUSTOM_RESOLUTION || form.resIdx === CUSTOM_RESOLUTION) return { resIdx }
  const { width, height } = outputSize(form, comp)
  return { resIdx, customWidth: width, customHeight: height }
}

export function withSide(form: ExportForm, comp: Composition, side: 'width' | 'height', value: number) {
  const mustBeEven = isVideoFormat(form.format)
  const change: Partial<ExportForm> = side === 'width' ? { customWidth: value } : { customHeight: value }
  if (!form.aspectLocked) return change
  const ratio = comp.width / comp.height
  if (side === 'width') change.customHeight = linkedSide(value, 1 / ratio, mustBeEven)
  else change.customWidth = linkedSide(value, ratio, mustBeEven)
  return change
}

export function withAspectLock(form: ExportForm, comp: Composition): Partial<ExportForm> {
  if (form.aspectLocked) return { aspectLocked: false }
  return { ...withSide({ ...form, aspectLocked: true }, comp, 'width', form.customWidth), aspectLocked: true }
}

export function withFrameRate(form: ExportForm, comp: Composition, fpsChoice: FrameRateChoice): Partial<ExportForm> {
  if (fpsChoice === 'match') return { fpsChoice, outputFps: comp.fps }
  return { fpsChoice, outputFps: fpsChoice === 'custom' ? form.outputFps : Number(fpsChoice) }
}

export function withRange(form: ExportForm, subject: ExportSubject, rangeMode: ExportForm['rangeMode']) {
  if (rangeMode !== 'custom') return { rangeMode }
  const { start, end } = effectiveRange(form, subject)
  return { rangeMode, rangeStart: start, rangeEnd: end }
}

/** After the composition itself changed. */
export function followComposition(form: ExportForm, comp: Composition): Partial<ExportForm> {
  if (form.fpsChoice === 'match') return { outputFps: comp.fps }
  if (form.outputFps <= comp.fps) return {}
  return { fpsChoice: 'custom', outputFps: Math.max(MIN_OUTPUT_FPS, comp.fps) }
}
