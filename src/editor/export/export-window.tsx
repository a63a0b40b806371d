import { lazy, Suspense, useEffect, useState } from 'react'
import { registerCommandHandler } from '../commands/command-handlers.ts'

const ExportDialog = lazy(async () => ({ default: (await import('./export-dialog.tsx')).ExportDialog }))

/** The render dialog, opened by its command. */
export function ExportWindow() {
  const [isOpen, setIsOpen] = useState(false)
  useEffect(() => registerCommandHandler('file.export', () => setIsOpen(true)), [])
  if (!isOpen) return null
  return (
    <Suspense>
      <ExportDialog onClose={() => setIsOpen(false)} />
    </Suspense>
  )
}
