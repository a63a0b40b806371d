import { MonitorX } from 'lucide-react'
import styles from './viewport-panel.module.css'

const NOTICES = {
  unsupported: {
    heading: 'WebGL2 not available',
    text: 'Quorvel requires WebGL2, which is supported by all modern browsers. Try updating your browser or enabling hardware acceleration.',
  },
  error: {
    heading: 'Renderer error',
    text: 'The renderer failed to initialize. Reload the page to try again.',
  },
}

/** Stands where nothing can be drawn. */
export function RendererNotice({ status }: { status: keyof typeof NOTICES }) {
  const { heading, text } = NOTICES[status]
  return (
    <div className={styles.notice} role="alert">
      <MonitorX size={32} strokeWidth={1.5} aria-hidden />
      <h2>{heading}</h2>
      <p>{text}</p>
    </div>
  )
}
