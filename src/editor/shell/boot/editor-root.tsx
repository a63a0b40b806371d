import { useEffect, useState } from 'react'
import { createComposition } from '../../../document/records/layer-factory.ts'
import { CompositionView } from '../../viewport/composition-view.tsx'
import { StatusBar } from '../status-bar/status-bar.tsx'
import { TitleBar } from '../title-bar/title-bar.tsx'
import { useAppBoot } from './boot-sequence.ts'
import styles from './editor-root.module.css'

/** The whole editor; mounted once per page. */
export function Editor() {
  const [composition] = useState(() => createComposition())
  useAppBoot()
  useEffect(() => globalThis.quorvel?.rendererReady(), [])
  return (
    <div className={styles.editor}>
      <TitleBar />
      <main className={styles.workspace} aria-label="Workspace" data-dock-root>
        <section className={styles.panel} aria-label="Composition panel">
          <CompositionView composition={composition} time={0} />
        </section>
      </main>
      <StatusBar />
    </div>
  )
}
