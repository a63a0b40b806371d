import { lazy, useEffect, useState } from 'react'
import { onPageEvent } from '../../kit/page-events.ts'
import { LazyWindow } from '../../kit/windows/lazy-window.tsx'
import type { CompSettingsTarget } from './composition-settings-dialog.tsx'

const CompositionSettingsDialog = lazy(async () => ({
  default: (await import('./composition-settings-dialog.tsx')).CompositionSettingsDialog,
}))

/** The window for new compositions and for the settings of one, opened by page events. */
export function CompositionSettingsHost() {
  const [target, setTarget] = useState<CompSettingsTarget | null>(null)
  useEffect(() => {
    const endSettings = onPageEvent('quorvel:open-comp-settings', (compId) => {
      if (compId) setTarget({ mode: 'edit', compId })
    })
    const endNew = onPageEvent('quorvel:open-new-comp', () => setTarget({ mode: 'create' }))
    return () => {
      endSettings()
      endNew()
    }
  }, [])
  if (!target) return null
  const close = () => setTarget(null)
  return (
    <LazyWindow onClose={close}>
      <CompositionSettingsDialog
        key={target.mode === 'edit' ? target.compId : 'create'}
        target={target}
        onClose={close}
      />
    </LazyWindow>
  )
}
