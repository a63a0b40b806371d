import { expect, it } from 'vitest'
import { runStepsSync } from '../../base/cooperative-tasks.ts'
import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import { cameraLayerView } from '../../document/layers/layer-matrices.ts'
import { setLayer3D } from '../../document/layers/three-d-values.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { CameraProps, Layer } from '../../document/records/layer-types.ts'
import type { PropertyValue } from '../../document/records/value-types.ts'
import { applyCameraData } from './apply-camera-data.ts'
import { bakeCameraData } from './bake-camera-data.ts'
import { cameraDataFileName, readCameraData } from './camera-file.ts'

const emptyComp = () => createComposition({ width: 640, height: 360, fps: 30, duration: 2 })
const lensOf = ({ props }: Layer) => (props as { camera: CameraProps }).camera
const bake = (comp: Composition) => JSON.stringify(runStepsSync(bakeCameraData(comp)))
const ramp = <Value extends PropertyValue>(from: Value, to: Value) => ({
  value: from,
  keyframes: [from, to].map((value, index) => ({ id: `k${index}`, time: index * 2, value, easing: 'linear' as const })),
})

/** A tilted camera that swings more than half round a null, and a mirrored flat null. */
function orbit(projection: CameraProps['projection']): Composition {
  const comp = emptyComp()
  const camera = createLayer('camera', comp)
  const [rig, mark] = ['Rig', 'Mark'].map((name) => createLayer('shape', comp, { name, nullLayer: true })) as [
    Layer,
    Layer,
  ]
  setLayer3D(rig, true)
  rig.transform.yRotation = ramp(0, 250)
  Object.assign(mark.transform, { anchor: staticProperty({ x: 20, y: 5 }), scale: staticProperty({ x: -50, y: 200 }) })
  camera.parentId = rig.id
  camera.transform.xRotation = staticProperty(15)
  const lens = { zoom: ramp(500, 900), lensShift: ramp({ x: 0, y: 9 }, { x: 60, y: 9 }), orthoScale: ramp(600, 300) }
  Object.assign(lensOf(camera), { projection, ...lens, focusLayerId: mark.id })
  return { ...comp, layers: [camera, rig, mark] }
}

it.each(['perspective', 'orthographic'] as const)(
  'brings a %s camera and its nulls back as they were',
  (projection) => {
    const [source, target] = [orbit(projection), emptyComp()]
    const written = readCameraData(bake(source))
    expect(written.camera!.frames).toHaveLength(60)
    // The place of the anchor, whatever the anchor is.
    expect(written.nulls[1]!.frames[0]!.matrix.slice(12)).toEqual([320, 180, 0, 1])
    applyCameraData(target, written)
    const [camera, , mark] = target.layers as [Layer, Layer, Layer]
    expect(target.layers.map(({ name }) => name)).toEqual(['Camera', 'Rig', 'Mark'])
    expect([lensOf(camera).focusLayerId, mark.transform.position.keyframes]).toEqual([mark.id, []])
    const near = (numbers: readonly number[]) => numbers.map((value) => expect.closeTo(value, 1) as number)
    const again = readCameraData(bake(target))
    for (const frame of [0, 21, 22, 44, 59]) {
      const [wanted, found] = [source, target].map((comp) => cameraLayerView(comp, comp.layers[0]!, frame / 30))
      expect(found!.view).toEqual(near(wanted!.view))
      expect([found!.centerX, found!.centerY]).toEqual(near([320 + frame, 189]))
      expect(again.camera!.frames[frame]!.zoom).toBeCloseTo(500 + (400 * frame) / 60, 2)
      expect(again.nulls.map(({ frames }) => frames[frame]!.matrix)).toEqual(
        written.nulls.map(({ frames }) => near(frames[frame]!.matrix)),
      )
    }
  },
)

const matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 7, 8, 9, 1]
const file = (fields: object) =>
  JSON.stringify({ format: 'quorvel.camera-bake', version: 1, composition: { fps: 10 }, ...fields })

it('takes a sparse file into the camera that is there', () => {
  const comp = orbit('perspective')
  const camera = comp.layers[0]!
  camera.transform.opacity = staticProperty(40)
  const frames = [5, 0, 10].map((frame) => ({ frame, matrix, zoom: 700, blades: frame < 10 ? 5.2 : 8 }))
  applyCameraData(comp, readCameraData(file({ camera: { frames }, nulls: [{ inPoint: 1, outPoint: 1, frames }] })))
  expect(lensOf(camera)).not.toHaveProperty('lensShift')
  expect(comp.layers.slice(0, 2)).toMatchObject([
    {
      id: camera.id,
      parentId: null,
      transform: { opacity: { value: 40 }, position: { value: { z: 9 }, keyframes: [] } },
    },
    { name: 'Null', threeD: true, inPoint: 1, outPoint: 2 },
  ])
  expect(lensOf(camera)).toMatchObject({ focusLayerId: null, fStop: { value: 2.8 } })
  expect(lensOf(camera).blades.keyframes).toMatchObject([
    { time: 0, value: 5, easing: 'hold' },
    { time: 1, value: 8, easing: 'hold' },
  ])
})

it.each([
  ['{', 'not valid JSON'],
  ['null', 'not a Quorvel camera data file'],
  [file({ version: '1' }), 'Unsupported camera data version 1.'],
  [file({ composition: { fps: 0 } }), 'no valid frame rate'],
  [file({ camera: {} }), 'The camera has no frames.'],
  [file({ camera: { frames: [{ matrix, zoom: 1 }] } }), 'camera data contains an invalid frame'],
  [file({ nulls: [{ name: 'A', frames: [{ time: 0, matrix: [1] }] }] }), 'Null "A" contains an invalid frame.'],
  [file({ nulls: 3 }), 'no camera and no nulls'],
])('refuses %s', (text, message) => {
  expect(() => readCameraData(text)).toThrow(message)
})

it('names the file after the composition', () => {
  expect([' Shot 1/b ', '日本'].map(cameraDataFileName)).toEqual(['Shot-1-b.qvelcam.json', 'camera.qvelcam.json'])
})
