import { bench, describe } from 'vitest'
import { TextTextureCache } from '../../compositor/raster/text-texture-cache.ts'
import { createGpuContext } from '../../gpu/gpu-context.ts'
import { registerBuiltinFonts } from '../fonts/builtin-fonts.ts'
import { pendingFaceAnswers } from '../fonts/instanced-faces.ts'
import { applyTextAnimators } from './animators/apply-text-animators.ts'
import type { TextLayoutInput } from './text-types.ts'

const WORDS = 'Every letter of this text moves in a way of its own while the film runs'
const LETTERS = 500

function paragraph(isWrapped: boolean): TextLayoutInput {
  return {
    content: `${WORDS} `.repeat(10).slice(0, LETTERS),
    fontFamily: 'Inter',
    fontSize: 48,
    fontWeight: 500,
    italic: false,
    fill: { r: 1, g: 1, b: 1, a: 1 },
    strokeOverFill: false,
    letterSpacing: 0,
    lineHeight: 1.2,
    align: 'left',
    verticalAlign: 'top',
    boxSize: isWrapped ? { x: 1800, y: 1000 } : null,
    selection: null,
    selectionOnly: false,
    styleRuns: null,
  }
}

const gl = createGpuContext(new OffscreenCanvas(1, 1))!
const cache = new TextTextureCache(gl)
let evolution = 0

/** One frame of a text whose letters all change, as it is drawn while playing. */
function drawFrame(params: Record<string, number | { x: number; y: number }>, isWrapped = true): void {
  const input = paragraph(isWrapped)
  evolution += 3
  const effect = { effectId: 'text-random-letter', instanceId: 'variation', params: { ...params, evolution } }
  applyTextAnimators(input, [effect], 0, 30)
  cache.get('text', input)
  // Without it, the canvas only notes down what to draw.
  gl.finish()
}

/** Lets the fonts load, which isn't measured. */
async function loadFonts(): Promise<void> {
  registerBuiltinFonts()
  let before: number
  do {
    before = pendingFaceAnswers()
    cache.get('text', { ...paragraph(true), content: String(evolution++) })
    await new Promise((resolve) => setTimeout(resolve, 100))
  } while (pendingFaceAnswers() !== before)
}
await loadFonts()

describe(`${LETTERS} letters`, () => {
  bench('that move', () => drawFrame({ position: { x: 10, y: 30 }, rotation: 20 }))
  bench('that move in one line', () => drawFrame({ position: { x: 10, y: 30 }, rotation: 20 }, false))
  bench('that move and blur', () => drawFrame({ position: { x: 10, y: 30 }, blur: 8 }))
  bench('that change their weight', () => drawFrame({ axis_inter_wght: 300 }))
})
