import { bench, describe } from 'vitest'
import { createComposition, createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { diffPlainData } from '../structural-patch.ts'
import { invalidateCacheForChange, keepsPictures } from './cache-invalidation.ts'

// What the editor's thread does for one step of a drag, with 300 layers of 500 keyframes.

const template = createComposition({ duration: 10, fps: 25 })

function layer(index: number): Layer {
  const made = createLayer('shape', template)
  const keyframes = Array.from({ length: 500 }, (_unused, key) => ({
    id: `k${key}`,
    time: key / 50,
    value: key,
    easing: 'linear' as const,
  }))
  return { ...made, id: `layer${index}`, transform: { ...made.transform, rotation: { value: 0, keyframes } } }
}

const comp: Composition = {
  ...template,
  id: 'main',
  layers: Array.from({ length: 300 }, (_unused, index) => layer(index)),
}
const nesting = Array.from({ length: 20 }, (_unused, index) => ({ ...comp, id: `comp${index}` }))
let project: Project = { ...createProject(), compositions: [comp, ...nesting], activeCompId: 'main' }
const cache = { purge() {}, invalidateComp() {}, invalidateFrames() {} }
let step = 0

function drag(): [Project, Project] {
  const previous = project
  const [main, ...others] = project.compositions as [Composition, ...Composition[]]
  const moved = main.layers[150]!
  const opacity = { ...moved.transform.opacity, value: ++step % 100 }
  const layers = main.layers.with(150, { ...moved, transform: { ...moved.transform, opacity } })
  project = { ...project, compositions: [{ ...main, layers }, ...others] }
  return [previous, project]
}

describe('one step of a drag', () => {
  bench('finds the frames that it spoils', () => invalidateCacheForChange(cache, ...drag()))
  bench('is compared with what is shown', () => void keepsPictures(...drag()))
  bench('becomes a patch', () => void diffPlainData(...drag()))
})
