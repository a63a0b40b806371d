import { useEffect, useState } from 'react'
import type { Asset, SequenceInfo } from '../../document/records/document-types.ts'
import { ScrubField } from '../kit/scrub-field/scrub-field.tsx'
import { SETTINGS_INPUT_CLASS } from '../kit/settings/settings-form.tsx'
import { useEditor } from '../kit/use-editor.ts'
import { DialogFooter } from '../kit/windows/dialog-pieces.tsx'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { editorStore } from '../state/editor-store.ts'
import { clampName, MAX_NAME_LENGTH } from '../state/names.ts'
import { runInUndoBatch } from '../state/undo-history.ts'
import styles from './project-panel.module.css'

interface SequenceSettingsProps {
  assetId: string
  onClose: () => void
}

/** The name and frame rate of an image sequence. */
export function ImageSequenceSettingsDialog({ assetId, onClose }: SequenceSettingsProps) {
  const asset = useEditor(({ project }) => project.assets.find(({ id }) => id === assetId))
  const sequence = asset?.sequence
  useEffect(() => {
    if (!sequence) onClose()
  }, [sequence, onClose])
  return asset && sequence && <OpenSequenceSettings asset={asset} sequence={sequence} onClose={onClose} />
}

function OpenSequenceSettings({
  asset,
  sequence,
  onClose,
}: {
  asset: Asset
  sequence: SequenceInfo
  onClose: () => void
}) {
  const [name, setName] = useState(asset.name)
  const [fps, setFps] = useState(sequence.fps)
  const frames = sequence.sizes.length
  function confirm() {
    const newName = clampName(name)
    runInUndoBatch(() => {
      const { renameAsset, setSequenceFps } = editorStore.getState()
      if (newName && newName !== asset.name) renameAsset(asset.id, newName)
      if (fps !== sequence.fps) setSequenceFps(asset.id, fps)
    })
    onClose()
  }
  return (
    <FloatingWindow
      title="Image Sequence Settings"
      width={340}
      initialX={Math.max(16, innerWidth / 2 - 170)}
      initialY={120}
      persistKey="sequence-settings"
      onClose={onClose}
      onConfirm={confirm}
    >
      <label className={styles.rate}>
        Name
        <input
          autoFocus
          className={SETTINGS_INPUT_CLASS}
          aria-label="Sequence name"
          maxLength={MAX_NAME_LENGTH}
          value={name}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <SequenceRateField fps={fps} onChange={setFps} />
      <dl className={styles.facts}>
        <dt>Frames</dt>
        <dd>{frames}</dd>
        <dt>Duration</dt>
        {/* Not as a timecode: at rates such as 4.75 its seconds are longer or shorter than real ones. */}
        <dd>{(frames / fps).toFixed(2)}s</dd>
        {asset.width && asset.height && (
          <>
            <dt>Size</dt>
            <dd>
              {asset.width} × {asset.height}
            </dd>
          </>
        )}
      </dl>
      <DialogFooter onCancel={onClose} onConfirm={confirm} confirmLabel="OK" />
    </FloatingWindow>
  )
}

export function SequenceRateField({ fps, onChange }: { fps: number; onChange: (fps: number) => void }) {
  return (
    <div className={styles.rate}>
      Frame Rate
      <ScrubField
        label="Sequence frame rate (frames per second)"
        value={fps}
        min={1}
        max={120}
        step={1}
        perPixel={0.1}
        maxDecimals={3}
        unit="fps"
        onChange={onChange}
      />
    </div>
  )
}
