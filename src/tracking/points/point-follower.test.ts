/*
 * Draws films whose true motion is known and measures how far the follower strays from it. Each
 * test starts a follower on frame 0 at a given point, hands it the later frames in order and
 * mostly judges the worst distance, so that a single slip fails it. The noise comes from a seeded
 * generator that is drawn from pixel by pixel, so a change in the order or number of draws changes
 * all pictures after it.
 */
import { expect, it } from 'vitest'
import { vectorDistance } from '../../document/geometry/vectors.ts'
import { seededRandom } from '../../render/content/particles/seeded-random.ts'
import type { GrayPatch } from './gray-patch.ts'
import { type FollowSettings, PointFollower } from './point-follower.ts'

/** A façade of equal windows, 24 pixels apart, that slides to the right, with a camera's noise. */
function facade(shift: number, random: () => number): GrayPatch {
  const [width, height] = [140, 140]
  const data = new Float64Array(width * height).map((_, at) => {
    // The 240 is a multiple of the period that keeps the remainder positive, as the shift goes up
    // to 40. Within a window the brightness climbs from 95 to 145, so its left and right sides
    // differ.
    const [x, y] = [((at % width) - shift + 240) % 24, Math.floor(at / width) % 24]
    return (x > 6 && x < 18 && y > 4 && y < 20 ? 60 + 5 * x : 170) + 24 * (random() - 0.5)
  })
  return { x: 0, y: 0, width, height, data }
}

it.each(['low', 'medium', 'high'] as const)('stays at its window among equal ones at quality %s', (quality) => {
  const random = seededRandom(1)
  const settings: FollowSettings = { trackSize: 30, confidence: 0.55, quality }
  const follower = new PointFollower(settings, facade(0, random), { x: 60, y: 70 })
  // `Array.from` calls back in order of the index, which both the follower and the generator rely
  // on.
  const errors = Array.from({ length: 20 }, (_, index) => {
    const { x, y } = follower.follow(facade(2 * (index + 1), random))
    // Index 0 is the first frame after the start, where the shift is 2 and the point is at 62. A
    // jump to the next window would be an error of about 24.
    return Math.hypot(x - 62 - 2 * index, y - 70)
  })
  expect(Math.max(...errors)).toBeLessThan(1.5)
})

// The cells are 5 pixels wide, so the pattern repeats after one cell down and one across. Such a
// slip is an error of about 7, far above the limit of 1.
it.each(['medium', 'high'] as const)('stays on its cell of a checkered logo, at quality %s', (quality) => {
  const placeAt = (frame: number) => ({ x: 60 + 1.6 * frame, y: 60 + 1.9 * frame })
  const logo = (frame: number): GrayPatch => {
    const data = new Float64Array(160 * 160).map((_, at) => {
      const { x, y } = placeAt(frame)
      const [u, v] = [(at % 160) + 0.5 - x, Math.floor(at / 160) + 0.5 - y]
      const isWhite = (Math.floor(u / 5) + Math.floor(v / 5)) % 2 === 0
      return Math.abs(u) < 25 && Math.abs(v) < 15 ? (isWhite ? 250 : 90) : 170
    })
    return { x: 0, y: 0, width: 160, height: 160, data }
  }
  const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality }, logo(0), placeAt(0))
  const errors = Array.from({ length: 30 }, (_, index) =>
    vectorDistance(follower.follow(logo(index + 1)), placeAt(index + 1)),
  )
  expect(Math.max(...errors)).toBeLessThan(1)
})

it.each(['medium', 'high'] as const)('stays on its brick of a wall, between pixels too, at quality %s', (quality) => {
  const random = seededRandom(1)
  const placeAt = (frame: number) => ({ x: 45 + 2.5 * Math.sin(0.8 * frame), y: 45 + 2.5 * Math.cos(0.6 * frame) })
  // The joints are 2 pixels wide, in rows of 10 and bricks of 24, with every other row moved by
  // half a brick. Coordinates are negative left of and above the point: `row & 1` is still right
  // for them, and the second remainder brings the column back into 0 to 24.
  const isJoint = (x: number, y: number) => {
    const row = Math.floor(y / 10)
    return y - 10 * row < 2 || (((x + 12 * (row & 1)) % 24) + 24) % 24 < 2
  }
  // Each pixel takes 16 samples, spread over a bit more than its own width. Joints thus get soft
  // edges, from 110 without a hit to 190 with all, and shifts of less than a pixel show in the
  // brightness.
  const offsets = [-0.9, -0.3, 0.3, 0.9].flatMap((x) => [-0.9, -0.3, 0.3, 0.9].map((y) => ({ x, y })))
  const wall = (frame: number): GrayPatch => {
    const { x, y } = placeAt(frame)
    // The wall grows around the followed point, up to 1.075 times on the last frame, so the growth
    // itself does not move the point.
    const zoom = 1 + 0.003 * frame
    const data = new Float64Array(90 * 90).map((_, at) => {
      const [u, v] = [(at % 90) + 0.5 - x, Math.floor(at / 90) + 0.5 - y]
      const joints = offsets.filter((by) => isJoint((u + by.x) / zoom, (v + by.y) / zoom)).length
      return 110 + 5 * joints + 8 * (random() - 0.5)
    })
    return { x: 0, y: 0, width: 90, height: 90, data }
  }
  const follower = new PointFollower({ trackSize: 34, confidence: 0.55, quality }, wall(0), placeAt(0))
  const errors = Array.from({ length: 25 }, (_, index) =>
    vectorDistance(follower.follow(wall(index + 1)), placeAt(index + 1)),
  )
  expect(Math.max(...errors)).toBeLessThan(1)
})

