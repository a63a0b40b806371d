import { expect, it } from 'vitest'
import { createProject, staticProperty } from '../document/layers/layer-factory.ts'
import { RenderEngine } from '../render/compositor/engine/render-engine.ts'
import { managedColors } from '../render/testing/managed-colors.ts'
import { passBench } from '../render/testing/pass-bench.ts'
import { box, inSpace, lensCamera, renderScene, scene, transformed } from '../render/testing/scene-bench.ts'
import { renderLayerAlpha, sampleCompositionColor } from './composition-pixels.ts'

const size = { width: 64, height: 48 }
const color = { r: 1, g: 1, b: 1, a: 1 }

it.each([false, true])('draws a layer alone where the camera shows it, with solo %s on that', async (solo) => {
  const position = staticProperty({ x: 44, y: 20, z: -120 })
  const camera = transformed(lensCamera(size, { depthOfField: false }), { position })
  const layer = inSpace(box(size, { at: { x: 20, y: 14 }, size: { x: 24, y: 20 }, color }), { yRotation: 40 })
  const seen = await renderScene(scene(64, 48, [camera, layer]), { width: 128, height: 96, mode: 'export' })
  const comp = scene(64, 48, [{ ...camera, solo }, layer, box(size, { size: { x: 64, y: 48 }, color })])
  const { gl } = passBench()
  const source = { engine: new RenderEngine(gl), gl, project: { ...createProject(), compositions: [comp] } }
  const { alpha } = (await renderLayerAlpha(source, layer.id, 0, comp.id))!
  expect(alpha.includes(1)).toBe(true)
  expect(alpha.filter((value, index) => value > 0.5 !== seen.data[index * 4 + 3]! > 0.5)).toHaveLength(0)
})

it('picks the color that was typed, whatever the view makes of it', async () => {
  const { gl } = passBench()
  const engine = new RenderEngine(gl)
  engine.colorManagement = await managedColors(/^ACES/)
  for (const typed of [
    { r: 0.894, g: 0.341, b: 0.18 },
    { r: 1, g: 1, b: 1 },
    { r: 0.02, g: 0.1, b: 0.04 },
  ]) {
    const comp = scene(64, 48, [box(size, { size: { x: 64, y: 48 }, color: { ...typed, a: 1 } })])
    const project = { ...createProject(), compositions: [comp], activeCompId: comp.id }
    const picked = await sampleCompositionColor({ engine, gl, project }, 0, 1, 0.5, 0.5)
    for (const channel of ['r', 'g', 'b'] as const) expect(picked![channel]).toBeCloseTo(typed[channel], 2)
  }
  engine.destroy()
})
