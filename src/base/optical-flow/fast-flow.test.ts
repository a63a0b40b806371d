/*
 * Checks motion and in-between pictures on drawn frames whose true motion is known. The pattern is
 * computed from coordinates, so a moved copy is exact and the middle frame can be drawn as well,
 * to compare with the rendered one. Further cases change the light between the frames, keep them
 * still, or pass pictures of a wrong or tiny size.
 */
import { describe, expect, it } from 'vitest'
import { fastFlowVelocity, prepareFastFlowPair, prepareFastFlowPairRgba, renderFastFlowFrame } from './fast-flow.ts'

const [width, height] = [96, 64]

/** Soft spots that nowhere repeat. */
function grayAt(x: number, y: number): number {
  // A fixed formula in place of random numbers: the same spot has the same brightness in each run
  // and in each moved copy.
  const spot = (column: number, row: number) => 255 * Math.abs((Math.sin(column * 127.1 + row * 311.7) * 43758.5) % 1)
  const [column, row] = [Math.floor(x / 10), Math.floor(y / 10)]
  // The curve is flat at 0 and 1, so neighbouring spots join without visible edges.
  const [fx, fy] = [x / 10 - column, y / 10 - row].map((part) => part * part * (3 - 2 * part)) as [number, number]
  const between = (at: number) => spot(column, at) * (1 - fx) + spot(column + 1, at) * fx
  return between(row) * (1 - fy) + between(row + 1) * fy
}

/** The spots, moved by some pixels. */
function pattern(moveX: number, moveY = 0, channels = 3): Uint8Array {
  // With four channels the fourth keeps this 255, as the loop writes only the first three.
  const pixels = new Uint8Array(width * height * channels).fill(255)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Looking up the point at `x - moveX` shifts the content to the right for a positive move.
      const gray = grayAt(x - moveX, y - moveY)
      pixels.fill(gray, (y * width + x) * channels, (y * width + x) * channels + 3)
    }
  }
  return pixels
}

function meanDifference(a: Uint8Array, b: Uint8Array): number {
  let sum = 0
  let count = 0
  // A border of 12 pixels is left out, since what enters there from outside has no counterpart in
  // the other frame.
  for (let y = 12; y < height - 12; y++) {
    for (let at = (y * width + 12) * 3; at < (y * width + width - 12) * 3; at++, count++)
      sum += Math.abs(a[at]! - b[at]!)
  }
  return sum / count
}

describe('frames between two frames', () => {
  it('move things along their way in place of fading them', () => {
    const [left, right, middle] = [pattern(0), pattern(8, 4), pattern(4, 2)]
    const pair = prepareFastFlowPair(left, right, width, height)
    const faded = left.map((value, at) => (value + right[at]!) / 2)
    expect(meanDifference(renderFastFlowFrame(pair, 0.5), middle)).toBeLessThan(meanDifference(faded, middle) / 4)
    expect(renderFastFlowFrame(pair, 1)).toEqual(right)
    expect(() => renderFastFlowFrame(pair, 2)).toThrow('Invalid Fast Optical Flow timestep')
  })

  it.each([0.75, 1.1])('follow things also where a film flickers, to %f of its light', (light) => {
    const left = pattern(0).map((value) => value * 0.9)
    const right = pattern(8, 4).map((value) => value * 0.9 * light)
    const { forward } = prepareFastFlowPair(left, right, width, height)
    // A cell counts as lost when it is more than 1.5 pixels away from the true motion of 8 and 4.
    const lost = forward.vx.filter((vx, cell) => Math.hypot(vx - 8, forward.vy[cell]! - 4) > 1.5)
    expect(lost).toHaveLength(0)
  })

  it.each([0.98, 1.015])('leave a tree before a sky in its place where the light changes to %f', (light) => {
    const isTree = (x: number, y: number) => Math.hypot(x - 48, y - 44) < 14
    // The sky gains one level a row, from 130 to 193. At 1.015 of the light it gains about 2 to 3
    // levels, which looks just like a sky moved up by 2 or 3 rows.
    const garden = (brightness: number) =>
      Uint8Array.from({ length: width * height * 3 }, (_, at) => {
        const [x, y] = [Math.floor(at / 3) % width, Math.floor(at / 3 / width)]
        return Math.round((isTree(x, y) ? 40 : 130 + y) * brightness)
      })
    const { forward } = prepareFastFlowPair(garden(1), garden(light), width, height)
    expect(Math.max(...forward.vx.map((vx, cell) => Math.hypot(vx, forward.vy[cell]!)))).toBeLessThan(0.5)
  })

  it('follow a camera that turns from a dark place to a bright one', () => {
    // Brightness belongs to the place, not to the picture: the column plus `left` is the position
    // in the scene. From 16 to 0 the content moves 16 pixels to the right and keeps its light.
    const view = (left: number) =>
      pattern(-left).map((value, at) => (value * (left + (Math.floor(at / 3) % width))) / (width + 16))
    const { forward } = prepareFastFlowPair(view(16), view(0), width, height)
    // Blocks from column 72 on are not judged, as their content leaves the picture or comes close
    // to its edge.
    const lost = forward.vx.filter((vx, cell) => (cell % forward.width) * 8 < width - 24 && Math.abs(vx - 16) > 1.5)
    expect(lost).toHaveLength(0)
  })

  it('are the frames themselves when nothing moves, with and without blur', () => {
    const still = pattern(0)
    const pair = prepareFastFlowPair(still, still, width, height)
    expect(Math.max(...pair.forward.vx.map(Math.abs))).toBe(0)
    expect(renderFastFlowFrame(pair, 0.3)).toEqual(still)
    // The 100 samples are cut to 32, and pixels without motion are not blurred at all.
    expect(renderFastFlowFrame(pair, 0.3, { shutterFraction: 1, samples: 100 })).toEqual(still)
  })

  it('can be told how fast things move', () => {
    const motion = prepareFastFlowPairRgba(pattern(0, 0, 4), pattern(6, 0, 4), width, height)
    const { vx, width: columns } = fastFlowVelocity(motion, 0.5)
    // Points lie two pixels apart, so row 16 and column 24 are the pixel at (48, 32), the centre.
    expect(vx[16 * columns + 24]).toBeCloseTo(6, 0)
    // Three channels where four are needed make the arrays too short.
    expect(() => prepareFastFlowPairRgba(pattern(0), pattern(0), width, height)).toThrow('RGBA input')
    const dot = prepareFastFlowPair(Uint8Array.of(1, 2, 3), Uint8Array.of(1, 2, 3), 1, 1)
    expect([...renderFastFlowFrame(dot, 0.5)]).toEqual([1, 2, 3])
  })
})
