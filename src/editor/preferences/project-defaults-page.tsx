import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { toCssRgba } from '../../document/color/color-conversions.ts'
import {
  DEFAULT_LAYER_COLORS,
  readNewDocumentDefaults,
  saveNewDocumentDefaults,
  type LayerColorSlot,
  type NewDocumentDefaults,
} from '../../document/records/new-document-defaults.ts'
import { classNames } from '../kit/class-names.ts'
import { LabelColorPopup } from '../kit/label-color/label-color-popup.tsx'
import { SETTINGS_BUTTON_CLASS, SettingsPage, SettingsSection } from '../kit/settings/settings-form.tsx'
import { useStore } from '../kit/use-store.ts'
import { LABEL_COLORS, LabelColorOverrides, typeLabelColor, type LabelKind } from '../state/label-colors.ts'
import styles from './pages.module.css'
import { SlotColorWindow } from './slot-color-window.tsx'
import { StartupProjectSection } from './startup-project-section.tsx'

const NEW_LAYER_COLOR_ROWS: readonly { slot: LayerColorSlot; label: string }[] = [
  { slot: 'shapeFill', label: 'Shape fill' },
  { slot: 'shapeStroke', label: 'Shape stroke' },
  { slot: 'solidColor', label: 'Solid' },
  { slot: 'textFill', label: 'Text' },
]

const LAYER_TAG_COLOR_ROWS: readonly (readonly [kind: LabelKind, label: string])[] = [
  ['adjustment', 'Adjustment'],
  ['audio', 'Audio'],
  ['camera', 'Camera'],
  ['precomp', 'Composition'],
  ['connector', 'Connector'],
  ['convexHull', 'Convex Hull'],
  ['image', 'Image'],
  ['null', 'Null'],
  ['shape', 'Shape'],
  ['solid', 'Solid'],
  ['text', 'Text'],
  ['video', 'Video'],
]

/** What new projects and new layers start with. */
export function ProjectDefaultsPage() {
  return (
    <SettingsPage>
      <StartupProjectSection />
      <NewLayerColorsSection />
      <LayerTagColorsSection />
    </SettingsPage>
  )
}

function NewLayerColorsSection() {
  const [{ layerColors }, setDefaults] = useState(readNewDocumentDefaults)
  const [open, setOpen] = useState<(typeof NEW_LAYER_COLOR_ROWS)[number] | null>(null)
  const colors = { ...DEFAULT_LAYER_COLORS, ...layerColors }
  const save = (own: NewDocumentDefaults['layerColors']) => setDefaults(saveNewDocumentDefaults({ layerColors: own }))
  const reset = (
    <button
      type="button"
      className={SETTINGS_BUTTON_CLASS}
      title="Restore the built-in layer colors"
      disabled={Object.keys(layerColors).length === 0}
      onClick={() => save({})}
    >
      Reset colors
    </button>
  )
  return (
    <SettingsSection title="New Layer Colors" action={reset}>
      <div className={styles.pairs}>
        {NEW_LAYER_COLOR_ROWS.map((row) => (
          <div key={row.slot} className={styles.line}>
            <span className={styles.grow}>{row.label}</span>
            <button
              type="button"
              className={styles.swatch}
              style={{ background: toCssRgba(colors[row.slot]) }}
              aria-label={`Edit default ${row.label.toLowerCase()} color`}
              aria-pressed={open === row}
              onClick={() => setOpen(open === row ? null : row)}
            />
          </div>
        ))}
      </div>
      {open && (
        <SlotColorWindow
          label={open.label}
          persistKey="preferences-new-document-color"
          value={colors[open.slot]}
          onChange={(color) => save({ ...layerColors, [open.slot]: color })}
          onClose={() => setOpen(null)}
        />
      )}
    </SettingsSection>
  )
}

function LayerTagColorsSection() {
  const { colors } = useStore(LabelColorOverrides)
  const reset = (
    <button
      type="button"
      className={SETTINGS_BUTTON_CLASS}
      disabled={Object.keys(colors).length === 0}
      onClick={LabelColorOverrides.reset}
    >
      Reset tags
    </button>
  )
  return (
    <SettingsSection title="Layer Tag Colors" action={reset}>
      <div className={styles.pairs}>
        {LAYER_TAG_COLOR_ROWS.map(([kind, label]) => (
          <TagColorRow key={kind} kind={kind} label={label} color={typeLabelColor(kind, colors)} />
        ))}
      </div>
    </SettingsSection>
  )
}

function TagColorRow({ kind, label, color }: { kind: LabelKind; label: string; color: string }) {
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  const name = LABEL_COLORS.find((entry) => entry.color === color)?.name
  return (
    <div className={styles.line}>
      <span className={styles.grow}>{label}</span>
      <button
        type="button"
        className={classNames(SETTINGS_BUTTON_CLASS, styles.tag)}
        aria-label={`Default ${label.toLowerCase()} tag color: ${name}`}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(event.currentTarget.getBoundingClientRect())}
      >
        <span className={styles.dot} style={{ background: color }} />
        <span className={styles.grow}>{name}</span>
        <ChevronDown aria-hidden />
      </button>
      {anchor && (
        <LabelColorPopup
          layerId=""
          current={color}
          anchor={anchor}
          ariaLabel={`${label} tag palette`}
          onPick={(picked) => LabelColorOverrides.setColor(kind, picked)}
          onClose={() => setAnchor(null)}
        />
      )}
    </div>
  )
}
