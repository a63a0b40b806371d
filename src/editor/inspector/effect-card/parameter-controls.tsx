import type { ComponentType, KeyboardEvent } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import type { EffectParamType } from '../../../document/effects/effect-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setLayerRefOnSelection, setPropertyOnSelection } from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { useLayerChoices } from '../../properties/rows/layer-choices.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { GradientStopsRow } from './gradient-stops-row.tsx'
import { LutFileStatus } from './lut-file.tsx'
import { ParameterRow, paramPath, type ParameterProps } from './parameter-row.tsx'
import styles from './parameter-controls.module.css'

type ParameterControl = ComponentType<ParameterProps>

/**
 * The controls of parameters that are more than property rows: by effect and parameter, and else by type. Those marked
 * as plain do the least that works, until something better takes their place here.
 */
const CONTROLS_BY_PARAM: Readonly<Partial<Record<string, ParameterControl>>> = {
  'lens-blur.mode': LensBlurModeRow,
  'sand.shape': SandShapeRow,
  'lut.file': LutFileStatus,
  'ocio-file.file': LutFileStatus,
}

const CONTROLS_BY_TYPE: Readonly<Partial<Record<EffectParamType, ParameterControl>>> = {
  layer: LayerParameter,
  mask: MaskParameter,
  text: TextParameter,
  gradient: GradientStopsRow,
  // Plain:
  curve: CurveSize,
  freqBand: FrequencyBand,
}

/** The control that a parameter gets in an effect's card. */
export function ParameterEditor(props: ParameterProps) {
  const { definition, param } = props
  const Control = CONTROLS_BY_PARAM[`${definition.id}.${param.id}`] ?? CONTROLS_BY_TYPE[param.type] ?? ParameterRow
  return <Control {...props} />
}

/** Writes to this layer alone. */
function writeHere({ layerId, ...props }: ParameterProps, value: PropertyValue) {
  const { setPropertyValue, currentTime } = editorStore.getState()
  setPropertyValue(layerId, paramPath(props), value, currentTime)
}

function SandShapeRow(props: ParameterProps) {
  const { layerId, fxId } = props
  function choose(value: PropertyValue, time: number) {
    runInUndoBatch(() => {
      setPropertyOnSelection(layerId, paramPath(props), Number(value), time)
      setPropertyOnSelection(layerId, `effects.${fxId}.mode`, 0, time)
    })
  }
  return <ParameterRow {...props} more={{ onCommit: choose }} />
}

/** Its handles on the canvas appear when the menu is used. */
function LensBlurModeRow(props: ParameterProps) {
  function select() {
    const { selectedEffectIds, selectEffects } = editorStore.getState()
    if (!selectedEffectIds.includes(props.fxId)) selectEffects([props.fxId])
  }
  return (
    <div onPointerDownCapture={select}>
      <ParameterRow {...props} />
    </div>
  )
}

function TextParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  function currentText(): string {
    const layer = findActiveLayer(editorStore.getState().project, layerId)
    const property = layer && getPropertyAtPath(layer, paramPath(props))
    const held = property?.keyframes.findLast((key) => key.time <= panelTime()) ?? property?.keyframes[0]
    return (held?.value ?? property?.value ?? param.default) as string
  }
  function leaveByKey(event: KeyboardEvent<HTMLInputElement>) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      event.currentTarget.value = currentText()
    }
    if (event.key === 'Escape' || event.key === 'Enter') event.currentTarget.blur()
  }
  const control = (shown: PropertyValue) => (
    <input
      key={shown as string}
      type="text"
      className={styles.text}
      defaultValue={shown as string}
      disabled={disabled}
      aria-label={param.name}
      spellCheck={false}
      onKeyDown={leaveByKey}
      onBlur={({ target }) => {
        if (target.value !== currentText()) writeHere(props, target.value)
      }}
    />
  )
  return <ParameterRow {...props} more={{ renderControl: control }} />
}

/** The id that the parameter names; empty for none. */
function useNamedId(props: ParameterProps): string {
  return useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, props.layerId)
    const value = layer && getPropertyAtPath(layer, paramPath(props))?.value
    return typeof value === 'string' ? value : ''
  })
}

function LayerParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const value = useNamedId(props)
  const options = useLayerChoices(({ layers }) =>
    layers.filter((layer) => {
      if (layer.id === layerId || (param.layerFilter === 'path' && !isShapeLike(layer))) return false
      return !param.layerTypes || param.layerTypes.includes(layer.type) || layer.id === value
    }),
  )
  return (
    <MenuRow
      {...{ param, disabled, value, options }}
      choose={(id) => setLayerRefOnSelection(layerId, paramPath(props), id, editorStore.getState().currentTime)}
    />
  )
}

function MaskParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const value = useNamedId(props)
  const masks = useStoreWhenOnScreen(({ project }) => masksOf(findActiveLayer(project, layerId)), false, isSameValue)
  const options = [{ value: '', label: 'None' }, ...masks]
  return <MenuRow {...{ param, disabled, value, options }} choose={(id) => writeHere(props, id)} />
}

const masksOf = (layer: Layer | null) =>
  (layer?.effects ?? [])
    .filter(({ effectId }) => effectId === 'mask')
    .map(({ id, name }, index) => ({ value: id, label: name || `Mask ${index + 1}` }))

interface MenuRowProps extends Pick<ParameterProps, 'param' | 'disabled'> {
  value: string
  options: readonly SelectOption[]
  choose: (id: string) => void
}

function MenuRow({ param, disabled, value, options, choose }: MenuRowProps) {
  return (
    <RowLine label={param.name} title={param.tooltip} disabled={disabled}>
      <SelectMenu
        value={value}
        options={options}
        ariaLabel={param.name}
        disabled={disabled}
        className={styles.select}
        onChange={choose}
      />
    </RowLine>
  )
}

function CurveSize(props: ParameterProps) {
  const size = (value: PropertyValue) => {
    const count = (value as { vertices?: unknown[] }).vertices?.length ?? 0
    return <span className={styles.value}>{count} pts</span>
  }
  return <ParameterRow {...props} more={{ renderControl: size }} />
}

const HEARING = { min: 20, max: 20_000 }

function FrequencyBand(props: ParameterProps) {
  const { param } = props
  const fields = (value: PropertyValue) => {
    const { x, y } = value as Vec2
    const [low, high] = [Math.min(x, y), Math.max(x, y)]
    const field = (label: string, shown: number, write: (next: number) => Vec2) => (
      <ScrubField
        label={`${param.name} ${label}`}
        value={shown}
        {...HEARING}
        perPixel={10}
        integer
        unit="Hz"
        onChange={(next) => writeHere(props, write(next))}
      />
    )
    return (
      <>
        {field('low', low, (next) => ({ x: Math.min(next, high), y: high }))}
        {field('high', high, (next) => ({ x: low, y: Math.max(next, low) }))}
      </>
    )
  }
  return <ParameterRow {...props} more={{ renderControl: fields }} />
}
