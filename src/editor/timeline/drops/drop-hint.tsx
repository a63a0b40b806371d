import styles from '../timeline-panel.module.css'

interface DropHintProps {
  zone: 'stack' | 'strips'
  viewWidth: number
  labelWidth: number
}

/** Where there are no rows to drop between. */
export function DropHint({ zone, viewWidth, labelWidth }: DropHintProps) {
  const strips = Math.min(labelWidth, Math.max(0, viewWidth - 120))
  const box =
    zone === 'stack'
      ? { left: 0, width: Math.min(labelWidth, viewWidth) }
      : { left: strips, width: Math.max(0, viewWidth - strips) }
  return (
    <div className={styles.dropHint} style={{ width: viewWidth }}>
      <div style={box}>
        <span>Drop to add as a layer</span>
      </div>
    </div>
  )
}