/**
 * An edge one pixel wide: 0 up to -0.5, 0.5 at the edge itself and 1 from 0.5 on.
 */
const softStep = (distance: number) => Math.min(1, Math.max(0, distance + 0.5))

/** A camera's picture of a shape that turns around a moving point, and grows, before a mottled wall. */
function turningShape(
  shape: (x: number, y: number) => number,
  frame: number,
  random: () => number,
  grain = 6,
  turn = frame / 120,
) {
  const [width, height] = [160, 160]
  const point = { x: 60.3 + 0.7 * frame, y: 90.6 - 0.4 * frame }
  const size = 1 + frame / 200
  // Maps the picture back to the shape: each pixel's offset from the point is turned the other way
  // and divided by the size. At frame 60 the shape is 1.3 times as large.
  const [cos, sin] = [Math.cos(turn) / size, Math.sin(turn) / size]
  const data = new Float64Array(width * height).map((_, at) => {
    const [column, row] = [at % width, Math.floor(at / width)]
    const [x, y] = [column + 0.5 - point.x, row + 0.5 - point.y]
    // A negative light means that the shape leaves the wall visible there; 0 to 1 becomes a
    // brightness of 20 to 220.
    const light = shape(cos * x + sin * y, cos * y - sin * x)
    const wall = 90 + 30 * Math.sin(column / 5) * Math.cos(row / 7)
    return Math.round((light < 0 ? wall : 200 * light + 20) + grain * (random() - 0.5))
  })
  return { patch: { x: 0, y: 0, width, height, data }, point }
}

/** The corner of a phone's plain screen, with its dark frame. */
const screenCorner = (x: number, y: number) => (Math.min(x, y) < -6 ? -1 : softStep(x) * softStep(y))

it.each(['medium', 'high'] as const)('stays on the corner of a screen that turns, at quality %s', (quality) => {
  const random = seededRandom(1)
  const first = turningShape(screenCorner, 0, random)
  const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality }, first.patch, first.point)
  const errors = Array.from({ length: 60 }, (_, index) => {
    // The turn is twice the usual one and reaches a full radian on the last frame.
    const { patch, point } = turningShape(screenCorner, index + 1, random, 6, (index + 1) / 60)
    return vectorDistance(follower.follow(patch), point)
  })
  expect(Math.max(...errors)).toBeLessThan(0.7)
})

it.each(['medium', 'high'] as const)('loses a corner behind a passing finger, at quality %s', (quality) => {
  const random = seededRandom(1)
  // The finger is an ellipse in the shape's own coordinates, 14 wide and 42 high to each side. It
  // moves by 4 a frame and covers the corner itself on frames 27 to 33, where its center is at
  // most 12 away.
  const withFinger = (frame: number) => (x: number, y: number) =>
    Math.hypot(x - 4 * (frame - 30), y / 3) < 14 ? 0.7 : screenCorner(x, y)
  const first = turningShape(withFinger(0), 0, random)
  const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality }, first.patch, first.point)
  const found = Array.from({ length: 60 }, (_, index) => {
    const { patch, point } = turningShape(withFinger(index + 1), index + 1, random)
    const { ok, ...position } = follower.follow(patch)
    return ok ? vectorDistance(position, point) : null
  })
  // Lost frames count as 0 here, so only positions that the follower vouches for are held to the
  // limit. The next two checks keep it from passing by giving up: it must find more than half of
  // the frames, and the last one.
  expect(Math.max(...found.map((error) => error ?? 0))).toBeLessThan(1.5)
  expect(found.filter((error) => error === null).length).toBeLessThan(30)
  expect(found.at(-1)).toBeLessThan(0.7)
})

