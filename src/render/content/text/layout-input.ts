import type { LayerRenderState } from '../../../document/layers/layer-state.ts'
import type { EffectInstance, Layer, TextProps, TextStyleSnapshot } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { rawRangeToDisplay } from '../../../document/text/text-variable-map.ts'
import type { TextLayoutInput } from './text-types.ts'

const LETTER_MOVERS: ReadonlySet<string> = new Set([
  'text-transform-letter',
  'text-transform-word',
  'text-random-letter',
  'text-random-word',
])

/** What moves, spaces or writes letters one by one. */
const LETTER_PARTERS: ReadonlySet<string> = new Set([
  'text-transform-letter',
  'text-random-letter',
  'text-tracking',
  'text-typewriter',
  'text-decode',
])

/** In pixels: too little to be seen, but fonts draw no ligatures then. */
const UNJOINED_SPACING = 1e-4

/** A text layer's layout before any animator. The selection is one of the text as it is stored. */
export function textLayoutInput(
  state: Pick<LayerRenderState, 'layer' | 'values' | 'textState'>,
  selection: TextSelection | null,
  selectionOnly = false,
): TextLayoutInput {
  const { values } = state
  if (values.type !== 'text') throw new Error('Only text layers have a text layout')
  const paints = paintsOf(state)
  const hasMovingLetters = state.layer.effects.some(movesLetters)
  return {
    content: values.content,
    fontFamily: values.fontFamily,
    fontSize: values.fontSize,
    fontWeight: values.fontWeight,
    fontAxes: values.fontAxes,
    italic: values.italic === 1,
    fill: values.fill,
    fillPaint: paints?.fillPaint,
    strokePaint: paints?.strokePaint,
    strokeOverFill: values.strokeOverFill === 1,
    letterSpacing: values.letterSpacing || (partsLetters(state.layer) ? UNJOINED_SPACING : 0),
    lineHeight: values.lineHeight,
    align: values.align,
    verticalAlign: values.verticalAlign,
    boxSize: values.boxSize ?? null,
    selection: selection && (values.textVarMap ? rawRangeToDisplay(values.textVarMap, selection) : selection),
    selectionOnly,
    isResizing: state.layer.props.type === 'text' && isResizing(state.layer.props.text),
    hasMovingLetters,
    hasChangingWords: hasMovingLetters || hasChangingRuns(state.layer),
    styleRuns: values.styleRuns ?? null,
  }
}

function isResizing({ fontSize, boxSize }: TextProps): boolean {
  return changes(fontSize) || (boxSize != null && changes(boxSize))
}

/** Whether letters have styles of their own at some of the text's keyframes. */
function hasChangingRuns({ props }: Layer): boolean {
  const states = props.type === 'text' ? Object.values(props.text.styleStates ?? {}) : []
  return states.length > 1 && states.some(({ styleRuns }) => styleRuns?.length)
}

function movesLetters(effect: EffectInstance): boolean {
  return LETTER_MOVERS.has(effect.effectId) && isAnimated(effect)
}

/**
 * Whether letters that a font joins are apart at some times. They are never joined then: the line would jump in the
 * frame in which they meet.
 */
function partsLetters({ props, effects }: Layer): boolean {
  const isSpaced = props.type === 'text' && changes(props.text.letterSpacing)
  return isSpaced || effects.some((effect) => LETTER_PARTERS.has(effect.effectId) && isAnimated(effect))
}

function isAnimated({ enabled, params }: EffectInstance): boolean {
  return enabled && Object.values(params).some(changes)
}

function changes({ keyframes, modifiers }: AnimatedProperty): boolean {
  return keyframes.length > 1 || Boolean(modifiers?.length)
}

/** A text with styles of its own for each key has its paints there, also when it has none. */
function paintsOf({
  layer,
  textState,
}: Pick<LayerRenderState, 'layer' | 'textState'>): TextProps | TextStyleSnapshot | undefined {
  if (textState) return textState
  return layer.props.type === 'text' ? layer.props.text : undefined
}
