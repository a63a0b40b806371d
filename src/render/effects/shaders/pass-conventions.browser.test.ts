import { describe, expect, it } from 'vitest'
import { bytesAt, passBench, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms, toHdrVariant } from './pass-conventions.ts'

const WHITE: Pixel = [1, 1, 1, 1]
const CLEAR: Pixel = [0, 0, 0, 0]

/** White on the left, nothing on the right. */
const edge = picture(4, 1, (x) => (x < 2 ? WHITE : CLEAR))

function drawMain(body: string, inputs: Picture[] = [edge], uniforms: Record<number, number> = {}) {
  return passBench().run({ glsl: `${EFFECT_PRELUDE_GLSL}void main() { ${body} }`, inputs, uniforms })
}

describe('the start of effect shaders', () => {
  it('keeps the colour of an edge when it reads between texels', () => {
    const moved = drawMain('fragColor = sampleStraight(uTex0, gl_FragCoord.xy - vec2(0.5, 0.0));')
    expect([0, 1, 2, 3].map((x) => bytesAt(moved, x, 0))).toEqual([
      [255, 255, 255, 255],
      [255, 255, 255, 255],
      [255, 255, 255, 128],
      [0, 0, 0, 0],
    ])
  })

  it('weighs colours by their alpha and repeats the border outside', () => {
    const pair = picture(2, 2, (x) => (x === 0 ? [1, 0, 0, 1] : [0, 0, 1, 0.5]))
    const read = (at: string) => bytesAt(drawMain(`fragColor = sampleStraight(uTex0, ${at});`, [pair]), 0, 0)
    expect(read('vec2(1.0, 1.0)')).toEqual([170, 0, 85, 192])
    expect(read('vec2(1.5, 0.5)')).toEqual([0, 0, 255, 128])
    expect(read('vec2(-1e9, 7.0)')).toEqual([255, 0, 0, 255])
    expect(read('vec2(1e9, -7.0)')).toEqual([0, 0, 255, 128])
  })

  it('measures lengths in composition pixels at every resolution', () => {
    const half = drawMain('fragColor = vec4(compPx() / 10.0, bufferPx(0.4), 1.0);', [edge], { 11: 0.5 })
    expect(bytesAt(half, 2, 0)).toEqual([128, 26, 51, 255])
    expect(bytesAt(drawMain('fragColor = vec4(effectRes());'), 0, 0)).toEqual([255, 255, 255, 255])
  })

  it('tells shaders when they draw float frames', () => {
    const glsl = `${EFFECT_PRELUDE_GLSL}
#ifdef COLOR_HDR
const float VALUE = 4.0;
#else
const float VALUE = 1.0;
#endif
void main() { fragColor = vec4(VALUE); }`
    const draw = (source: string) => passBench().run({ glsl: source, width: 1, height: 1, format: 'rgba32f' })
    expect(pixelAt(draw(glsl), 0, 0)).toEqual([1, 1, 1, 1])
    expect(pixelAt(draw(toHdrVariant(glsl)), 0, 0)).toEqual([4, 4, 4, 4])
  })

  it('packs 32 floats that are 0 unless they are filled', () => {
    const slots = packUniforms((slot) => (slot[20] = 2))
    expect(slots).toHaveLength(32)
    expect(slots.reduce((sum, value) => sum + value, 0)).toBe(2)
  })
})
