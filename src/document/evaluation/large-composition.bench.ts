import { bench, describe } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../layers/layer-factory.ts'
import { evaluateCompFrame, evaluateLayerRenderState } from '../layers/layer-render-state.ts'
import { installSpatialEvaluation } from '../layers/spatial-evaluation.ts'
import type { Layer, LayerType } from '../records/layer-types.ts'
import type { AnimatedProperty, Keyframe, Modifier } from '../records/property-types.ts'
import type { PropertyValue, Vector } from '../records/value-types.ts'
import { setEvaluationCompositions } from './evaluation-context.ts'

const LAYERS = 300
const KEYS_PER_LAYER = 500
const DURATION = 100
const TYPES: LayerType[] = ['shape', 'solid', 'shape', 'text', 'image']

const comp = createComposition({ duration: DURATION, fps: 25 })

/** Eased keys, spread over the whole composition. */
function animated<T extends PropertyValue>(count: number, valueAt: (index: number) => T): AnimatedProperty<T> {
  const keyframes = Array.from({ length: count }, (_, i): Keyframe<T> => {
    const time = (i * DURATION) / count
    return {
      id: `kf_${i}`,
      time,
      value: valueAt(i),
      easing: 'bezier',
      outHandle: { x: 0.4, y: 0 },
      inHandle: { x: 0.6, y: 1 },
    }
  })
  return { value: valueAt(0), keyframes }
}

function modifiersOf(index: number): Modifier[] | undefined {
  const number = staticProperty
  switch (index % 6) {
    case 1:
      return [
        {
          id: `w${index}`,
          type: 'wiggle',
          axis: 'unlinked',
          frequency: number(2),
          amplitude: number(20),
          phase: number(0),
        },
      ]
    case 2:
      return [
        {
          id: `p${index}`,
          type: 'parent',
          source: { layerId: `layer_${index - 1}`, path: 'transform.position' },
          axis: 'linked',
          multiplier: number(1),
          multiplierY: number(1),
          shift: number(5),
          shiftY: number(5),
        },
      ]
    case 3:
      return [{ id: `b${index}`, type: 'bounce', amplitude: number(10), decay: number(4), maxBounces: number(5) }]
    case 4:
      return [{ id: `t${index}`, type: 'time', axis: 'linked', multiplier: number(3), multiplierY: number(0) }]
    default:
      return undefined
  }
}

/** Every tenth layer stands alone, the others in chains of parents up to nine deep. One in five is 3D. */
function movingLayer(index: number): Layer {
  const threeD = index % 5 === 4
  const layer = createLayer(TYPES[index % TYPES.length]!, comp)
  const point = (i: number): Vector => ({ x: (i * 37) % 1900, y: (i * 91) % 1000, ...(threeD && { z: i % 300 }) })
  const modifiers = modifiersOf(index)
  return {
    ...layer,
    id: `layer_${index}`,
    threeD,
    parentId: index % 10 === 0 ? null : `layer_${index - 1}`,
    transform: {
      ...layer.transform,
      position: { ...animated(KEYS_PER_LAYER * 0.4, point), ...(modifiers && { modifiers }) },
      scale: animated(KEYS_PER_LAYER * 0.2, (i) => ({ x: 80 + (i % 40), y: 80 + (i % 50), ...(threeD && { z: 100 }) })),
      rotation: animated(KEYS_PER_LAYER * 0.2, (i) => (i * 47) % 360),
      opacity: animated(KEYS_PER_LAYER * 0.2, (i) => (i * 31) % 100),
    },
  }
}

// Copied as on the way to the preview's thread: records put together piece by piece are slower to read in Node.
comp.layers = structuredClone(Array.from({ length: LAYERS }, (_, index) => movingLayer(index)))
setEvaluationCompositions([comp])
installSpatialEvaluation()

let frame = 0
const nextTime = () => (frame = (frame + 1) % (DURATION * comp.fps)) / comp.fps

describe('300 layers with 150,000 keyframes, modifiers and parents', () => {
  bench('one frame', () => {
    evaluateCompFrame(comp, nextTime())
  })

  bench('one layer at the 16 times of its motion blur', () => {
    const layer = comp.layers[frame % LAYERS]!
    const time = nextTime()
    for (let sample = 0; sample < 16; sample++) evaluateLayerRenderState(comp, layer, time + sample / 800, false, time)
  })
})
