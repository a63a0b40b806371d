/*
 * Draws films of a texture whose motion is known exactly and checks the tracks found in them
 * against it. `moved` gives the expected places, and `picture` applies it backwards to draw the
 * frames.
 */
import { expect, it } from 'vitest'
import type { Point2 } from '../math/three-space.ts'
import { mottle, trackFilm } from '../testing/synthetic-shots.ts'

const [WIDTH, HEIGHT] = [320, 180]

/** Where a place of the first frame is after some frames. */
function moved([x, y]: Point2, shift: number, radians: number, frames: number): Point2 {
  const [cos, sin] = [Math.cos(radians * frames), Math.sin(radians * frames)]
  const [dx, dy] = [x - WIDTH / 2, y - HEIGHT / 2]
  return [WIDTH / 2 + cos * dx - sin * dy + shift * frames, HEIGHT / 2 + sin * dx + cos * dy]
}

function picture(shift: number, radians: number, frame: number) {
  return new Float32Array(WIDTH * HEIGHT).map((_, at) => {
    // Takes off the shift before the turn, because `moved` turns first; in the other order, films
    // with both would not match it.
    const place: Point2 = [(at % WIDTH) + 0.5 - shift * frame, Math.floor(at / WIDTH) + 0.5]
    return mottle(...moved(place, 0, -radians, frame), 0.2)
  })
}

// After two jumps of 80 pixels, only what began at x below 160 is still in view, so fewer tracks
// can last.
it.each([
  ['less than a pixel a frame', 0.3, 0, 90],
  ['a jump of a quarter of the picture', 80, 0, 30],
  ['a twist of 25 degrees', 0, 0.44, 30],
])('follows features through %s', (_, shift, radians, least) => {
  const film = [0, 1, 2].map((frame) => picture(shift, radians, frame))
  const tracks = trackFilm(film, [WIDTH, HEIGHT], 100).tracks
  expect(tracks.length).toBeGreaterThan(least)
  for (const { positions } of tracks) {
    const [x, y] = moved([positions[0]!, positions[1]!], shift, radians, 2)
    expect(Math.hypot(positions[4]! - x, positions[5]! - y)).toBeLessThan(0.3)
  }
})

it('ends all tracks at a cut and starts new ones on the same frame', () => {
  // Shifting by 500 pixels, more than the width of 320, leaves the two scenes no place in common.
  const film = [0, 0, 0, 1, 1, 1].map((scene) => picture(500, 1, scene))
  const spans = trackFilm(film, [WIDTH, HEIGHT], 100).tracks.map(
    ({ start, positions }) => `${start}+${positions.length / 2}`,
  )
  expect(new Set(spans)).toEqual(new Set(['0+3', '3+3']))
})
