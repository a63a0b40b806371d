import { useEffect, useRef, useState } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import { createGpuContext } from '../../render/compositor/gpu/gpu-context.ts'
import { useEditor } from '../kit/use-editor.ts'
import { CanvasPainter } from './canvas-painter.ts'
import styles from './composition-view.module.css'

/** Shows one composition at one time, as large as the panel allows. */
export function CompositionView({ composition, time }: { composition: Composition; time: number }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const painter = useCanvasPainter(canvasRef)
  const compositions = useEditor((state) => state.project.compositions)
  const assets = useEditor((state) => state.project.assets)
  useEffect(
    () => painter?.show({ comp: composition, time, compositions, assets }),
    [painter, composition, time, compositions, assets],
  )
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

function useCanvasPainter(canvasRef: React.RefObject<HTMLCanvasElement | null>): CanvasPainter | null {
  const [painter, setPainter] = useState<CanvasPainter | null>(null)
  useEffect(() => {
    const gl = canvasRef.current && createGpuContext(canvasRef.current)
    if (!gl) return
    const created = new CanvasPainter(gl)
    setPainter(created)
    return () => {
      setPainter(null)
      created.close()
    }
  }, [canvasRef])
  return painter
}
