import { clamp } from '../../base/clamp.ts'
import { generateId } from '../../base/ids.ts'
import { decomposeRotationScale, mat4ToEulerXYZ } from '../../document/geometry/matrix-math.ts'
import { vectorToArray } from '../../document/geometry/vectors.ts'
import { createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import { setLayer3D } from '../../document/layers/three-d-values.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { CameraProps, Layer, Transform } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import { isCameraLayer } from '../../document/records/three-d-switch.ts'
import type { Vec3, Vector } from '../../document/records/value-types.ts'
import {
  roundTo,
  type CameraData,
  type CameraSample,
  type CameraTrack,
  type MatrixSample,
  type NullTrack,
} from './camera-file.ts'

const SAME_WITHIN = 1e-6

/** Adds the nulls and gives the composition's camera, or a new one, the file's move. Changes `comp` in place. */
export function applyCameraData(comp: Composition, { camera: track, nulls }: CameraData): void {
  const layers = nulls.map((each) => createNull(comp, each))
  if (track) {
    if (!comp.layers.some(isCameraLayer)) comp.layers.unshift(createLayer('camera', comp, { name: track.name }))
    const focus = layers.find((_, index) => track.focusObjectId !== null && nulls[index]!.id === track.focusObjectId)
    moveCamera(comp.layers.find(isCameraLayer)!, track, focus?.id ?? null)
  }
  comp.layers.splice(comp.layers.findIndex(isCameraLayer) + 1, 0, ...layers)
}

function createNull(comp: Composition, { name, frames, inPoint = 0, outPoint = comp.duration }: NullTrack): Layer {
  const layer = createLayer('shape', comp, { name, nullLayer: true })
  setLayer3D(layer, true)
  layer.transform = transformFromMatrixSamples(frames, true)
  // One that begins after the composition's end keeps a frame, or it could not be taken hold of.
  layer.inPoint = clamp(inPoint, 0, Math.max(0, comp.duration - 1 / comp.fps))
  layer.outPoint = outPoint > layer.inPoint ? Math.min(outPoint, comp.duration) : comp.duration
  return layer
}

function moveCamera(layer: Layer, track: CameraTrack, focusLayerId: string | null) {
  layer.transform = { ...transformFromMatrixSamples(track.frames, false), opacity: layer.transform.opacity }
  layer.parentId = null
  delete layer.parentTrackerId
  delete layer.parentTrackerId2
  delete layer.parentTrackerMode
  if (layer.props.type !== 'camera') return
  const { lensShift: _old, ...camera } = layer.props.camera
  layer.props.camera = { ...camera, ...lensOf(track, camera), focusLayerId }
}

function lensOf({ frames, projection, depthOfField }: CameraTrack, current: CameraProps): Partial<CameraProps> {
  const keyed = <Value extends number | Vector>(read: (frame: CameraSample) => Value, isHeld = false) =>
    keyframesFromSamples(
      frames.map((frame) => ({ time: frame.time, value: read(frame) })),
      isHeld,
    )
  return {
    projection,
    depthOfField,
    zoom: keyed(({ zoom }) => zoom),
    ...(frames.some(({ lensShiftX, lensShiftY }) => lensShiftX || lensShiftY) && {
      lensShift: keyed(({ lensShiftX: x = 0, lensShiftY: y = 0 }) => ({ x, y })),
    }),
    ...(projection === 'orthographic' && {
      orthoScale: keyed(({ orthoScale = 0 }) => (orthoScale > 0 ? orthoScale : current.orthoScale.value)),
    }),
    focusDistance: keyed(({ focusDistance = current.focusDistance.value }) => focusDistance),
    fStop: keyed(({ fStop = current.fStop.value }) => fStop),
    blades: keyed(({ blades = 0 }) => Math.round(blades), true),
    apertureRotation: keyed(({ apertureRotation = 0 }) => apertureRotation),
    apertureRatio: keyed(({ apertureRatio = 1 }) => apertureRatio),
  }
}

function transformFromMatrixSamples(samples: readonly MatrixSample[], hasScale: boolean): Transform {
  const poses = samples.map((sample) => ({ ...sample, ...decomposeRotationScale(sample.matrix) }))
  const keyed = (read: (pose: (typeof poses)[number]) => Vec3, factor = 1) =>
    keyframesFromSamples(
      poses.map((pose) => {
        const { x, y, z } = read(pose)
        const value = { x: roundTo(x * factor, 4), y: roundTo(y * factor, 4), z: roundTo(z * factor, 4) }
        return { time: pose.time, value }
      }),
    )
  return {
    position: keyed(({ matrix }) => ({ x: matrix[12], y: matrix[13], z: matrix[14] })),
    orientation: keyed(({ rotation }) => mat4ToEulerXYZ(rotation)),
    scale: hasScale ? keyed(({ scale }) => scale, 100) : staticProperty({ x: 100, y: 100, z: 100 }),
    anchor: staticProperty({ x: 0, y: 0, z: 0 }),
    rotation: staticProperty(0),
    xRotation: staticProperty(0),
    yRotation: staticProperty(0),
    opacity: staticProperty(100),
  }
}

function isSameSample(a: number | Vector, b: number | Vector): boolean {
  const [first, second] = [a, b].map((value) => (typeof value === 'number' ? [value] : vectorToArray(value)))
  return first!.every((value, index) => Math.abs(value - second![index]!) <= SAME_WITHIN)
}

/** Static when nothing changes. A held property only gets keys where it steps. */
function keyframesFromSamples<Value extends number | Vector>(
  samples: readonly { time: number; value: Value }[],
  isHeld = false,
): AnimatedProperty<Value> {
  const first = samples[0]!.value
  const isStill = samples.every(({ value }) => isSameSample(value, first))
  const kept = samples.filter(
    ({ value }, index) => !isHeld || index === 0 || !isSameSample(value, samples[index - 1]!.value),
  )
  return {
    value: first,
    keyframes: isStill
      ? []
      : kept.map((sample) => ({ id: generateId('kf'), ...sample, easing: isHeld ? 'hold' : 'linear' })),
    ...(isHeld && { holdOnly: true }),
  }
}
