import { useEffect, useRef } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import styles from './composition-view.module.css'

/** Shows one composition at one time, as large as the panel allows. */
export function CompositionView({ composition, time }: { composition: Composition; time: number }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const gl = canvasRef.current?.getContext('webgl2', { alpha: false, antialias: false })
    if (!gl) return
    const { r, g, b } = composition.bgColor
    gl.clearColor(r, g, b, 1)
    gl.clear(gl.COLOR_BUFFER_BIT)
  }, [composition, time])
  const { width, height, name } = composition
  return (
    <div className={styles.view}>
      <canvas
        ref={canvasRef}
        className={styles.canvas}
        width={width}
        height={height}
        style={{ aspectRatio: `${width} / ${height}`, maxWidth: `calc(100cqh * ${width / height})` }}
        aria-label={name}
      />
    </div>
  )
}
