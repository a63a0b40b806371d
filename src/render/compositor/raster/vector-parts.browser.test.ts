/*
 * Renders a finely striped vector image and reads the alpha of one pixel row to tell redrawn
 * stripes from merely enlarged ones. The zoom test goes through a helper that repeats a render
 * until the shared engine reports a complete frame, while the test of a larger render uses frame
 * trials instead.
 */
import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { passBench, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { centered, ramp, renderScene, scene, sharedEngine, transformed } from '../../testing/scene-bench.ts'

const frame = { width: 120, height: 60 }

/** A map of 2000 × 1000 pixels with a border every four of them. */
function map(): Asset {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="2000" height="1000">
    <pattern id="p" width="4" height="4" patternUnits="userSpaceOnUse"><rect width="2" height="4"/></pattern>
    <rect width="2000" height="1000" fill="url(#p)"/></svg>`
  const objectUrl = URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' }))
  return { id: 'map', name: 'map', type: 'image', vector: true, width: 2000, height: 1000, objectUrl }
}

const isBetween = (alpha: number) => alpha > 0.05 && alpha < 0.95

/** Draws again until nothing is on its way any more, as a render does. */
async function drawWhole(layer: Layer, assets: Asset[]): Promise<Picture> {
  const comp = scene(frame.width, frame.height, [layer])
  for (let attempt = 0; attempt < 20; attempt++) {
    const { signal } = new AbortController()
    const picture = await renderScene(comp, { assets, time: 1, mode: 'export', signal })
    // The flag tells of the render just awaited, so it has to be read before another one starts.
    if (!sharedEngine(passBench().gl).frameIncomplete) return picture
  }
  throw new Error('The frame never gets complete.')
}

it('a map that is drawn anew at every size keeps its borders sharp while it is zoomed into', async () => {
  const layer: Layer = { ...centered('image', frame, { assetId: 'map' }), continuousRaster: true }
  const assets = [map()]
  for (const percent of [300, 1000, 2000]) {
    const picture = await drawWhole(transformed(layer, { scale: staticProperty({ x: percent, y: percent }) }), assets)
    const row = Array.from({ length: frame.width }, (_, x) => pixelAt(picture, x, 30)[3]!)
    // A stripe edge comes every 2 drawing pixels, so at 300 % every 6 frame pixels: 120 / 6 = 20
    // edges. Each may blur two pixels, with one edge to spare, which allows 42; at 2000 % only 8.
    const borders = frame.width / (percent / 50)
    expect(row.filter(isBetween).length, `${percent} %`).toBeLessThanOrEqual(2 * (borders + 1))
    expect(Math.max(...row) - Math.min(...row)).toBe(1)
  }
  // With motion blur, a frame shows it in several sizes.
  const zoom = ramp({ x: 100, y: 100 }, { x: 3000, y: 3000 }, 2)
  // No pixels are compared here: the test fails only if the frame is still incomplete after 20
  // attempts.
  await drawWhole({ ...transformed(layer, { scale: zoom }), motionBlur: true }, assets)
})

it('drawings are painted anew for a render that is larger than the composition', async () => {
  const comp = scene(frame.width, frame.height, [centered('image', frame, { assetId: 'map' })])
  const picture = await createFrameTrials()({ comp, assets: [map()], time: 1, width: 2 * frame.width })
  // At double size a stripe is 4 pixels wide, so its edges fall between pixels and no alpha should
  // lie midway.
  const row = Array.from({ length: picture.width }, (_, x) => pixelAt(picture, x, frame.height)[3]!)
  // Of a picture that is only enlarged, every other pixel would be a quarter or three.
  expect(row.filter((alpha) => alpha > 0.2 && alpha < 0.8)).toEqual([])
})
