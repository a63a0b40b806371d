import { batchChanges, createStore, type ReadableStore, type Store } from '../../../../base/observable-store.ts'
import { accentById } from '../../../../document/color/accent-palette.ts'
import { readThemeSettings } from '../../../../document/color/theme-settings.ts'
import type { Project } from '../../../../document/records/document-types.ts'
import type { KeyframeRef } from '../../../state/editor-store-types.ts'
import { propertyRowKey } from '../../../state/selection-records.ts'
import { timelineTracks } from '../../element-markers.ts'
import type { GlyphLook } from '../../keyframes/glyph-look.ts'
import type { GraphEditorProps } from '../graph-editor-props.ts'
import { GraphEditorStore } from '../../../state/graph/graph-editor-store.ts'
import { DEFAULT_VALUE_RANGE } from '../graph-numbers.ts'
import { buildGraphSeries, type GraphSeries } from '../graph-series.ts'
import { type GraphMarks, NO_MARKS } from './graph-marks.ts'
import type { GraphContent } from './graph-points.ts'
import { type GraphRange, GraphScale } from './graph-scale.ts'
import { normalizedSeries, normalScalesOf, type NormalScales } from './normalized-series.ts'
import { keepUnchangedSeries } from './unchanged-series.ts'
import { fitValueRange, graphFitBounds } from './value-range.ts'

/** What the graph editor is told from outside. */
export interface GraphInputs extends GraphEditorProps {
  project: Project
  scaleUnlinkedIds: string[]
  selection: readonly KeyframeRef[]
  look: GlyphLook
}

export interface GraphOptions {
  /** Each curve lies between 0 and 1. */
  normalized: boolean
  /** The range follows the curves. */
  autoFit: boolean
  showBox: boolean
  showHandles: boolean
  showModifiers: boolean
}

export interface GraphViewState extends GraphOptions {
  inputs: GraphInputs
  /** As shown: normalized if wished. */
  series: readonly GraphSeries[]
  range: GraphRange
  /** Of the plot area. */
  width: number
  height: number
  /** A drag changes or selects keyframes. The range and what is 0 and 1 stay as they are. */
  isEditing: boolean
}

const MIN_SPAN = 1e-6
const MAX_SPAN = 1e12

export function scaleOf({ inputs, range, height }: GraphViewState, scrollLeft = inputs.scrollLeft): GraphScale {
  return new GraphScale({ ...inputs, scrollLeft, range, height })
}

export function hasPlottedSelection({ series, inputs }: GraphViewState): boolean {
  const plotted = new Set(series.map(({ key }) => key))
  return inputs.selection.some(({ layerId, path }) => plotted.has(propertyRowKey(layerId, path)))
}

/** What an open graph editor shows, and how. */
export class GraphView {
  readonly #store: Store<GraphViewState>
  readonly store: ReadableStore<GraphViewState>
  /** Apart, as they change with every move of the pointer. */
  readonly marks: Store<GraphMarks> = createStore(NO_MARKS)
  readonly #slots = new Map<string, number>()
  #built: GraphInputs | null = null
  /** In their own units. */
  #plain: readonly GraphSeries[] = []
  #normalScales: NormalScales = new Map()
  #accentHue = 0
  #hasFitted = false
  #plot: HTMLElement | null = null

