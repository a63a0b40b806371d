/*
 * Measures edits, drags and undo on a large project in the editor's real store. Loading builds the
 * baked layers, sets the project and adds the subscribers, so each measured change also pays for
 * notifying them. The benches share that one store and its history, and each works on what the
 * ones before it left behind.
 */
import { bench, describe } from 'vitest'
import { createComposition, createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { editorStore } from './editor-store.ts'
import { multiEditTargets } from './multi-edit/multi-edit-targets.ts'
import { setPropertyOnSelection } from './multi-edit/property-edits.ts'
import { beginUndoBatch, endUndoBatch } from './undo-history.ts'

const LAYERS = 300
const KEYS = 500
const DURATION = 100
const comp = createComposition({ duration: DURATION, fps: 25 })

/**
 * Spreads the keyframes evenly from 0 to just before the end: 250 of them lie 0.4 seconds apart.
 */
function keyed<T extends PropertyValue>(count: number, valueAt: (index: number) => T): AnimatedProperty<T> {
  const keyframes = Array.from({ length: count }, (_, index) => ({
    id: `kf_${index}`,
    time: (index * DURATION) / count,
    value: valueAt(index),
    easing: 'linear' as const,
  }))
  return { value: valueAt(0), keyframes }
}

/** As after the bake of a simulation. The last layer has 30,000 keyframes in one property, like a solved camera. */
function bakedLayer(index: number): Layer {
  const layer = createLayer('shape', comp)
  // Half for the position and half for the rotation, 250 each; the last layer's position gets
  // 30,000 instead.
  const count = index === LAYERS - 1 ? 30_000 : KEYS / 2
  const position = keyed(count, (key) => ({ x: key, y: index }))
  return {
    ...layer,
    id: `layer_${index}`,
    transform: { ...layer.transform, position, rotation: keyed(KEYS / 2, Math.sqrt) },
  }
}

// The layers are filled in before `setProject` hands the composition to the store.
comp.layers = Array.from({ length: LAYERS }, (_, index) => bakedLayer(index))
const { setProject, setPropertyValue, selectLayers, undo, redo } = editorStore.getState()
setProject({ ...createProject(), compositions: [comp], activeCompId: comp.id })

/** As many as the panels of a busy editor: each looks at one layer's property. */
const shown: unknown[] = []
for (let index = 0; index < 400; index++) {
  editorStore.subscribe(({ project }) => {
    // With 400 subscribers and 300 layers, the first 100 layers are looked at twice.
    shown[index] = project.compositions[0]?.layers[index % LAYERS]?.transform.position
  })
}

let value = 0
/**
 * The counter never goes back, so each edit writes a value that differs from the last.
 */
const point = () => ({ x: value++, y: 0 })

describe('150,000 keyframes and 400 subscribers', () => {
  bench('an edit of a keyframe, with its undo step', () => {
    // Time 2 is exactly that of the sixth keyframe (5 × 0.4), so an existing one is hit.
    setPropertyValue('layer_7', 'transform.position', point(), 2)
  })

  bench('a new keyframe', () => {
    // The first part lies on a frame, as the baked keyframes do; the added 0.017 seconds puts the
    // time between two frames, away from them. The times repeat after 2500 runs.
    setPropertyValue('layer_8', 'transform.position', point(), (value % 2500) / 25 + 0.017)
  })

  bench('one move of a drag in a property with 30,000 keyframes', () => {
    beginUndoBatch()
    // Time 50 is that of keyframe 15,000, in the middle of the list.
    setPropertyValue(`layer_${LAYERS - 1}`, 'transform.position', point(), 50, { interactive: true })
    endUndoBatch()
  })

  bench('one move of a drag that changes 20 selected layers', () => {
    // Selects only while the layer is edited alone, so later runs measure the edit without the
    // selecting.
    if (multiEditTargets('layer_0').length === 1) selectLayers(comp.layers.slice(0, 20).map(({ id }) => id))
    setPropertyOnSelection('layer_0', 'transform.position', point(), 2, { interactive: true })
  })

  bench('60 undo steps back and forth', () => {
    // Uses the steps that the benches above recorded, so it has to come after them. Going back and
    // forth by the same number ends where it began.
    for (let step = 0; step < 60; step++) undo()
    for (let step = 0; step < 60; step++) redo()
  })
})