it.each(['medium', 'high'] as const)(
  'follows a spot through the grain of a film shot at night, at quality %s',
  (quality) => {
    const random = seededRandom(1)
    // Where the step is 0, `|| -1` turns it into a negative light, so that the wall shows around
    // the spot instead of black.
    const spot = (x: number, y: number) => softStep(6 - Math.hypot(x, y)) || -1
    const first = turningShape(spot, 0, random, 50)
    const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality }, first.patch, first.point)
    const errors = Array.from({ length: 30 }, (_, index) => {
      const { patch, point } = turningShape(spot, index + 1, random, 50)
      const { ok, ...position } = follower.follow(patch)
      // Unlike behind the finger, nothing covers the spot, so a single lost frame fails the test.
      return ok ? vectorDistance(position, point) : Infinity
    })
    expect(Math.max(...errors)).toBeLessThan(1.5)
  },
)

/**
 * Shaking moves the point by up to about 10 pixels between two frames, before a plain wall.
 * Nearing leaves it in place while everything grows to 1.43 times around it.
 */
const SHAKING = (frame: number) => ({ x: 7 * Math.sin(1.7 * frame), y: 5 * Math.sin(2.3 * frame), size: 1, detail: 0 })
const NEARING = (frame: number) => ({ x: 0, y: 0, size: 1.006 ** frame, detail: 6 })

it.each([
  { film: 'shaking', quality: 'medium', viewAt: SHAKING },
  { film: 'shaking', quality: 'high', viewAt: SHAKING },
  { film: 'nearing', quality: 'medium', viewAt: NEARING },
  { film: 'nearing', quality: 'high', viewAt: NEARING },
] as const)('keeps a point beside a plain corner in a $film film, at quality $quality', ({ quality, viewAt }) => {
  const random = seededRandom(1)
  const shot = (frame: number): GrayPatch => {
    const { x, y, size, detail } = viewAt(frame)
    const data = new Float64Array(120 * 120).map((_, at) => {
      const [right, down] = [(at % 120) + 0.5 - 60 - x, Math.floor(at / 120) + 0.5 - 60 - y]
      // The bright corner begins 6 pixels to the right of the point and 6 above it. In the nearing
      // film that grows to about 8.6, so a follower that kept its first distance from the corner
      // would end some 3.7 pixels off, beyond the limit.
      const corner = 180 * softStep(right - 6 * size) * softStep(-down - 6 * size)
      const wall = detail * Math.sin(right / size / 3) * Math.cos(down / size / 4)
      return Math.round(20 + corner + wall + 4 * (random() - 0.5))
    })
    return { x: 0, y: 0, width: 120, height: 120, data }
  }
  const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality }, shot(0), { x: 60, y: 60 })
  const errors = Array.from({ length: 60 }, (_, index) => {
    const { x, y } = viewAt(index + 1)
    return vectorDistance(follower.follow(shot(index + 1)), { x: 60 + x, y: 60 + y })
  })
  expect(Math.max(...errors)).toBeLessThan(1.8)
})

it('stays on a small marker while the wall behind it moves', () => {
  const random = seededRandom(1)
  const marked = (frame: number): GrayPatch => {
    const data = new Float64Array(80 * 80).map((_, at) => {
      const [x, y] = [(at % 80) + 0.5, Math.floor(at / 80) + 0.5]
      const marker = softStep(3 - Math.hypot(x - 30 - 0.4 * frame, y - 40))
      // The wall runs left by 2 a frame while the marker goes right by 0.4, so whoever follows the
      // wall is soon far off.
      const wall = 100 + 60 * Math.sin((x + 2 * frame) / 4) * Math.cos(y / 5)
      return Math.round(marker * 230 + (1 - marker) * wall + 6 * (random() - 0.5))
    })
    return { x: 0, y: 0, width: 80, height: 80, data }
  }
  const follower = new PointFollower({ trackSize: 10, confidence: 0.55, quality: 'high' }, marked(0), { x: 30, y: 40 })
  const errors = Array.from({ length: 40 }, (_, index) => {
    const { x, y } = follower.follow(marked(index + 1))
    return Math.hypot(x - 30.4 - 0.4 * index, y - 40)
  })
  expect(Math.max(...errors)).toBeLessThan(1)
})

