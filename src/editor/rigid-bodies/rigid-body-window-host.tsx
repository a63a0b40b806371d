import { lazy, Suspense } from 'react'
import { useEditor } from '../kit/use-editor.ts'

const RigidBodyWindow = lazy(async () => ({ default: (await import('./rigid-body-window.tsx')).RigidBodyWindow }))

/** Loads the window and its solver when it is first opened. */
export function RigidBodyWindowHost() {
  const compId = useEditor((state) => state.rigidBodyWindowCompId)
  if (compId === null) return null
  return (
    <Suspense>
      <RigidBodyWindow key={compId} />
    </Suspense>
  )
}
