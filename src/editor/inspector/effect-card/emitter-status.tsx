import { TriangleAlert } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import {
  type ParticleStatus,
  particleStatus,
  subscribeParticleStatuses,
} from '../../../render/content/particles/particle-statuses.ts'
import { useEditor } from '../../kit/use-editor.ts'
import styles from './effect-card.module.css'

function troubleOf({ state, error, limited }: ParticleStatus): string | null {
  if (state === 'error') return error ?? 'The particles can’t be calculated.'
  return state === 'ready' && limited ? 'Particles are left out. Raise the Total Particle Budget to see more.' : null
}

/** How far the particles of an emitter are calculated, and why some or all of them are missing. */
export function EmitterStatus({ layerId, fxId }: { layerId: string; fxId: string }) {
  const compId = useEditor(({ project }) => project.activeCompId)
  const status = useSyncExternalStore(subscribeParticleStatuses, () => particleStatus(`${compId}:${layerId}:${fxId}`))
  if (!status) return null
  const trouble = troubleOf(status)
  if (trouble) {
    return (
      <span role="img" className={styles.warning} aria-label={trouble} title={trouble}>
        <TriangleAlert aria-hidden />
      </span>
    )
  }
  if (status.state === 'waiting') {
    return (
      <span className={styles.progress} title="The particles follow sound that is still being analyzed.">
        Waiting
      </span>
    )
  }
  // What takes only a moment would flicker.
  if (status.state !== 'calculating' || status.progress === 0) return null
  return (
    <span className={styles.progress} title="The particles are being calculated.">
      {Math.floor(100 * status.progress)}%
    </span>
  )
}
