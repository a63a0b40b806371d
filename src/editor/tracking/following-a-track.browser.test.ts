import { beforeAll, describe, expect, it, vi } from 'vitest'
import { defaultEffectParams } from '../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../document/effects/effect-registry.ts'
import { autoAssignCorners } from '../../document/geometry/corner-pin-trackers.ts'
import { staticProperty } from '../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import { videoTrackers } from '../../document/records/property-paths.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { film } from '../../render/testing/film-bench.ts'
import { box, ramp, renderStrip, scene, transformed } from '../../render/testing/scene-bench.ts'
import { renderFilm } from '../state/testing/camera-track-trial.ts'
import { actions, activeComp, layerNamed, openTestComp } from '../state/testing/test-store.ts'
import { trackPoints } from './session/point-pass.ts'
import { TrackingSession } from './session/tracking-session.ts'
import { isReady } from './session/tracking-state.ts'

// A green card is filmed, imported and tracked at its corners. What follows the track is judged on rendered pixels.

const CLIP = { width: 320, height: 180, fps: 30000 / 1001, frames: 30 }
const STAGE = { width: 256, height: 160, fps: 24, duration: 3 }
const CARD = { x: 100, y: 60 }
const SECONDS = CLIP.frames / CLIP.fps
const GREEN = { r: 0, g: 1, b: 0, a: 1 }
/** The card's motion in the clip: about three pixels a frame, so that a frame too early or too late shows. */
const MOTION = {
  position: ramp({ x: 115, y: 80 }, { x: 205, y: 100 }, SECONDS),
  rotation: ramp(0, 6, SECONDS),
  scale: ramp({ x: 100, y: 100 }, { x: 115, y: 115 }, SECONDS),
}
/** The layer shows its clip smaller and beside the middle. */
const FRAMING = { position: staticProperty({ x: 135, y: 75 }), scale: staticProperty({ x: 80, y: 80 }) }

/** Pixels. The soft edges of the film alone make about half of it. */
const MAX_SLIP = 0.6

let clip: Asset

beforeAll(async () => {
  installEffectCatalogue()
  const card = transformed(box(CLIP, { size: CARD, color: GREEN }), MOTION)
  const settings = { fps: CLIP.fps, duration: SECONDS, bgColor: { r: 0, g: 0, b: 0, a: 1 } }
  clip = await renderFilm(scene(CLIP.width, CLIP.height, [card], settings), [])
})

/** In pixels of the clip, where a user would put the trackers. */
function cornersAt(frame: number): Vec2[] {
  const share = frame / CLIP.frames
  const [angle, scale] = [(6 * share * Math.PI) / 180, 1 + 0.15 * share]
  return [-1, 1].flatMap((down) =>
    [-1, 1].map((right) => {
      const [x, y] = [(right * scale * CARD.x) / 2, (down * scale * CARD.y) / 2]
      return {
        x: 115 + 90 * share + x * Math.cos(angle) - y * Math.sin(angle),
        y: 80 + 20 * share + x * Math.sin(angle) + y * Math.cos(angle),
      }
    }),
  )
}

/** As in the window: from the frame under the playhead to both ends of what the layer shows. */
async function trackCorners() {
  const session = new TrackingSession('clip')
  const endings = [session.open(), session.openSource(clip.objectUrl!, undefined, clip.fps!)]
  await vi.waitUntil(() => isReady(session.state))
  const { frame } = session.state
  for (const corner of cornersAt(frame)) actions.placeTrackerAtFrame('clip', actions.addTracker('clip'), frame, corner)
  await trackPoints(session, Infinity)
  session.goToFrame(frame)
  await trackPoints(session, -Infinity)
  for (const end of endings) end()
}

/** How green each pixel is, on every third frame of the clip's layer, with only one layer to be seen. */
async function coverageOf(layerId: string): Promise<Float32Array[]> {
  const comp = activeComp()
  const { inPoint, outPoint } = layerNamed('clip')
  const layers = comp.layers.map((layer) => ({ ...layer, visible: layer.id === layerId }))
  const jobs = Array.from({ length: Math.floor(((outPoint - inPoint) * STAGE.fps) / 3) }, (_, index) => ({
    comp: { ...comp, layers, bgColor: { r: 0, g: 0, b: 0, a: 1 } },
    assets: [clip],
    time: inPoint + (3 * index) / STAGE.fps,
    mode: 'export' as const,
  }))
  const { data } = await renderStrip(jobs, STAGE)
  const pixels = STAGE.width * STAGE.height
  return jobs.map((_, index) => new Float32Array(pixels).map((_, at) => data[4 * (index * pixels + at) + 1]!))
}