  constructor(inputs: GraphInputs) {
    this.store = this.#store = createStore<GraphViewState>({
      inputs,
      normalized: false,
      autoFit: false,
      showBox: false,
      showHandles: true,
      showModifiers: false,
      series: [],
      range: DEFAULT_VALUE_RANGE,
      width: 0,
      height: 0,
      isEditing: false,
    })
  }

  /** To be called after every drawing of the component, before the browser paints. */
  setInputs(inputs: GraphInputs): void {
    const before = this.#built
    if (inputs.look !== before?.look) this.#accentHue = accentById(readThemeSettings().accent).h
    const isSame = (['project', 'graphs', 'scaleUnlinkedIds', 'look'] as const).every(
      (name) => inputs[name] === before?.[name],
    )
    this.#built = inputs
    batchChanges(() => {
      this.#store.set({ inputs })
      if (!isSame) this.#build()
      else if (inputs.selection !== before?.selection) this.#follow()
    })
  }

  /** The area that the curves are drawn in. Answers how to let go of it. */
  attach(plot: HTMLElement): () => void {
    const measure = () => this.#store.set({ width: plot.clientWidth, height: plot.clientHeight })
    const observer = new ResizeObserver(measure)
    observer.observe(plot)
    this.#plot = plot
    measure()
    return () => {
      observer.disconnect()
      this.#plot = null
      GraphEditorStore.setDisplay(null, [])
      // Should it be shown once more, everything is told anew.
      this.#built = null
    }
  }

  /** In pixels of the window. */
  plotTop(): number {
    return this.#plot?.getBoundingClientRect().top ?? 0
  }

  toggle(option: keyof GraphOptions): void {
    batchChanges(() => {
      this.#store.set((state) => ({ [option]: !state[option] }))
      if (option === 'showModifiers') this.#build()
      if (option === 'normalized') this.#show()
      if (option === 'normalized') this.fitValues()
      if (option === 'autoFit') this.#follow()
    })
  }

  setEditing(isEditing: boolean): void {
    batchChanges(() => {
      this.#store.set({ isEditing })
      if (!isEditing) this.#show()
    })
  }

  setRange({ min, max }: GraphRange): void {
    const span = Math.min(MAX_SPAN, Math.max(MIN_SPAN, max - min))
    const isPossible = Number.isFinite(min) && Number.isFinite(max)
    if (isPossible) this.#store.set({ range: span === max - min ? { min, max } : { min: max - span, max } })
  }

  /** Shows all curves in their whole height. */
  fitValues(): void {
    this.setRange(this.fittedRange())
  }

  fittedRange(): GraphRange {
    const { series, inputs } = this.store.get()
    return fitValueRange(series, inputs.selection)
  }

  /** Shows the selected keyframes as large as possible, or all when none is selected. */
  fitKeyframes(): void {
    const { series, inputs, normalized } = this.store.get()
    const bounds = graphFitBounds(series, hasPlottedSelection(this.store.get()) ? inputs.selection : null)
    if (!bounds) return
    const { min, max, start, end } = bounds
    const pad = Math.max((max - min) * 0.1, 0.01 * Math.abs(min), normalized ? 0.05 : 0.5)
    this.#store.set({ autoFit: false })
    this.setRange({ min: min - pad, max: max + pad })
    inputs.onFitTimeRange(start, end)
  }

  /** What lies where at this moment, also while the tracks scroll and nobody has drawn it yet. */
  content(): GraphContent {
    const state = this.store.get()
    return {
      series: state.series,
      selection: state.inputs.selection,
      scale: scaleOf(state, timelineTracks()?.scrollLeft),
    }
  }

  #build() {
    const { inputs, showModifiers } = this.store.get()
    const { graphs, project, scaleUnlinkedIds } = inputs
    const built = buildGraphSeries(graphs, project, scaleUnlinkedIds, this.#accentHue, showModifiers, this.#slots)
    this.#plain = keepUnchangedSeries(this.#plain, built)
    this.#show()
  }

  #show() {
    const { normalized, isEditing, inputs } = this.store.get()
    if (normalized && !isEditing) this.#normalScales = normalScalesOf(this.#plain)
    const series = normalized ? this.#plain.map((plain) => normalizedSeries(plain, this.#normalScales)) : this.#plain
    this.#store.set({ series })
    this.#follow()
    const channels = series.flatMap(({ target, channels: own, colors }) =>
      own.map(({ key, color }) => ({ target, channel: key, color: colors[key] ?? color })),
    )
    GraphEditorStore.setDisplay(inputs.project.activeCompId, channels)
  }

  /** Fits the range where it follows the curves, and once when there are curves at last. */
  #follow() {
    const { autoFit, series, isEditing } = this.store.get()
    const isFirst = !this.#hasFitted && series.length > 0
    if (isFirst || (autoFit && !isEditing)) this.fitValues()
    if (isFirst) this.#hasFitted = true
  }
}
