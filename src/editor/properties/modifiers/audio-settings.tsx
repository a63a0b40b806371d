import { Pipette } from 'lucide-react'
import type { AudioModifier } from '../../../document/records/property-types.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { editorStore } from '../../state/editor-store.ts'
import { CheckmarkBox } from '../rows/checkmark-box.tsx'
import { useLayerChoices } from '../rows/layer-choices.tsx'
import { RowLine } from '../rows/row-line.tsx'
import styles from './modifier-card.module.css'
import { AxisRow, ChoiceRow, FactorRow, SettingRow, updateAll, type ModifierProps } from './modifier-rows.tsx'

const ADDITIVE_HELP = 'Add the audio-driven amount to the existing property value instead of replacing it.'
const HEARING = { min: 20, max: 20_000 }

function AudioPickButton({ layerId, path, modifier }: ModifierProps) {
  const isPicking = useStoreWhenOnScreen(({ audioPickTarget }) => audioPickTarget?.modifierId === modifier.id)
  function toggle() {
    const { startAudioPick, cancelAudioPick } = editorStore.getState()
    if (isPicking) cancelAudioPick()
    else startAudioPick(layerId, path, modifier.id)
  }
  const name = isPicking
    ? 'Cancel picking the audio source'
    : 'Pick the audio source by clicking a layer in the timeline'
  return (
    <button
      type="button"
      className={styles.pick}
      data-pick-trigger=""
      aria-pressed={isPicking}
      aria-label={name}
      title={isPicking ? 'Click a layer with audio, Esc to cancel' : 'Pick audio source from layer list'}
      onClick={toggle}
    >
      <Pipette aria-hidden />
    </button>
  )
}

/** Plain: the two ends of the band as numbers. */
function BandRow(props: ModifierProps<AudioModifier>) {
  const { freqLow, freqHigh } = props.modifier
  const field = { ...HEARING, perPixel: 10, integer: true, unit: 'Hz' }
  return (
    <RowLine label="Frequencies">
      <ScrubField
        {...field}
        label="Lowest frequency"
        value={freqLow}
        onChange={(value) => updateAll(props, { freqLow: Math.min(value, freqHigh) })}
      />
      <ScrubField
        {...field}
        label="Highest frequency"
        value={freqHigh}
        onChange={(value) => updateAll(props, { freqHigh: Math.max(value, freqLow) })}
      />
    </RowLine>
  )
}

/** The settings of a modifier that follows the sound of a layer. */
export function AudioSettings(props: ModifierProps<AudioModifier>) {
  const { modifier, components } = props
  const layers = useLayerChoices((comp, { assets }) =>
    comp.layers.filter(({ props: own }) => {
      if (own.type === 'audio') return true
      return own.type === 'video' && assets.find(({ id }) => id === own.video.assetId)?.hasAudio !== false
    }),
  )
  return (
    <>
      <RowLine label="Additive" title={ADDITIVE_HELP}>
        <CheckmarkBox
          checked={modifier.additive}
          label="Additive"
          onChange={(additive) => updateAll(props, { additive })}
        />
      </RowLine>
      <ChoiceRow
        label="Audio Layer"
        ariaLabel="Audio source layer"
        title="Choose the audio or video layer whose sound drives this modifier."
        value={modifier.layerId ?? ''}
        options={layers}
        onChange={(id) => updateAll(props, { layerId: id || null })}
        before={<AudioPickButton {...props} />}
      />
      <BandRow {...props} />
      {components > 1 && <AxisRow {...props} label="Audio drive axis" />}
      <FactorRow
        {...props}
        field="multiplier"
        label="Multiplier"
        perPixel={0.5}
        isSplit={modifier.axis === 'unlinked'}
      />
      <SettingRow {...props} field="averageTime" label="Average Time" min={0} perPixel={0.5} unit="ms" />
    </>
  )
}
