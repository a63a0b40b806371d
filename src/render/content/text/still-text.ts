import { outlinesSeenFrom } from '../../../document/layers/layer-outlines.ts'
import type { LayerRenderState } from '../../../document/layers/layer-state.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { applyTextAnimators } from './animators/apply-text-animators.ts'
import { textLayoutInput } from './layout-input.ts'
import { TextGeometry } from './text-geometry.ts'
import type { TextCanvas } from './text-types.ts'

/** Where the letters of a text layer stand when nothing moves them, on its path if it has one. */
export function stillTextGeometry(
  canvas: TextCanvas,
  comp: Composition,
  state: LayerRenderState,
  time: number,
): TextGeometry {
  const input = textLayoutInput(state, null)
  applyTextAnimators(input, state.effects, time, comp.fps, outlinesSeenFrom(comp, state, time))
  const { charTransforms: _transforms, charAlphas: _alphas, ...still } = input
  return new TextGeometry(canvas, still)
}
