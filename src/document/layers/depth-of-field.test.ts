import { expect, it } from 'vitest'
import type { CameraProps, Layer } from '../records/layer-types.ts'
import { cameraDepthOfField, cameraFocusLayer, compCameraWithDof, resolveFocusDistance } from './depth-of-field.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'

const empty = createComposition({ width: 1920, height: 1080, fps: 25, duration: 10 })

function camera(changes: Partial<CameraProps>): Layer {
  const layer = createLayer('camera', empty)
  if (layer.props.type !== 'camera') throw new TypeError(layer.type)
  return { ...layer, id: 'camera', props: { type: 'camera', camera: { ...layer.props.camera, ...changes } } }
}

function target(z: number): Layer {
  const layer = createLayer('solid', empty)
  const position = staticProperty({ x: 960, y: 540, z })
  return { ...layer, id: 'target', threeD: true, transform: { ...layer.transform, position } }
}

it('a camera focuses at its distance, or on the anchor point of a layer', () => {
  const free = camera({ depthOfField: true, focusDistance: staticProperty(500) })
  expect(resolveFocusDistance({ ...empty, layers: [free] }, free, 0)).toEqual({ distance: 500, fromObject: false })
  const following = camera({ depthOfField: true, focusLayerId: 'target' })
  const near = { ...empty, layers: [following, target(0)] }
  const far = { ...empty, layers: [following, target(300)] }
  const [first, second] = [near, far].map((comp) => resolveFocusDistance(comp, following, 0))
  expect(first!.fromObject).toBe(true)
  expect(second!.distance - first!.distance).toBeCloseTo(300)
  // The layer was cut, and the later piece stands elsewhere.
  const pieces = [
    { ...target(0), outPoint: 2 },
    { ...target(300), id: 'later', inPoint: 2 },
  ]
  const cut = { ...empty, layers: [following, ...pieces.map((piece) => ({ ...piece, cutGroup: 'cut' }))] }
  expect([1, 2].map((time) => resolveFocusDistance(cut, following, time))).toEqual([first, second])
  const flat = camera({ projection: 'orthographic', focusLayerId: 'target' })
  expect(resolveFocusDistance({ ...empty, layers: [flat, target(0)] }, flat, 0).distance).toBeCloseTo(first!.distance)
  // Behind the camera, and on itself, there is nothing to focus on.
  expect(resolveFocusDistance({ ...empty, layers: [following, target(-1e5)] }, following, 0).distance).toBe(1)
  expect(cameraFocusLayer(near, { ...following, id: 'target' })).toBeNull()
})

it('lens settings stay within what a lens can be, and only cameras that blur have one', () => {
  const odd = camera({
    depthOfField: true,
    fStop: staticProperty(0),
    blades: staticProperty(2),
    apertureRatio: staticProperty(-1),
    focusDistance: staticProperty(NaN),
  })
  const comp = { ...empty, layers: [odd] }
  expect(cameraDepthOfField(comp, odd, 0)).toMatchObject({ fStop: 0.1, blades: 0, ratio: 0.01, focusDistance: 1 })
  expect(compCameraWithDof(comp, 0).dof).toMatchObject({ fStop: 0.1, focusDistance: 1 })
  const withoutLens = [camera({ depthOfField: false }), camera({ depthOfField: true, projection: 'orthographic' })]
  for (const layer of withoutLens) expect(compCameraWithDof({ ...empty, layers: [layer] }, 0).dof).toBeUndefined()
  expect(compCameraWithDof(empty, 0).dof).toBeUndefined()
  expect(cameraDepthOfField(comp, target(0), 0)).toBeNull()
})
