import type { Vec2 } from '../../../document/records/value-types.ts'
import type { Canvas2D } from '../raster/canvas-paths.ts'
import { context2D, resetRoomyCanvas } from '../raster/raster-canvas.ts'
import type { TextCanvas } from './text-types.ts'

let below: Canvas2D | null = null

/** Gives all that `draw` draws one alpha, over what the canvas of `size` pixels holds unless it `isEmpty`. */
export function drawFaded(canvas: TextCanvas, size: Vec2, alpha: number, isEmpty: boolean, draw: () => void): void {
  if (!isEmpty) {
    below ??= context2D(new OffscreenCanvas(1, 1))
    resetRoomyCanvas(below, size.x, size.y)
    below.putImageData(canvas.getImageData(0, 0, size.x, size.y), 0, 0)
    onPixels(canvas, () => canvas.clearRect(0, 0, size.x, size.y))
  }
  draw()
  onPixels(canvas, () => {
    canvas.globalCompositeOperation = 'destination-in'
    canvas.globalAlpha = alpha
    canvas.fillStyle = '#000'
    canvas.fillRect(0, 0, size.x, size.y)
    if (isEmpty || !below) return
    canvas.globalCompositeOperation = 'destination-over'
    canvas.globalAlpha = 1
    canvas.drawImage(below.canvas, 0, 0)
  })
}

function onPixels(canvas: TextCanvas, draw: () => void): void {
  canvas.save()
  canvas.resetTransform()
  draw()
  canvas.restore()
}
