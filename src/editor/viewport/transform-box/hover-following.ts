import { editorStore } from '../../state/editor-store.ts'
import { FrameBatcher } from '../../kit/frame-batcher.ts'
import { compPointOf } from '../overlay-geometry.ts'
import { hoveredLayerStore } from '../../services/viewport-input-state.ts'
import { resizeCursor, rotateCursor } from './box-cursors.ts'
import { currentScene } from '../drawing/box-drag.ts'
import { findGrabbedPart } from './grabbed-part.ts'
import { freeBoxes, layerUnder } from './press.ts'

interface HoverSample {
  surface: SVGSVGElement
  scale: number
  clientX: number
  clientY: number
}

/** Once a frame: the layer under the pointer, and a cursor that tells what a press would do. */
export class HoverFollowing {
  readonly #batcher = new FrameBatcher<HoverSample>({ merge: (_, sample) => sample, apply: (sample) => show(sample) })

  readonly follow = (sample: HoverSample) => this.#batcher.push(sample)

  readonly leave = () => {
    this.#batcher.cancel()
    hoveredLayerStore.set(null)
  }
}

function show({ surface, scale, clientX, clientY }: HoverSample) {
  const scene = currentScene(scale)
  if (!scene) return
  const point = compPointOf(surface, scale, { clientX, clientY })
  const { activeTool, showBoxControls } = editorStore.getState()
  const grabbed = activeTool === 'select' && showBoxControls ? findGrabbedPart(freeBoxes(scene), point, scale) : null
  hoveredLayerStore.set(grabbed ? null : (layerUnder(scene, point)?.id ?? null))
  const cursor = grabbed && (grabbed.part === 'scale' ? resizeCursor : rotateCursor)(grabbed.angle)
  surface.style.cursor = cursor ?? (activeTool === 'anchor' ? 'move' : '')
}
