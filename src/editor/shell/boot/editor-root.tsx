import { useEffect } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { CompositionView } from '../../viewport/composition-view.tsx'
import { StatusBar } from '../status-bar/status-bar.tsx'
import { TitleBar } from '../title-bar/title-bar.tsx'
import { useAppBoot } from './boot-sequence.ts'
import styles from './editor-root.module.css'

/** The whole editor; mounted once per page. */
export function Editor() {
  const composition = useEditor(({ project }) => getActiveComp(project))
  useAppBoot()
  useEffect(() => globalThis.quorvel?.rendererReady(), [])
  return (
    <div className={styles.editor}>
      <TitleBar />
      <main className={styles.workspace} aria-label="Workspace" data-dock-root>
        <section className={styles.panel} aria-label="Composition panel">
          {composition && <CompositionView composition={composition} />}
        </section>
      </main>
      <StatusBar />
    </div>
  )
}
