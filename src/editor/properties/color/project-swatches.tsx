import { Plus } from 'lucide-react'
import { clamp01, colorToHex, toCssRgba } from '../../../document/color/color-conversions.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import styles from './color-picker.module.css'
import { openSwatchMenu, swatchText } from './swatch-text.ts'

interface ProjectSwatchesProps {
  value: Color
  showOpacity: boolean
  onApply: (swatch: Color) => void
}

const alphaByte = ({ a }: Color) => Math.round(255 * clamp01(a))

/** The project's saved colours, and the button that saves one. */
export function ProjectSwatches({ value, showOpacity, onApply }: ProjectSwatchesProps) {
  const swatches = useEditor(({ project }) => project.swatches)
  const isCurrent = (swatch: Color) =>
    colorToHex(swatch) === colorToHex(value) && (!showOpacity || alphaByte(swatch) === alphaByte(value))
  return (
    <div role="region" aria-label="Project swatches" tabIndex={0} className={`${styles.swatches} editor-scroll`}>
      <ul aria-label="Saved project colors">
        <li>
          <button
            type="button"
            className={styles.addSwatch}
            aria-label="Save current color as project swatch"
            title="Save current color as project swatch"
            onClick={() => editorStore.getState().addSwatch(value)}
          >
            <Plus aria-hidden />
          </button>
        </li>
        {swatches?.map((swatch, index) => (
          <li key={`${swatchText(swatch)}${alphaByte(swatch)}`}>
            <button
              type="button"
              className={styles.swatch}
              aria-label={`Apply project swatch ${swatchText(swatch)}`}
              aria-pressed={isCurrent(swatch)}
              title={swatchText(swatch)}
              onClick={() => onApply(swatch)}
              onContextMenu={(event) => openSwatchMenu(event, swatch, index)}
            >
              <span style={{ background: toCssRgba(swatch) }} />
            </button>
          </li>
        ))}
      </ul>
    </div>
  )
}
