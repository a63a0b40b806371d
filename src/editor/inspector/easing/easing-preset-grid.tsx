import { Plus } from 'lucide-react'
import { useSyncExternalStore, type MouseEvent } from 'react'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { BUILTIN_EASING_PRESETS, sameCubicEase, type CubicBezierEase, type EasingCurvePreset } from './cubic-ease.ts'
import {
  deleteEasingPreset,
  getCustomEasingPresetsSnapshot,
  saveEasingPreset,
  subscribeCustomEasingPresets,
} from './custom-easing-presets.ts'
import styles from './easing.module.css'

function EasingPresetGlyph({ ease: { x1, y1, x2, y2 } }: { ease: CubicBezierEase }) {
  const point = (x: number, y: number) => `${5 + 22 * x} ${5 + 22 * (1 - y)}`
  return (
    <svg viewBox="0 0 32 32" aria-hidden>
      <path d={`M5 27C${point(x1, y1)} ${point(x2, y2)} 27 5`} />
    </svg>
  )
}

interface PresetButtonProps {
  preset: Omit<EasingCurvePreset, 'id'>
  ease: CubicBezierEase
  title: string
  onApply: (ease: CubicBezierEase) => void
  onContextMenu?: (event: MouseEvent) => void
}

function PresetButton({ preset, ease, title, onApply, onContextMenu }: PresetButtonProps) {
  return (
    <button
      type="button"
      role="option"
      className={styles.preset}
      aria-selected={sameCubicEase(preset.ease, ease)}
      aria-label={`Apply ${preset.name}`}
      title={title}
      onClick={() => onApply(preset.ease)}
      onContextMenu={onContextMenu}
    >
      <EasingPresetGlyph ease={preset.ease} />
    </button>
  )
}

function openPresetMenu(event: MouseEvent, { id, name }: EasingCurvePreset) {
  openContextMenu(event, [
    { type: 'header', label: name },
    { label: 'Delete Preset', danger: true, onSelect: () => deleteEasingPreset(id) },
  ])
}

interface EasingPresetGridProps {
  ease: CubicBezierEase
  onApply: (ease: CubicBezierEase) => void
}

/** Curves to choose from: the editor's, then the user's, who can add the present one. */
export function EasingPresetGrid({ ease, onApply }: EasingPresetGridProps) {
  const custom = useSyncExternalStore(subscribeCustomEasingPresets, getCustomEasingPresetsSnapshot)
  return (
    <div className={styles.presets}>
      <div className={styles.presetList} role="listbox" aria-label="Easing presets">
        {BUILTIN_EASING_PRESETS.map((preset) => (
          <PresetButton key={preset.name} {...{ preset, ease, onApply }} title={preset.name} />
        ))}
        {custom.map((preset) => (
          <PresetButton
            key={preset.id}
            {...{ preset, ease, onApply }}
            title={`${preset.name}, click to apply, right-click for options`}
            onContextMenu={(event) => openPresetMenu(event, preset)}
          />
        ))}
      </div>
      <button
        type="button"
        className={styles.addPreset}
        aria-label="Save current curve as preset"
        title="Save the current curve as a preset"
        onClick={() => saveEasingPreset(ease)}
      >
        <Plus aria-hidden />
      </button>
    </div>
  )
}
