import { useSyncExternalStore } from 'react'
import { fontRegistryVersion, subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { TextCarets } from '../drawing/text-carets.ts'
import { useActiveComp } from '../use-active-comp.ts'
import styles from './type-tool.module.css'

/** Where the next letter goes, as thick at any zoom. What is selected is drawn with the text instead. */
export function TextCaret({ scale }: { scale: number }) {
  'use no memo'
  const comp = useActiveComp((active) => active)
  const time = useEditor(({ currentTime }) => currentTime)
  const layerId = useEditor(({ textEditLayerId }) => textEditLayerId)
  const index = useEditor(({ textEditSelection: range }) => (range?.start === range?.end ? range?.start : undefined))
  // Letters get other widths when their font has loaded.
  useSyncExternalStore(subscribeFontRegistry, fontRegistryVersion)
  const layer = layerId === null ? null : findLayer(comp, layerId)
  const caret = layer && index !== undefined ? TextCarets.of(comp, layer, time)?.caretAt(index) : null
  if (!caret) return null
  const [from, to] = caret
  const d = `M${from.x} ${from.y}L${to.x} ${to.y}`
  return (
    // Anew wherever it goes, as it doesn't blink while it moves.
    <g key={d} className={styles.caret} data-text-caret={index}>
      <path d={d} stroke="#000" strokeOpacity={0.5} strokeWidth={4 / scale} />
      <path d={d} stroke="#fff" strokeWidth={2 / scale} />
    </g>
  )
}
