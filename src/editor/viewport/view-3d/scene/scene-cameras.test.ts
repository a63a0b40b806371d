/*
 * Projects one point twice, through the layer's own camera and through the scene camera made from
 * it, and expects both to agree once the composition's framing on the canvas is applied.
 */
import { expect, it } from 'vitest'
import { projectLayerPoint } from '../../../../document/geometry/camera-projection.ts'
import { IDENTITY_MAT4 } from '../../../../document/geometry/matrix-math.ts'
import { createComposition, createLayer, staticProperty } from '../../../../document/layers/layer-factory.ts'
import { cameraLayerView } from '../../../../document/layers/layer-matrices.ts'
import { cameraViewOf, flatViewOf, framingScale, SceneCameras } from './scene-cameras.ts'
import { cameraPoseInScene } from './scene-space.ts'

it.each(['perspective', 'orthographic'] as const)('shows what a %s camera with a shifted lens sees', (projection) => {
  const comp = createComposition({ width: 640, height: 360 })
  const layer = createLayer('camera', comp)
  if (layer.props.type !== 'camera') throw new TypeError(layer.type)
  // An uneven shift, with the rotation below, lets a swapped axis or sign show.
  Object.assign(layer.props.camera, { projection, lensShift: staticProperty({ x: 90, y: -40 }) })
  layer.transform.yRotation = staticProperty(20)
  const canvas = { width: 1000, height: 700 }
  const framing = { zoom: 1.3, pan: { x: 15, y: 25 } }
  const scale = framingScale(canvas, comp, framing)
  // Where a composition point lands: 500, 350 is the canvas's middle and 320, 180 the
  // composition's. So x 200 falls 120 times the scale left of 515, give or take half a pixel.
  const onCanvas = (x: number, y: number) => ({
    x: expect.closeTo(500 + 15 + (x - 320) * scale, 0) as number,
    y: expect.closeTo(350 + 25 + (y - 180) * scale, 0) as number,
  })
  const seen = cameraLayerView(comp, layer, 0)
  const through = new SceneCameras().through(cameraPoseInScene(comp, seen)!, canvas, comp, framing)
  const view = cameraViewOf(through, canvas, comp)
  const point = { x: 200, y: 300, z: 50 }
  const { x, y } = projectLayerPoint(IDENTITY_MAT4, seen, point)!
  expect(projectLayerPoint(IDENTITY_MAT4, view, point)).toMatchObject(onCanvas(x, y))
  // 2D layers lie in the frame whatever the camera does.
  const flat = flatViewOf(view, canvas, comp, framing)
  // The expected place comes straight from the framing, without the camera's projection.
  expect(projectLayerPoint(IDENTITY_MAT4, flat, { x: 200, y: 300 })).toMatchObject(onCanvas(200, 300))
})
