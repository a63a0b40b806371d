import { useEffect, useState } from 'react'
import { colorEffectFailure } from '../../../render/compositor/color/color-effect-failures.ts'
import { briefOcioFailure } from '../../../render/compositor/color/ocio-module.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import styles from './effect-card.module.css'

/** Says why a LUT or another colour transform does nothing to the picture. */
export function ColorEffectFailure({ layerId, fxId }: { layerId: string; fxId: string }) {
  const effect = useEditor(({ project }) => findActiveLayer(project, layerId)?.effects.find(({ id }) => id === fxId))
  const colorManagement = useEditor(({ project }) => project.colorManagement)
  const lutFiles = useEditor(({ project }) => project.lutFiles)
  const [reason, setReason] = useState<string | null>(null)
  useEffect(() => {
    if (!effect) return undefined
    let isCurrent = true
    void colorEffectFailure({ colorManagement, lutFiles }, effect, editorStore.getState().currentTime).then(
      (found) => isCurrent && setReason(found),
    )
    return () => {
      isCurrent = false
    }
  }, [effect, colorManagement, lutFiles])
  if (!reason) return null
  return (
    <p role="alert" className={styles.failure} title={reason}>
      This effect is left out of the picture. {briefOcioFailure(reason)}
    </p>
  )
}
