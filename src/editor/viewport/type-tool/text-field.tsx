import { useLayoutEffect, useRef } from 'react'
import { TextFieldSession } from './text-field-session.ts'
import styles from './type-tool.module.css'

/**
 * Takes the keys, the clipboard and the input methods for a text that is edited in the picture. Its text and its
 * selection are those of the layer. Needs a new key for another layer.
 */
export function TextField({ layerId }: { layerId: string }) {
  const ref = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    const session = new TextFieldSession(ref.current!, layerId)
    return () => session.close()
  }, [layerId])
  return (
    <textarea
      ref={ref}
      className={styles.field}
      aria-label="Edit text layer content"
      tabIndex={-1}
      data-canvas-text-input=""
      dir="auto"
      wrap="off"
      spellCheck={false}
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
    />
  )
}
