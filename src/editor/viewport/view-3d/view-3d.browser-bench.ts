import { flushSync } from 'react-dom'
import { bench } from 'vitest'
import { redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { actions } from '../../state/testing/test-store.ts'
import { card, showView } from './testing/view-fixture.tsx'

// What one step of an orbit costs the page's thread: the pointer's event, the scene, the overlays and their layout.
// The GPU gets its time between the steps, which a plain loop would count as well.

const STEPS = 80

/** Until no picture of a layer has been painted for a while. */
async function settle() {
  const { prototype } = OffscreenCanvasRenderingContext2D
  const original = Object.getOwnPropertyDescriptor(prototype, 'drawImage')!
  let paintedAt = Infinity
  prototype.drawImage = function (...image: unknown[]) {
    paintedAt = performance.now()
    Reflect.apply(original.value as () => void, this, image)
  }
  while (performance.now() - paintedAt < 2000) await redrawn()
  Object.defineProperty(prototype, 'drawImage', original)
}

async function medianStepMs(count: number): Promise<number> {
  const layers = Array.from({ length: count }, (_, index) => {
    const place = { x: (index * 137) % 1000, y: (index * 311) % 1000, z: (index * 71) % 900 }
    return card(`card ${index}`, place, { size: { x: 60, y: 40 }, opacity: index % 4 === 0 ? 60 : 100 })
  })
  await showView(layers)
  actions.selectLayers(['card 1'])
  await settle()
  const canvas = document.querySelector('canvas')!
  const send = (type: string, clientX: number) =>
    canvas.dispatchEvent(new PointerEvent(type, { bubbles: true, button: 1, buttons: 4, clientX }))
  send('pointerdown', 0)
  const times: number[] = []
  for (let step = 1; step <= STEPS; step++) {
    // The view's own callback runs between these two.
    let frameStart = 0
    requestAnimationFrame(() => (frameStart = performance.now()))
    const start = performance.now()
    send('pointermove', step * 3)
    const eventMs = performance.now() - start
    await new Promise(requestAnimationFrame)
    flushSync(() => {})
    document.body.getBoundingClientRect()
    times.push(eventMs + performance.now() - frameStart)
    await redrawn()
  }
  unmount()
  return times.toSorted((a, b) => a - b)[STEPS / 2]!
}

bench(
  'an orbit of the 3D view with 100 layers and with 10',
  async () => {
    const [many, few] = [await medianStepMs(100), await medianStepMs(10)]
    console.log(
      `A step with 100 layers: ${many.toFixed(2)} ms, with 10: ${few.toFixed(2)} ms, ${(many / few).toFixed(2)} times`,
    )
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
)
