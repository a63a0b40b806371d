import { useLayoutEffect, useRef, type PointerEvent } from 'react'
import { hsvToRgb, toCssRgba } from '../../../document/color/color-conversions.ts'
import { useDragRunner, type DragPointer } from '../../kit/drag-runner.ts'
import type { Hsb } from '../../properties/color/color-picker.tsx'
import styles from './color-section.module.css'
import { drawTriangle, onCircle, pickOnWheel, TRIANGLE_IMAGE_SIZE, trianglePoint, wheelPartAt } from './hue-triangle.ts'

interface HueTriangleWheelProps {
  hsb: Hsb
  /** What is drawn, where that differs from what is edited. */
  display?: Hsb
  onChange: (hsb: Hsb) => void
}

/** Percentages of the box. */
const placeOf = ({ x, y }: { x: number; y: number }) => ({ left: `${50 + 50 * x}%`, top: `${50 - 50 * y}%` })
const cssOf = ({ h, s, b }: Hsb) => toCssRgba({ ...hsvToRgb(h, s, b), a: 1 })
const HUES = Array.from({ length: 25 }, (_, index) => cssOf({ h: 15 * index, s: 1, b: 1 }))
// CSS turns clockwise from the top; hues turn the other way, from the right.
const RING = `conic-gradient(from 90deg, ${HUES.toReversed().join(', ')})`

/** A ring of hues around a triangle from the pure hue to white and black. */
export function HueTriangleWheel({ hsb, display = hsb, onChange }: HueTriangleWheelProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const boxRef = useRef<HTMLDivElement>(null)
  const runner = useDragRunner()
  useLayoutEffect(() => drawTriangle(canvasRef.current!.getContext('2d')!, display.h), [display.h])

  function pointOf({ clientX, clientY }: DragPointer) {
    const { left, top, width } = boxRef.current!.getBoundingClientRect()
    return { x: (2 * (clientX - left)) / width - 1, y: 1 - (2 * (clientY - top)) / width }
  }
  function press(event: PointerEvent<HTMLElement>) {
    const held = event.button === 0 ? wheelPartAt(pointOf(event), hsb.h) : null
    if (!held) return
    const apply = (pointer: DragPointer) => onChange(pickOnWheel(held, pointOf(pointer), hsb))
    runner.begin({ apply, restore: () => onChange(hsb) }, event, event.currentTarget)
  }
  return (
    <div
      ref={boxRef}
      role="group"
      aria-label="Color wheel"
      className={styles.wheel}
      {...runner.handlers}
      onPointerDown={press}
    >
      <span className={styles.ring} style={{ background: RING }} />
      <canvas ref={canvasRef} width={TRIANGLE_IMAGE_SIZE} height={TRIANGLE_IMAGE_SIZE} className={styles.triangle} />
      <i style={{ ...placeOf(onCircle(display.h, 0.915)), background: cssOf({ h: display.h, s: 1, b: 1 }) }} />
      <i style={{ ...placeOf(trianglePoint(display)), background: cssOf(display) }} />
    </div>
  )
}
