import { useEffect } from 'react'
import { DockWorkspace } from '../dock/dock-workspace.tsx'
import { StatusBar } from '../status-bar/status-bar.tsx'
import { TitleBar } from '../title-bar/title-bar.tsx'
import { useAppBoot } from './boot-sequence.ts'
import styles from './editor-root.module.css'

/** The whole editor; mounted once per page. */
export function Editor() {
  useAppBoot()
  useEffect(() => globalThis.quorvel?.rendererReady(), [])
  return (
    <div className={styles.editor}>
      <TitleBar />
      <DockWorkspace />
      <StatusBar />
    </div>
  )
}
