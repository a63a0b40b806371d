import { lazy, useEffect, useState } from 'react'
import { registerCommandHandler } from '../commands/command-handlers.ts'
import { LazyWindow } from '../kit/windows/lazy-window.tsx'

const ExportDialog = lazy(async () => ({ default: (await import('./export-dialog.tsx')).ExportDialog }))

/** The render dialog, opened by its command. */
export function ExportWindow() {
  const [isOpen, setIsOpen] = useState(false)
  useEffect(() => registerCommandHandler('file.export', () => setIsOpen(true)), [])
  if (!isOpen) return null
  const close = () => setIsOpen(false)
  return (
    <LazyWindow onClose={close}>
      <ExportDialog onClose={close} />
    </LazyWindow>
  )
}
