import { useEffect, useState } from 'react'
import { PreviewRendererStore } from '../../../preview/client/preview-renderer-store.ts'
import { useStore } from '../../kit/use-store.ts'
import styles from './overlays.module.css'

/** Shorter waits aren't worth a word. */
const PATIENCE_MS = 400

/** Tells that the picture is still being made. */
export function RenderingStripe() {
  const isLoading = useStore(PreviewRendererStore, ({ loading }) => loading)
  return isLoading ? <PatientStripe /> : null
}

function PatientStripe() {
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), PATIENCE_MS)
    return () => clearTimeout(timer)
  }, [])
  return isLate ? <div role="progressbar" aria-label="Rendering frame" className={styles.stripe} /> : null
}
