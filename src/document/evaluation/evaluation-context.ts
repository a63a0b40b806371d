import type { Asset, Composition } from '../records/document-types.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty, FormulaModifier } from '../records/property-types.ts'
import type { PropertyValue, Vec2, Vector } from '../records/value-types.ts'

/** What surrounds a property while it is evaluated. Whatever is absent is simply not available to modifiers. */
export interface EvaluationContext {
  /** The composition being evaluated. */
  readonly comp?: Composition
  readonly compositions?: readonly Composition[]
  readonly assets?: readonly Asset[]
  /** The layer and path of the property being evaluated. */
  readonly targetLayer?: Layer
  readonly targetPath?: string
}

const project: { -readonly [Member in 'compositions' | 'assets']: EvaluationContext[Member] } = {
  compositions: undefined,
  assets: undefined,
}

/** Where values find nested compositions and media: those of the document that this thread is evaluating. */
export const evaluatedProject: Readonly<typeof project> = project

export function setEvaluationCompositions(compositions: readonly Composition[] | undefined): void {
  project.compositions = compositions
}

export function setEvaluationAssets(assets: readonly Asset[] | undefined): void {
  project.assets = assets
}

export function makeEvaluationContext(comp?: Composition, targetLayer?: Layer, targetPath?: string): EvaluationContext {
  return { comp, compositions: project.compositions, assets: project.assets, targetLayer, targetPath }
}

/** `pendingAudio` is raised when a value needs audio that is still being analysed; the renderer clears it. */
export const evaluationStatus = { pendingAudio: false }

/** Also tells whether values lack sound that is still being analysed. The flag stays up for whoever reads it later. */
export function evaluateNotingSound<Result>(evaluate: () => Result): { result: Result; lacksSound: boolean } {
  const wasPending = evaluationStatus.pendingAudio
  evaluationStatus.pendingAudio = false
  try {
    const result = evaluate()
    return { result, lacksSound: evaluationStatus.pendingAudio }
  } finally {
    evaluationStatus.pendingAudio ||= wasPending
  }
}

export interface PointLinkRequest {
  comp: Composition
  compositions?: readonly Composition[]
  assets?: readonly Asset[]
  t: number
  sourceLayerId: string
  sourcePath: string
  targetLayer: Layer
  targetPath: string
  /** The point in the space of the source. */
  raw: Vector
  /** The present z of a 3D target. */
  targetZ?: number
}

/** The point in the space of the target, or null when it can't be converted. */
type PointLinkConverter = (request: PointLinkRequest) => Vector | null

/** The tracked point that a track point path names, in pixels of its layer. */
type TrackPointReader = (layer: Layer, path: string, t: number, context: EvaluationContext) => Vec2 | null

export interface LayerPointRequest {
  comp: Composition
  layer: Layer
  t: number
  point: Vec2
  /** The layer's own pixels, or those that its transform is given in. */
  space: 'local' | 'parent'
  direction: 'toComp' | 'fromComp'
}
type LayerPointConverter = (request: LayerPointRequest) => Vec2 | null

export interface Evaluation3DHooks {
  worldMatrix: (comp: Composition, layer: Layer, t: number) => Mat4
  parentWorldMatrix: (comp: Composition, layer: Layer, t: number) => Mat4
  /** Without a camera layer, the composition's view. */
  cameraView: (comp: Composition, cameraLayer: Layer | null, t: number) => CameraView
  activeCameraLayer: (comp: Composition) => Layer | null
}

/** What is heard of an asset, in Hz and seconds of its sound. */
interface AudioAnalysis {
  /** From 0 to 1, as the mean over `averageTime` seconds. Asks for the analysis when it is missing. */
  averagedBandLevel: (
    assetId: string,
    url: string | undefined,
    low: number,
    high: number,
    mediaTime: number,
    averageTime: number,
  ) => number
  /** False while the analysis is missing or running; one that has failed is ready, and silent. */
  isBandReady: (assetId: string, low: number, high: number) => boolean
}

export type CompiledFormula<Body = unknown> = { ok: true; body: Body } | { ok: false; error: string }

interface FormulaLanguage {
  /** The value that the formula makes of `value`. Throws an error with a sentence for the user. */
  runFormula: (
    value: PropertyValue,
    t: number,
    property: AnimatedProperty,
    modifier: FormulaModifier,
    context: EvaluationContext,
  ) => PropertyValue
  compileFormula: (source: string) => CompiledFormula
}

export interface TextFrame {
  size: Vec2
  /** Of the lines alone: the frame has a margin round them. */
  lines: Vec2
}

/** Measures a text without a box of its own; null where nothing can be measured. */
type TextFrameMeasure = (comp: Composition, layer: Layer, t: number) => TextFrame | null

/** Whether a letter of a text on a path stands at a point of its layer; null for texts in lines of their own. */
type PathLettersTest = (comp: Composition, layer: Layer, t: number, point: Vec2) => boolean | null

interface EvaluationHooks {
  convertPointLink: PointLinkConverter | null
  readTrackPoint: TrackPointReader | null
  convertLayerPoint: LayerPointConverter | null
  space3D: Evaluation3DHooks | null
  formulas: FormulaLanguage | null
  audio: AudioAnalysis | null
  measureTextFrame: TextFrameMeasure | null
  isOnPathLetters: PathLettersTest | null
}

const hooks: EvaluationHooks = {
  convertPointLink: null,
  readTrackPoint: null,
  convertLayerPoint: null,
  space3D: null,
  formulas: null,
  audio: null,
  measureTextFrame: null,
  isOnPathLetters: null,
}

/** What higher layers of the program lend to evaluation, installed once per thread. Null means unavailable. */
export const evaluationHooks: Readonly<EvaluationHooks> = hooks

export function setPointLinkConverter(converter: PointLinkConverter | null): void {
  hooks.convertPointLink = converter
}

export function setTrackPointReader(reader: TrackPointReader | null): void {
  hooks.readTrackPoint = reader
}

export function setLayerPointConverter(converter: LayerPointConverter | null): void {
  hooks.convertLayerPoint = converter
}

export function setEvaluation3DHooks(space3D: Evaluation3DHooks | null): void {
  hooks.space3D = space3D
}

export function setFormulaLanguage(language: FormulaLanguage | null): void {
  hooks.formulas = language
}

export function setAudioAnalysis(audio: AudioAnalysis | null): void {
  hooks.audio = audio
}

export function setTextFrameMeasure(measureTextFrame: TextFrameMeasure | null): void {
  hooks.measureTextFrame = measureTextFrame
}

export function setPathLettersTest(isOnPathLetters: PathLettersTest | null): void {
  hooks.isOnPathLetters = isOnPathLetters
}