/** Pixels by which the outline of one card lies beside that of the other, on average, on the worst frame. */
function worstSlip(cards: readonly Float32Array[], others: readonly Float32Array[]): number {
  const outline = 2 * 0.8 * (CARD.x + CARD.y)
  const apart = (card: Float32Array, index: number) =>
    card.reduce((sum, green, at) => sum + Math.abs(green - others[index]![at]!), 0)
  return Math.max(...cards.map(apart)) / outline
}

function stabilize() {
  const [first, , , last] = videoTrackers(layerNamed('clip'))
  const ids = { positionTrackerId: first!.id, rotationTrackerId: last!.id, scaleTrackerId: last!.id }
  actions.setStabilization('clip', { enabled: true, type: 'position-rotation-scale', ...ids })
}

describe.each([
  { timing: 'as imported', trim: 0, start: 0 },
  { timing: 'trimmed and moved in time', trim: 7 / 24, start: 29 / 24 },
])('footage $timing', ({ trim, start }) => {
  const PLAYHEAD = 12 / 24
  let tracked: Composition

  beforeAll(async () => {
    const footage = transformed(film(STAGE, clip.id, { id: 'clip', outPoint: SECONDS }), FRAMING)
    // Lies on the card as the clip shows it under the playhead.
    const [first, , , last] = cornersAt(Math.floor(PLAYHEAD * CLIP.fps))
    const shown = (from: number, to: number, middle: number) => 0.8 * ((from + to) / 2 - middle)
    const cover = transformed(box(STAGE, { id: 'cover', size: CARD, color: GREEN }), {
      position: staticProperty({ x: 135 + shown(first!.x, last!.x, 160), y: 75 + shown(first!.y, last!.y, 90) }),
      rotation: staticProperty(2.8),
      scale: staticProperty({ x: 85.6, y: 85.6 }),
    })
    const poster = transformed(
      box(STAGE, { id: 'poster', at: { x: 10, y: 110 }, size: { x: 30, y: 40 }, color: GREEN }),
      { rotation: ramp(20, 60, 3), scale: staticProperty({ x: 130, y: 90 }) },
    )
    openTestComp([poster, cover, footage], STAGE)
    actions.addAsset(clip)
    actions.trimLayersToTime(['clip'], 'in', trim)
    actions.setTime(PLAYHEAD)
    await trackCorners()
    actions.moveLayersInTime([{ id: 'clip', targetIn: start }])
    tracked = activeComp()
  })

  function openTracked() {
    openTestComp(tracked.layers, STAGE)
    actions.setTime(PLAYHEAD - trim + start)
  }

  it('carries an attached layer, and stands still under it when stabilised', async () => {
    openTracked()
    const [first, , , last] = videoTrackers(layerNamed('clip'))
    const unattached = await coverageOf('cover')
    const mode = 'position-rotation-scale'
    actions.setLayerParentTracker('cover', 'clip', { trackerId: first!.id, mode, secondaryTrackerId: last!.id })
    const moving = await coverageOf('clip')
    expect(worstSlip(moving, unattached)).toBeGreaterThan(5)
    expect(worstSlip(moving, await coverageOf('cover'))).toBeLessThan(MAX_SLIP)

    stabilize()
    const steady = await coverageOf('clip')
    expect(
      worstSlip(
        steady,
        steady.map(() => moving[0]!),
      ),
    ).toBeLessThan(MAX_SLIP)
    expect(worstSlip(steady, await coverageOf('cover'))).toBeLessThan(MAX_SLIP)
  })

  it('holds a pinned layer by its corners, stabilised or not', async () => {
    openTracked()
    actions.addEffect('poster', 'corner-pin', defaultEffectParams(EffectRegistry.get('corner-pin')!))
    const pin = layerNamed('poster').effects[0]!.id
    actions.setCornerPinMode('poster', pin, 'tracker')
    actions.setCornerPinTrackerLayer('poster', pin, 'clip')
    actions.applyCornerPinMapping('poster', pin, autoAssignCorners(layerNamed('clip'))!)
    expect(worstSlip(await coverageOf('clip'), await coverageOf('poster'))).toBeLessThan(MAX_SLIP)
    stabilize()
    expect(worstSlip(await coverageOf('clip'), await coverageOf('poster'))).toBeLessThan(MAX_SLIP)
  })
})
