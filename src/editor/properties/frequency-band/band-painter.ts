import type { Spectrum } from '../../../sound/spectrum.ts'
import { frequencyAt, placeOfFrequency, type Band } from './band-scale.ts'

/** From one bar to the next, in CSS pixels. */
const BAR_PITCH = 2

function loudestBetween({ mags, binHz }: Spectrum, fromHz: number, toHz: number): number {
  const first = Math.floor(fromHz / binHz)
  const end = Math.min(mags.length, Math.max(first + 1, Math.ceil(toHz / binHz)))
  let loudest = 0
  for (let bin = first; bin < end; bin++) loudest = Math.max(loudest, mags[bin]!)
  return loudest
}

/** The band over the spectrum of a sound, at the canvas's size on the screen. */
export function paintBand(canvas: HTMLCanvasElement, band: Band, sound: Spectrum | null): void {
  const { clientWidth: width, clientHeight: height } = canvas
  canvas.width = Math.round(width * devicePixelRatio)
  canvas.height = Math.round(height * devicePixelRatio)
  const context = canvas.getContext('2d')!
  context.scale(devicePixelRatio, devicePixelRatio)
  const style = getComputedStyle(canvas)
  const accent = style.getPropertyValue('--primary') || '#8bb4fe'
  const muted = style.getPropertyValue('--muted-foreground') || '#9aa3b2'
  function fill(color: string, opacity: number, ...rect: [x: number, y: number, width: number, height: number]) {
    context.fillStyle = color
    context.globalAlpha = opacity
    context.fillRect(...rect)
  }
  const columnOf = (hertz: number) => Math.min(width - 1, Math.round(placeOfFrequency(hertz) * width))
  const [left, right] = [columnOf(band.low), columnOf(band.high)]
  fill(accent, 0.1, left, 0, right - left, height)
  if (!sound) fill(muted, 0.25, 0, height - 1, width, 1)
  else {
    for (let x = 0; x < width; x += BAR_PITCH) {
      const level = loudestBetween(sound, frequencyAt(x / width), frequencyAt((x + BAR_PITCH) / width))
      const bar = Math.max(1, level * (height - 4))
      const isInside = x + 1 >= left && x + 1 <= right
      fill(isInside ? accent : muted, isInside ? 0.9 : 0.3, x, height - bar, 1, bar)
    }
  }
  for (const x of [left, right]) {
    fill(accent, 1, x, 0, 1, height)
    fill(accent, 1, x - 2, 0, 5, 7)
  }
}