it('keeps a target beside which a panel slides away', () => {
  const random = seededRandom(1)
  const scene = (frame: number): GrayPatch => {
    const data = new Float64Array(120 * 120).map((_, at) => {
      const [x, y] = [(at % 120) - 59.5, Math.floor(at / 120) - 59.5]
      const wall = 110 + 45 * Math.sin(x / 4 + 15) * Math.cos(y / 5 + 12) + 20 * Math.sin(x / 9 + y / 6 + 16.7)
      // The panel's edge starts at 9, just beside the target of radius 8, and withdraws to 49.
      // What was next to the target on the first frame is thus replaced by wall.
      const panel = x > 9 + frame ? 200 + 20 * Math.sin(y / 3) : wall
      return Math.round((Math.hypot(x, y) < 8 ? 60 + 175 * Number(x * y > 0) : panel) + 6 * (random() - 0.5))
    })
    return { x: 0, y: 0, width: 120, height: 120, data }
  }
  const place = { x: 60, y: 60 }
  const follower = new PointFollower({ trackSize: 40, confidence: 0.55, quality: 'high' }, scene(0), place)
  const errors = Array.from({ length: 40 }, (_, index) => vectorDistance(follower.follow(scene(index + 1)), place))
  expect(Math.max(...errors)).toBeLessThan(1.5)
})

it.each([0, 0.55])('takes every match only at confidence %f, while a film fades to black', (confidence) => {
  const random = seededRandom(1)
  const faded = (frame: number) => {
    const { patch, point } = turningShape(screenCorner, frame, random, 0)
    // The noise is added after the fading and keeps its strength. On the last frame a brightness
    // of 220 is down to about 7, with noise of up to 4 either way.
    const data = patch.data.map((value) => Math.round((value * (31 - frame)) / 31 + 8 * (random() - 0.5)))
    return { patch: { ...patch, data }, point }
  }
  const first = faded(0)
  const follower = new PointFollower({ trackSize: 40, confidence, quality: 'high' }, first.patch, first.point)
  const lost = Array.from({ length: 30 }, (_, index) => follower.follow(faded(index + 1).patch)).filter(({ ok }) => !ok)
  // At confidence 0 no frame may be lost; at 0.55 at least one must be, as the picture sinks into
  // the noise.
  expect(lost.length > 0).toBe(confidence > 0)
})

it('waits for a small target behind a passing finger, instead of going on with a part of the wall', () => {
  const random = seededRandom(7)
  const target = (frame: number) => {
    const point = { x: 38.3 + 0.6 * frame, y: 50.2 + 8 * Math.sin(frame / 12) }
    const data = new Float64Array(100 * 100).map((_, at) => {
      const [column, row] = [(at % 100) + 0.5, Math.floor(at / 100) + 0.5]
      const [x, y] = [column - point.x, row - point.y]
      // Two opposite quarters of the disc are bright, and the other two let the drifting wall
      // through.
      const field = Math.hypot(x, y) < 10 ? Number(x * y > 0) : 0
      const wall = 90 + 35 * Math.sin((column + 1.5 * frame) / 5) * Math.cos(row / 7)
      // The finger comes from the right by 5 a frame and touches the disc on frames 21 to 26. By
      // frame 30 it is well past, so the last check asks that the target was found again.
      const finger = softStep(7 - Math.abs(column - 170 + 5 * frame))
      const light = finger * 150 + (1 - finger) * (field * 215 + (1 - field) * wall)
      return Math.round(light + 4 * (random() - 0.5))
    })
    return { patch: { x: 0, y: 0, width: 100, height: 100, data }, point }
  }
  const first = target(0)
  const follower = new PointFollower({ trackSize: 12, confidence: 0.55, quality: 'high' }, first.patch, first.point)
  const found = Array.from({ length: 30 }, (_, index) => {
    const { patch, point } = target(index + 1)
    const { ok, ...position } = follower.follow(patch)
    return ok ? vectorDistance(position, point) : null
  })
  expect(Math.max(...found.map((error) => error ?? 0))).toBeLessThan(1.5)
  expect(found.at(-1)).toBeLessThan(1)
})

it('does not slide along an edge whose ends are further away', () => {
  const random = seededRandom(1)
  const edge = (shift: number): GrayPatch => {
    const data = new Float64Array(140 * 140).map((_, at) => {
      const [x, y] = [(at % 140) + 0.5 - 50 - shift, Math.floor(at / 140) + 0.5 - 70]
      // The edge runs level through the point and ends 20 pixels to either side. Near the point, a
      // shift along it changes nothing but noise, so only the ends tell how far it moved.
      return Math.round(60 + 120 * softStep(20 - Math.abs(x)) * softStep(y) + 8 * (random() - 0.5))
    })
    return { x: 0, y: 0, width: 140, height: 140, data }
  }
  const follower = new PointFollower({ trackSize: 60, confidence: 0.55, quality: 'high' }, edge(0), { x: 50, y: 70 })
  const errors = Array.from({ length: 30 }, (_, index) => {
    const { x, y } = follower.follow(edge(1.3 * (index + 1)))
    return Math.hypot(x - 51.3 - 1.3 * index, y - 70)
  })
  // Less than a quarter of one frame's motion of 1.3, so even a slow slide adds up to a failure.
  expect(Math.max(...errors)).toBeLessThan(0.3)
})
