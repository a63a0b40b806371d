import { expect, it } from 'vitest'
import { importMediaFile } from '../../../media/import/import-media.ts'
import { differentPixels, type Picture } from '../../../render/testing/pass-bench.ts'
import { renderScene } from '../../../render/testing/scene-bench.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { convertVectorToPaths } from './convert-drawing.ts'
import { convertLayers } from './convert-layers.ts'

const SIZE = { width: 100, height: 100 }

async function drawnByBrowser(file: Blob): Promise<Picture> {
  const picture = new Image()
  picture.src = URL.createObjectURL(file)
  await picture.decode()
  const context = new OffscreenCanvas(SIZE.width, SIZE.height).getContext('2d')!
  context.fillStyle = '#fff'
  context.fillRect(0, 0, SIZE.width, SIZE.height)
  context.drawImage(picture, 0, 0)
  const { data } = context.getImageData(0, 0, SIZE.width, SIZE.height)
  return { ...SIZE, data: Float32Array.from(data, (byte) => byte / 255) }
}

function drawingOf(shape: string): File {
  const lines = `<g stroke="#06c" stroke-width="16">${shape}</g>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100">${lines}</svg>`
  return new File([svg], 'logo.svg', { type: 'image/svg+xml' })
}

async function addDrawing(file: File): Promise<string> {
  const asset = (await importMediaFile(file))!
  actions.addAsset(asset)
  return actions.addLayer('image', { assetId: asset.id })
}

async function convert(file: File, effectId?: string) {
  openTestComp([], { ...SIZE, bgColor: { r: 1, g: 1, b: 1, a: 1 } })
  const layerId = await addDrawing(file)
  if (effectId) actions.addEffect(layerId, effectId, {})
  await convertVectorToPaths(layerId)
}

it.each([
  ['dashes of rings', '<circle cx="50" cy="50" r="40" fill="none" stroke-dasharray="30 12"/>'],
  [
    'lines that keep their width',
    '<g transform="scale(4)"><path d="M3 3H20V19" vector-effect="non-scaling-stroke"/></g>',
  ],
  ['cut corners', '<path d="M42 95L50 55L58 95" fill="none"/>'],
  ['pointed corners', '<path d="M42 95L50 55L58 95" fill="none" stroke-miterlimit="10"/>'],
  ['bevelled corners', '<path d="M20 90L50 30L80 90" fill="none" stroke-linejoin="bevel"/>'],
  ['square ends of lines', '<line x1="20" y1="30" x2="80" y2="60" stroke-linecap="square"/>'],
  ['half transparent rims', '<circle cx="50" cy="50" r="30" fill="red" opacity=".5"/>'],
  ['percents', '<rect width="100%" height="50%" fill="gold"/><circle cx="50%" cy="60%" r="30%" stroke-width="5%"/>'],
  ['millimetres', '<rect x="3mm" y="3mm" width="15mm" height="20mm" rx="2mm"/>'],
  [
    'gradients of upright and level lines',
    `<linearGradient id="wide" x1="0" y1="0" x2="100" y2="30" gradientUnits="userSpaceOnUse">
      <stop stop-color="red"/><stop offset="1" stop-color="lime"/></linearGradient>
      <g stroke="url(#wide)"><path d="M60 10V60"/><path d="M90 80H10"/></g>`,
  ],
  ['dots', '<path d="M50 50h0" stroke-linecap="round"/>'],
  [
    'dotted lines',
    `<g stroke-dasharray="0 25"><path d="M10 20H95" stroke-linecap="round"/>
      <path d="M10 60H95" stroke-linecap="square"/></g>`,
  ],
])('paths show the %s of a drawing as the browser does', async (_, shape) => {
  const file = drawingOf(shape)
  await convert(file)
  expect(differentPixels(await renderScene(activeComp()), await drawnByBrowser(file), 60)).toBeLessThan(40)
})

it('corners that a drawing cuts off can be made pointed', async () => {
  await convert(drawingOf('<path d="M20 90L50 30L80 90" fill="none" stroke-linejoin="bevel"/>'))
  const cut = await renderScene(activeComp())
  actions.setPropertyValue(activeComp().layers[0]!.id, 'props.shape.strokeJoin', 'miter')
  expect(differentPixels(await renderScene(activeComp()), cut, 80)).toBeGreaterThan(50)
})

it('says that the effects of the drawing are lost', async () => {
  await convert(drawingOf('<path d="M20 90L80 90"/>'), 'drop-shadow')
  expect(StatusMessageStore.get().message?.text).toBe('Converted to 1 path layer, not converted: effects and masks')
})

it('says how many layers were converted, or what any of them has lost', async () => {
  openTestComp([])
  for (const y of [20, 90])
    await addDrawing(drawingOf(`<path d="M20 ${y}h60v5z"/><path fill="red" d="M20 ${y}h60v-5z"/>`))
  await convertLayers(activeComp().layers)
  expect(StatusMessageStore.get().message?.text).toBe('Converted 2 layers to paths')
  openTestComp([testLayer('shape', 'ring')])
  actions.addOrUpdateKeyframe('ring', 'transform.rotation', 1, 90)
  const cut =
    '<clipPath id="half"><path d="M0 0h50v50z"/></clipPath><rect width="90" height="90" clip-path="url(#half)"/>'
  for (const shape of ['<path d="M20 90L80 90"/>', cut]) await addDrawing(drawingOf(shape))
  await convertLayers(activeComp().layers)
  expect(StatusMessageStore.get().message?.text).toBe('Convert to Paths: not converted: clip paths, motion')
})
