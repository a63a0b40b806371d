import { useEffect, useState } from 'react'
import { GPU_OOM_EVENT, GPU_RESTORED_EVENT } from '../../../preview/client/gpu-events.ts'
import { AlertCard } from '../dialogs/alert-card.tsx'
import { continueAtQuarterResolution, useGpuRecovery, requestCpuFallback } from '../../services/session/gpu-recovery.ts'

/** Lets the user choose how to go on when the GPU gave up. */
export function GpuOutOfMemoryDialog() {
  const [isOpen, setIsOpen] = useState(false)
  const [isBack, setIsBack] = useState(false)
  const { phase, error } = useGpuRecovery()
  const isBusy = phase === 'checkpointing' || phase === 'restarting'
  useEffect(() => {
    const lost = () => {
      setIsBack(false)
      setIsOpen(true)
    }
    const restored = () => setIsBack(true)
    window.addEventListener(GPU_OOM_EVENT, lost)
    window.addEventListener(GPU_RESTORED_EVENT, restored)
    return () => {
      window.removeEventListener(GPU_OOM_EVENT, lost)
      window.removeEventListener(GPU_RESTORED_EVENT, restored)
    }
  }, [])
  if (!isOpen) return null

  function goOn() {
    if (isBusy) return
    continueAtQuarterResolution()
    setIsOpen(false)
  }
  function statusText(): string {
    if (phase === 'checkpointing') return 'Saving recovery checkpoint…'
    if (phase === 'restarting') return 'Restarting with the CPU renderer…'
    if (error) return isBack ? `${error} The graphics context has recovered.` : error
    return isBack ? 'Renderer recovered, you can keep working.' : 'Waiting for the graphics driver to recover…'
  }
  return (
    <AlertCard
      isDanger
      title="GPU Out of Memory"
      label="GPU out of memory"
      onCancel={goOn}
      buttons={[
        { label: 'Restart with CPU', isDisabled: isBusy, onChoose: () => void requestCpuFallback() },
        {
          label: 'Continue at Quarter Resolution',
          look: 'primary',
          hasFocus: true,
          isDisabled: isBusy,
          onChoose: goOn,
        },
      ]}
    >
      <p>
        The GPU could not continue rendering. Restart with CPU to save a recovery checkpoint and reopen your project
        using software rendering, or continue on the GPU at Quarter Resolution to reduce memory use. CPU rendering may
        be slower. An interrupted export must be started again.
      </p>
      <p role="status">{statusText()}</p>
    </AlertCard>
  )
}
