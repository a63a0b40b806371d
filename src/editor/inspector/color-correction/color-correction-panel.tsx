import { Fragment, useContext, useState } from 'react'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { SegmentedControl } from '../../kit/controls/segmented-control.tsx'
import { PropertySearchContext } from '../../properties/rows/property-search.ts'
import { EffectGroup } from '../effect-card/effect-group.tsx'
import { ParameterRow } from '../effect-card/parameter-row.tsx'
import styles from './color-correction.module.css'
import { ColorWheelControl } from './color-wheel-control.tsx'
import {
  BASIC_SLIDERS,
  MIXER_ADJUSTMENTS,
  SECTION_LABELS,
  WHEELS,
  type CorrectionSliderPlan,
} from './correction-layout.ts'

interface PanelProps {
  layerId: string
  fxId: string
  definition: EffectDefinition
  disabled: boolean
}

/** The whole body of a Color Correction card. */
export function ColorCorrectionPanel(props: PanelProps) {
  const { layerId, fxId } = props
  const isSearching = useContext(PropertySearchContext) !== ''
  const section = (name: keyof typeof SECTION_LABELS) => ({
    layerId,
    fxId,
    part: `cc:${name}`,
    labels: SECTION_LABELS[name],
    isOpenAtFirst: name === 'basic',
  })
  return (
    <>
      <EffectGroup title="Basic Correction" {...section('basic')}>
        {BASIC_SLIDERS.map((sliders, index) => (
          <Fragment key={index}>
            {index > 0 && !isSearching && <hr className={styles.divider} />}
            <CorrectionSliders {...props} sliders={sliders} />
          </Fragment>
        ))}
      </EffectGroup>
      <EffectGroup title="Color Mixer" {...section('mixer')}>
        <ColorMixer {...props} isSearching={isSearching} />
      </EffectGroup>
      <EffectGroup title="Color Wheels" {...section('wheels')}>
        <div className={styles.wheels}>
          {WHEELS.map((wheel) => (
            <ColorWheelControl key={wheel.wheelId} {...props} {...wheel} />
          ))}
        </div>
      </EffectGroup>
    </>
  )
}

function CorrectionSliders({ sliders, ...panel }: PanelProps & { sliders: readonly CorrectionSliderPlan[] }) {
  return sliders.map(({ paramId, label, track }) => {
    const param = panel.definition.params.find(({ id }) => id === paramId)!
    const isFine = (param.step ?? 1) < 1
    const more = { label, track, isSlider: true, rotation: false, min: param.min, max: param.max, integer: !isFine }
    return (
      <ParameterRow
        key={paramId}
        {...panel}
        param={param}
        min={param.min}
        more={{ ...more, perPixel: isFine ? 0.02 : 0.5 }}
      />
    )
  })
}

function ColorMixer({ isSearching, ...panel }: PanelProps & { isSearching: boolean }) {
  const [chosen, setChosen] = useState('hue')
  if (isSearching) {
    return MIXER_ADJUSTMENTS.map(({ value, label, sliders }) => (
      <Fragment key={value}>
        <h3 className={styles.adjustment}>{label}</h3>
        <CorrectionSliders {...panel} sliders={sliders} />
      </Fragment>
    ))
  }
  return (
    <>
      <div className={styles.tabs}>
        <SegmentedControl
          as="tablist"
          ariaLabel="Color Mixer adjust"
          value={chosen}
          options={MIXER_ADJUSTMENTS}
          onChange={setChosen}
        />
      </div>
      <CorrectionSliders {...panel} sliders={MIXER_ADJUSTMENTS.find(({ value }) => value === chosen)!.sliders} />
    </>
  )
}
