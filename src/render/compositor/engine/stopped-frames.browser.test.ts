import { afterAll, describe, expect, it, vi } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { evaluatedProject } from '../../../document/evaluation/evaluation-context.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { effect, replacePasses } from '../../testing/layer-effects.ts'
import { passBench } from '../../testing/pass-bench.ts'
import { box, frameSteps, inSpace, lensCamera, nested, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from './create-engine-context.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const whole = { size: { x: 8, y: 8 }, color: red }
const part = { at: { x: 2, y: 2 }, size: { x: 3, y: 3 }, color: red, opacity: 50 }

const child = scene(8, 8, [box(size, part), box(size, whole)])
const grandparent = scene(8, 8, [nested(size, child), box(size, part)])

const ghosts = effect('ghosts')
/** Reads a map, fetches pixels from beyond the frame, and ends at the content. */
const distorting = [effect('lens-distortion', { mapLayer: 'map' }), effect('fractal-noise'), effect('invert')]
const map = box(size, { ...part, id: 'map', visible: false, effects: [effect('invert')] })
const blurred = { motionBlur: { enabled: true, shutterAngle: 360, shutterPhase: 0, samples: 2 } }
const position = {
  value: { x: 0, y: 0 },
  keyframes: [
    { id: 'a', time: -1, value: { x: 0, y: 0 }, easing: 'linear' as const },
    { id: 'b', time: 1, value: { x: 8, y: 8 }, easing: 'linear' as const },
  ],
}
const moving = (layer: Layer): Layer => ({ ...layer, motionBlur: true, transform: { ...layer.transform, position } })

afterAll(
  replacePasses({
    'lens-distortion': [{ main: 'fragColor = texture(uTex1, vec2(0.5));', mapLayerParam: 'mapLayer' }],
    'fractal-noise': [{ main: 'fragColor = vec4(1.0);' }],
  }),
)

/** Every way in which layers are drawn within each other. */
const scenes: Record<string, Layer[]> = {
  'layers over each other': [box(size, part), box(size, whole), box(size, { ...part, blendMode: 'multiply' })],
  'a matte': [box(size, { ...part, id: 'matte', visible: false }), box(size, { ...whole, matteLayerId: 'matte' })],
  'nested compositions': [nested(size, grandparent), box(size, part)],
  'collapsed compositions': [nested(size, grandparent, { continuousRaster: true }), box(size, part)],
  'an adjustment layer with echoes': [
    box(size, { ...part, adjustment: true, effects: [ghosts] }),
    box(size, { ...part, id: 'matte', visible: false }),
    box(size, { ...whole, matteLayerId: 'matte' }),
    nested(size, child),
  ],
  'a collapsed composition as a matte': [
    nested(size, grandparent, { id: 'matte', continuousRaster: true, visible: false }),
    box(size, { ...whole, matteLayerId: 'matte' }),
  ],
  'effects that reach beyond it and read a map': [box(size, { ...part, effects: distorting }), map, box(size, whole)],
  'motion blur': [
    moving(box(size, { ...part, effects: distorting })),
    map,
    moving(box(size, { ...part, adjustment: true, effects: [effect('invert')] })),
    moving(nested(size, child)),
  ],
  'layers in space that cut through each other, out of focus': [
    lensCamera(size, { focusDistance: staticProperty(30), fStop: staticProperty(0.1) }),
    inSpace(box(size, { ...whole, effects: distorting }), { yRotation: 60 }),
    inSpace(box(size, whole), { yRotation: -30 }),
    inSpace(nested(size, child), { yRotation: 20 }),
    inSpace(moving(box(size, part)), { z: 4 }),
    map,
  ],
  'echoes with motion blur': [moving(box(size, { ...part, effects: [...distorting, ghosts, effect('invert')] })), map],
}

const engine = createEngineContext(passBench().gl)
let topScope = engine.scope

function frameOf(comp: Composition) {
  const steps = frameSteps(engine, comp, { compositions: [comp, grandparent, child] })
  topScope = engine.scope
  return steps
}

/** Runs some steps of the frame and ends it there. Answers whether it had finished before. */
function stopAfter(comp: Composition, count: number): boolean {
  const steps = frameOf(comp)
  for (let step = 0; step < count; step++) {
    const result = steps.next()
    if (!result.done) continue
    engine.targets.release(result.value)
    return true
  }
  steps.return(null as never)
  return false
}

/** Draws the frame and lets its nth pass fail. Answers how many passes there were. */
function failInPass(comp: Composition, failing: number): number {
  let passes = 0
  const draw = vi.spyOn(engine.gl, 'drawArrays').mockImplementation(() => {
    if (++passes === failing) throw new Error('Lost in a pass')
  })
  try {
    engine.targets.release(runStepsSync(frameOf(comp)))
  } catch (error) {
    if (passes !== failing) throw error
  } finally {
    draw.mockRestore()
  }
  return passes
}

describe.each(Object.entries(scenes))('a frame with %s', (_name, layers) => {
  const comp = scene(8, 8, layers, blurred)
  const context = { ...evaluatedProject }
  // The scope is compared by identity: it is never changed, only replaced for a while.
  const state = () => ({
    used: engine.targets.usedCount,
    hasOwnScope: engine.scope === topScope,
    context: { ...evaluatedProject },
  })
  const untouched = { used: 0, hasOwnScope: true, context }

  it('loses no target and changes nothing when it is stopped at any step', () => {
    let stop = 0
    for (let isDone = false; !isDone; stop++) {
      isDone = stopAfter(comp, stop)
      expect({ stop, ...state() }).toEqual({ stop, ...untouched })
    }
    expect(stop).toBeGreaterThan(layers.length)
  })

  it('nor when any of its passes fails', () => {
    const passCount = failInPass(comp, Infinity)
    expect(passCount).toBeGreaterThan(0)
    for (let failing = 1; failing <= passCount; failing++) {
      expect(failInPass(comp, failing)).toBe(failing)
      expect({ failing, ...state() }).toEqual({ failing, ...untouched })
    }
  })
})
