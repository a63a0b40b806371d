import { lazy } from 'react'
import { useEditor } from '../kit/use-editor.ts'
import { LazyWindow } from '../kit/windows/lazy-window.tsx'
import { editorStore } from '../state/editor-store.ts'

const RigidBodyWindow = lazy(async () => ({ default: (await import('./rigid-body-window.tsx')).RigidBodyWindow }))

/** Loads the window and its solver when it is first opened. */
export function RigidBodyWindowHost() {
  const compId = useEditor((state) => state.rigidBodyWindowCompId)
  if (compId === null) return null
  return (
    <LazyWindow onClose={() => editorStore.getState().closeRigidBodyWindow()}>
      <RigidBodyWindow key={compId} />
    </LazyWindow>
  )
}
