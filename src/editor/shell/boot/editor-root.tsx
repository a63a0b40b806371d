import { useEffect } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import { DockWorkspace } from '../dock/dock-workspace.tsx'
import { StatusBar } from '../status-bar/status-bar.tsx'
import { TitleBar } from '../title-bar/title-bar.tsx'
import { useAppBoot } from './boot-sequence.ts'
import styles from './editor-root.module.css'
import { startEditorServices } from './editor-services.ts'
import { EditorWindows } from './editor-windows.tsx'

/** The whole editor; mounted once per page. */
export function Editor() {
  const isCropping = useEditor(({ compCrop }) => compCrop !== null)
  useAppBoot()
  useEffect(startEditorServices, [])
  return (
    <div className={styles.editor} data-cropping={isCropping || undefined}>
      <TitleBar />
      <DockWorkspace />
      <StatusBar />
      <EditorWindows />
    </div>
  )
}
